/*
 * Checks, completes and scales the dimensions shared by tools that are given by numbers, with
 * their rounded corners and taper angles. Dimensions are adjusted as copies before construction;
 * the constructor then validates them, brings the shoulder to the tool's units and settles where
 * the shank diameter begins. Scaling and bounding boxes rely on the lengths settled there, and
 * derived classes join in through virtual methods such as ScaleShape and GetUpperDiameter.
 */
#include "cadcam/tools/krtypedrevolvedtool.h"

#include "cadcam/toolparts/krtoolchecks.h"

namespace cadcam {

namespace {

using Point = krTPoint2d<double>;

krTool::Box MakeCylinderBox(double radius, double height) {
  return {{-radius, -radius, 0}, {radius, radius, height}};
}

}  // namespace

krShoulderDefinitionExtender::krShoulderDefinitionExtender(double shoulderDiameter, double shoulderBaseLength,
                                                           Units units)
    : krMeasurable(units) {
  SetShoulderDiameter(shoulderDiameter);
  SetShoulderBaseLength(shoulderBaseLength);
}

void krShoulderDefinitionExtender::SetShoulderDiameter(double diameter) {
  RequirePositive(diameter, 2185);
  shoulderDiameter_ = diameter;
}

void krShoulderDefinitionExtender::SetShoulderBaseLength(double length) {
  RequirePositive(length, 2186);
  shoulderBaseLength_ = length;
}

// The factor already carries the change of units. The setters and their checks are bypassed.
void krShoulderDefinitionExtender::Scale(Units, const double& factor) {
  shoulderDiameter_ *= factor;
  shoulderBaseLength_ *= factor;
}

// A shoulder that is already there wins over the arguments. Finite values that aren't positive
// still raise 2185 or 2186.
krTypedRevolvedTool::Dimensions krTypedRevolvedTool::Dimensions::WithShoulder(double shoulderDiameter,
                                                                              double baseLength) const {
  Dimensions result = *this;
  if (!shoulder && std::isfinite(shoulderDiameter) && std::isfinite(baseLength))
    result.shoulder.emplace(shoulderDiameter, baseLength, units);
  return result;
}

// With flutes of 20 and a shoulder length of 35, the copy has 20 for both, and the constructor
// lets the shank begin there with the tool's diameter.
krTypedRevolvedTool::Dimensions krTypedRevolvedTool::Dimensions::WithoutShank() const {
  Dimensions result = *this;
  result.shoulderLength = fluteLength;
  result.shoulder.reset();
  return result;
}

krTypedRevolvedTool::krTypedRevolvedTool(const Dimensions& dimensions)
    : krRevolvedTool(dimensions.holder, dimensions.arbor, dimensions.units),
      diameter_(dimensions.diameter),
      fluteLength_(dimensions.fluteLength),
      shoulderLength_(dimensions.shoulderLength),
      shoulder_(dimensions.shoulder.value_or(krShoulderDefinitionExtender(1, 1, dimensions.units))) {
  // Runs before the shoulder is touched, so that a negative diameter raises 2158 and not the
  // shoulder's 2185.
  ValidateDimensions();
  shoulder_.ChangeUnits(dimensions.units);
  // Replaces the placeholder 1 from above. An override of GetUpperDiameter can't be reached from
  // this constructor, so a class whose flutes end at another diameter has to pass a shoulder for
  // the shank to go on from there.
  if (!dimensions.shoulder) shoulder_.SetShoulderDiameter(diameter_);
  // A change of units may have parted equal lengths.
  const double base = shoulder_.GetShoulderBaseLength();
  if (!dimensions.shoulder || std::abs(base - fluteLength_) <= kLengthSlack) {
    shoulder_.SetShoulderBaseLength(fluteLength_);
  } else {
    // For flutes of 20 and a shoulder length of 30, a base of 25 passes, while 15 or 31 raises
    // 2187.
    Require(fluteLength_ <= base && base <= shoulderLength_ + kSlack, 2187);
  }
}

void krTypedRevolvedTool::ValidateDimensions() const {
  Construct(2158, [&] {
    RequireAtLeast(diameter_, 0, 2105);
    // The flute length needs no such check: NaN fails the comparisons below, and infinity exceeds
    // a finite shoulder length.
    Require(std::isfinite(shoulderLength_), 2107);
    Require(fluteLength_ > 0 && fluteLength_ - kLengthSlack <= shoulderLength_, 2103);
  });
}

void krTypedRevolvedTool::ValidateDiameterNotZero() const {
  Require(diameter_ != 0, 2105);
}

krTypedRevolvedTool::Dimensions krTypedRevolvedTool::MakeDefaults(double diameter, double fluteLength,
                                                                  double shoulderLength,
                                                                  const std::vector<Point>& arbor,
                                                                  double holderRadius) {
  constexpr auto mm = Units::Metric;
  return {mm,
          diameter,
          fluteLength,
          shoulderLength,
          CreateHolderFromPoints({{holderRadius, 0}, {23, 0}, {25, 2}, {25, 30}}, mm),
          CreateArborFromPoints(arbor, mm)};
}

krTypedRevolvedTool::Dimensions krTypedRevolvedTool::MakeUnitDefaults() {
  constexpr auto mm = Units::Metric;
  return {mm, 1, 1, 1.5, CreateCylindricalHolder(0, 0, mm), CreateCylindricalArbor(1, 0.5, mm)};
}

bool krTypedRevolvedTool::HasShoulderExtension() const {
  return std::abs(shoulder_.GetShoulderDiameter() - GetUpperDiameter()) > kSlack;
}

krTool::Box krTypedRevolvedTool::GetCuttingPartBox() const {
  return MakeCylinderBox(GetWidestDiameter() / 2, fluteLength_);
}

// Each cylinder's box starts at height 0 of its own, so the shank counts only with its length
// above the flutes: 35 - 20 = 15. The parts are added from the tip upwards.
krTool::Box krTypedRevolvedTool::GetBoundingBox(int parts) const {
  PartStack stack(parts);
  stack.Add(CuttingPart, GetCuttingPartBox());
  stack.Add(NonCuttingPart,
            MakeCylinderBox(shoulder_.GetShoulderDiameter() / 2, shoulderLength_ - fluteLength_));
  stack.Add(ArborPart, GetArbor().GetSolidDefinition().GetBoundingBox());
  stack.Add(HolderPart, GetHolder().GetSolidDefinition().GetBoundingBox());
  return stack.GetResult();
}

void krTypedRevolvedTool::Scale(Units units, const double& factor) {
  krRevolvedTool::Scale(units, factor);
  diameter_ *= factor;
  fluteLength_ *= factor;
  shoulderLength_ *= factor;
  // The shoulder keeps units of its own, so it is told the new units instead of being multiplied
  // here.
  shoulder_.ChangeUnits(units, factor == 1.0);
  // Comes last and reaches the derived class; lengths that its override leaves out would keep
  // their old size.
  ScaleShape(factor);
}

double krRoundedTool::GetEffectiveRadius(krCornerRadiusType type, double cornerRadius, double fullRadius) {
  switch (type) {
    case krCornerRadiusType::None:
      return 0;
    case krCornerRadiusType::Corner:
      return cornerRadius;
    case krCornerRadiusType::Full:
      return fullRadius;
  }
  throw krcadcamException(2109);
}

// Overwrites the stored radius, so None clears it to 0 and Full needs the caller's fullRadius. A
// Corner of 0 becomes None when otherRadius is 0 too, but stays Corner when that is 2.
void krRoundedTool::ApplyCornerRadiusType(double fullRadius, double otherRadius) {
  cornerRadius_ = GetEffectiveRadius(cornerRadiusType_, cornerRadius_, fullRadius);
  if (cornerRadiusType_ == krCornerRadiusType::Corner && std::abs(cornerRadius_) <= kLengthSlack &&
      std::abs(otherRadius) <= kLengthSlack)
    cornerRadiusType_ = krCornerRadiusType::None;
}

void krRoundedTool::ValidateCornerFitsDiameter(double cornerRadius) const {
  // The corner counts twice, once for each side: on a diameter of 10 a radius of 5 still fits, and
  // 6 raises 2117.
  Require(std::isfinite(cornerRadius) && 2 * cornerRadius - kLengthSlack <= GetToolDiameter(), 2117);
}

void krTaperedTool::ValidateTaperAngle(double angle, double largest) {
  // NaN fails both comparisons and so raises as well.
  Require(angle >= 0.1 && angle <= largest, 2122);
}

}  // namespace cadcam
