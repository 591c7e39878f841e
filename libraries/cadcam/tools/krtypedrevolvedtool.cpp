#include "cadcam/tools/krtypedrevolvedtool.h"

namespace cadcam {

namespace {

constexpr double kLengthSlack = 1e-6, kSmallest = 1e-12;

void Require(bool condition, int code) {
  if (!condition) throw krcadcamException(code);
}

}  // namespace

krShoulderDefinitionExtender::krShoulderDefinitionExtender(double shoulderDiameter, double shoulderBaseLength,
                                                           Units units)
    : krMeasurable(units) {
  SetShoulderDiameter(shoulderDiameter);
  SetShoulderBaseLength(shoulderBaseLength);
}

void krShoulderDefinitionExtender::SetShoulderDiameter(double diameter) {
  Require(diameter > kSmallest && std::isfinite(diameter), 2185);
  shoulderDiameter_ = diameter;
}

void krShoulderDefinitionExtender::SetShoulderBaseLength(double length) {
  Require(length > kSmallest && std::isfinite(length), 2186);
  shoulderBaseLength_ = length;
}

void krShoulderDefinitionExtender::Scale(Units, const double& factor) {
  shoulderDiameter_ *= factor;
  shoulderBaseLength_ *= factor;
}

krTypedRevolvedTool::krTypedRevolvedTool(const Dimensions& dimensions,
                                         const krShoulderDefinitionExtender& shoulder, Units units)
    : krRevolvedTool(dimensions.holder, dimensions.arbor, units),
      diameter_(dimensions.diameter),
      fluteLength_(dimensions.fluteLength),
      shoulderLength_(dimensions.shoulderLength),
      shoulder_(shoulder) {
  ValidateDimensions();
  ValidateShoulderBaseLength();
}

krTypedRevolvedTool::krTypedRevolvedTool(const Dimensions& dimensions, Units units)
    : krRevolvedTool(dimensions.holder, dimensions.arbor, units),
      diameter_(dimensions.diameter),
      fluteLength_(dimensions.fluteLength),
      shoulderLength_(dimensions.shoulderLength),
      shoulder_(1.0, 1.0, units) {
  ValidateDimensions();
  shoulder_.SetShoulderBaseLength(fluteLength_);
  shoulder_.SetShoulderDiameter(diameter_);
  ValidateShoulderBaseLength();
}

void krTypedRevolvedTool::ValidateShoulderBaseLength() const {
  const double base = shoulder_.GetShoulderBaseLength();
  Require(fluteLength_ - kSmallest <= base && base <= shoulderLength_ + kSmallest, 2187);
}

void krTypedRevolvedTool::ValidateDimensions() const {
  try {
    Require(diameter_ >= 0 && std::isfinite(diameter_), 2105);
    Require(fluteLength_ > 0 && fluteLength_ - kLengthSlack <= shoulderLength_, 2103);
    Require(std::isfinite(shoulderLength_), 2107);
  } catch (const krcadcamException& cause) {
    throw krcadcamException(2158, &cause);
  }
}

void krTypedRevolvedTool::ValidateDiameterNotZero(double diameter) {
  Require(diameter != 0.0, 2105);
}

bool krTypedRevolvedTool::HasShoulderExtension() const {
  return std::abs(shoulder_.GetShoulderDiameter() - diameter_) > kSmallest;
}

krTool::Box krTypedRevolvedTool::GetCuttingPartBox() const {
  const double radius = diameter_ / 2;
  return {{-radius, -radius, 0}, {radius, radius, fluteLength_}};
}

krTool::Box krTypedRevolvedTool::GetBoundingBox(int parts) const {
  const double radius = shoulder_.GetShoulderDiameter() / 2;
  PartStack stack(parts);
  stack.Add(CuttingPart, GetCuttingPartBox());
  stack.Add(NonCuttingPart, {{-radius, -radius, 0}, {radius, radius, shoulderLength_ - fluteLength_}});
  stack.Add(ArborPart, GetArbor().GetSolidDefinition().GetBoundingBox());
  stack.Add(HolderPart, GetHolder().GetSolidDefinition().GetBoundingBox());
  return stack.GetResult();
}

void krTypedRevolvedTool::Scale(Units units, const double& factor) {
  krRevolvedTool::Scale(units, factor);
  diameter_ *= factor;
  fluteLength_ *= factor;
  shoulderLength_ *= factor;
  shoulder_.ChangeUnits(units, factor == 1.0);
}

}  // namespace cadcam
