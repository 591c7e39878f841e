#include "cadcam/tools/krdrills.h"

#include "cadcam/toolparts/krtoolchecks.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using mathdef::FastCos, mathdef::FastSin, mathdef::FastTan, mathdef::kDegToRad;

void RequireTipAngle(double angle) {
  Require(angle >= 1 && angle <= 180, 2113);
}

// The cone of the tip must end below the shoulder.
void RequireTipBelowShoulder(const krTypedRevolvedTool& tool, double tipAngle) {
  const double tipHeight = tool.GetToolDiameter() / 2 / FastTan(tipAngle / 2 * kDegToRad);
  Require(tipHeight <= tool.GetStoredShoulderLength() + kLengthSlack, 2112);
}

}  // namespace

krDrill::krDrill() : krDrill(MakeDefaults(8, 50, 80, {{5, 0}, {6, 10}}), 118) {}
krDrill::krDrill(const Dimensions& dimensions, double tipAngle) : krToolOf(dimensions), tipAngle_(tipAngle) {
  Construct(2115, [&] {
    Require(tipAngle > kSlack && tipAngle <= 180, 2228);
    RequireTipBelowShoulder(*this, tipAngle);
    ValidateDiameterNotZero();
  });
}

krSpotDrill::krSpotDrill() : krSpotDrill(MakeUnitDefaults(), 45) {}
krSpotDrill::krSpotDrill(const Dimensions& dimensions, double tipAngle)
    : krToolOf(dimensions), tipAngle_(tipAngle) {
  Construct(2118, [&] {
    RequireTipAngle(tipAngle);
    RequireTipBelowShoulder(*this, tipAngle);
    ValidateDiameterNotZero();
  });
}

krCtrDrill::krCtrDrill() : krCtrDrill(MakeUnitDefaults(), {.tipAngle = 45, .shoulderAngle = 1}) {}
krCtrDrill::krCtrDrill(const Dimensions& dimensions, const Shape& shape)
    : krToolOf(dimensions),
      tipAngle_(shape.tipAngle),
      shoulderAngle_(shape.shoulderAngle),
      tipDiameter_(shape.tipDiameter.value_or(2 * dimensions.diameter / 3)),
      tipLength_(shape.tipLength.value_or(dimensions.diameter / 2)) {
  Construct(2111, [&] {
    RequireTipAngle(tipAngle_);
    RequireTipBelowShoulder(*this, tipAngle_);
    Require(shoulderAngle_ >= 1 && shoulderAngle_ <= 180, 2114);
    ValidateDiameterNotZero();
    Require(tipDiameter_ >= -kSlack && tipDiameter_ <= GetToolDiameter() + kSlack, 2279);
  });
}

void krCtrDrill::ScaleShape(double factor) {
  tipDiameter_ *= factor;
  tipLength_ *= factor;
}

krCSink::krCSink() : krCSink(MakeUnitDefaults(), {.tipAngle = 45}) {}
krCSink::krCSink(const Dimensions& dimensions, const Shape& shape)
    : krToolOf(dimensions, shape.cornerRadius, shape.cornerRadiusType),
      tipAngle_(shape.tipAngle),
      bottomDiameter_(shape.bottomDiameter) {
  Construct(2132, [&] {
    ApplyCornerRadiusType();
    RequireTipAngle(tipAngle_);
    ValidateCornerFitsDiameter(shape.cornerRadius);
    RequireTipBelowShoulder(*this, tipAngle_);
    ValidateDiameterNotZero();
    RequireAtLeast(bottomDiameter_, 0, 2105);
    Require(bottomDiameter_ <= GetToolDiameter(), 3465);
    Require(bottomDiameter_ == 0 || GetCornerRadiusType() == krCornerRadiusType::None, 3466);
  });
}

void krCSink::ScaleShape(double factor) {
  krRoundedTool::ScaleShape(factor);
  bottomDiameter_ *= factor;
}

krCntrBore::krCntrBore() : krCntrBore(MakeUnitDefaults()) {}
krCntrBore::krCntrBore(const Dimensions& dimensions) : krToolOf(dimensions) {
  Construct(2158, [&] { ValidateDiameterNotZero(); });
}

krReamer::krReamer()
    : krReamer({Units::Metric, 0.2, 1, 1.6, CreateCylindricalHolder(0, 0, Units::Metric),
                CreateCylindricalArbor(1, 0.4, Units::Metric)},
               0) {}
krReamer::krReamer(const Dimensions& dimensions, double chamferFactor)
    : krToolOf(dimensions), chamferFactor_(chamferFactor) {
  Construct(2158, [&] { ValidateDiameterNotZero(); });
}

// Taps

krTap::krTap(const Dimensions& dimensions, const Shape& shape, int failureCode)
    : krRoundedTool(dimensions, shape.cornerRadius, shape.cornerRadiusType),
      tipAngle_(shape.tipAngle),
      threadsNumber_(shape.threadsNumber) {
  Construct(failureCode, [&] {
    ApplyCornerRadiusType();
    RequireTipAngle(tipAngle_);
    RequireTipBelowShoulder(*this, tipAngle_);
    ValidateDiameterNotZero();
  });
}

krTapRH::krTapRH() : krTapRH(MakeUnitDefaults(), {.tipAngle = 45}) {}
krTapLH::krTapLH() : krTapLH(MakeUnitDefaults(), {.tipAngle = 45}) {}

krThreadTapTool::krThreadTapTool() : krThreadTapTool(MakeDefaults(10, 20, 40, {{5, 0}, {6, 10}}), 1) {}
krThreadTapTool::krThreadTapTool(const Dimensions& dimensions, double pitch)
    : krToolOf(dimensions), pitch_(pitch) {
  RequirePositive(pitch, 3467);
  Construct(3468, [&] { ValidateDiameterNotZero(); });
}

double krThreadTapTool::GetPitchLength() const {
  return GetUnits() == measures::krUnitsFactory::Inch ? 1 / pitch_ : pitch_;
}

void krThreadTapTool::ScaleShape(double factor) {
  // Millimetres from thread to thread become threads per inch, and back. Kept values have the factor 1.
  if (factor != 1.0) pitch_ = 25.4 / pitch_;
}

// Boring and grinding

krBoreBar::krBoreBar() : krBoreBar(MakeUnitDefaults(), {.angle = 0.1}) {}
krBoreBar::krBoreBar(const Dimensions& dimensions, const Taper& taper) : krToolOf(dimensions, taper) {
  Construct(2131, [&] {
    ApplyCornerRadiusType();
    ValidateTaperAngle(taper.angle);
    ValidateDiameterNotZero();
    // The side must not reach the axis below the top of the flutes.
    const double angle = taper.angle * kDegToRad, corner = std::max(GetCornerRadius() - kSlack, 0.0);
    const double cornerTop = (FastSin(angle) + 1) * corner + kSlack;
    const double cornerTopRadius = GetToolDiameter() / 2 - kSlack - (1 - FastCos(angle)) * corner;
    Require(std::isfinite(GetCornerRadius()), 2024);
    Require(cornerTopRadius - (GetFluteLength() - cornerTop) * FastTan(angle) > kSlack, 2024);
  });
}

krPotGrinderTool::krPotGrinderTool()
    : krPotGrinderTool(MakeDefaults(350, 125, 125, {{5, 0}, {6, 10}}), {20, 5, 25, 2}) {}
krPotGrinderTool::krPotGrinderTool(const Dimensions& dimensions, const Cup& cup)
    : krToolOf(dimensions.WithoutShank()), cup_(cup) {
  Construct(3464, [&] { ValidateDiameterNotZero(); });
}

void krPotGrinderTool::ScaleShape(double factor) {
  for (double* length : {&cup_.backThickness, &cup_.rimWidth, &cup_.wallThickness, &cup_.rimHeight})
    *length *= factor;
}

}  // namespace cadcam
