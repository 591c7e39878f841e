#include "cadcam/tools/krmills.h"

#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krtoolchecks.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Dimensions = krTypedRevolvedTool::Dimensions;
using Taper = krTaperedTool::Taper;
using mathdef::FastCos, mathdef::FastSin, mathdef::FastTan, mathdef::kDegToRad;

bool Differ(double a, double b) {
  return std::abs(a - b) > kSlack;
}

void RequireCornerRadius(double cornerRadius) {
  RequireAtLeast(cornerRadius, -kLengthSlack, 2163);
}

double GetFirstDiameter(krArborDefinition arbor, krTool::Units units) {
  arbor.ChangeUnits(units);
  const auto points =
      ExtractSolid<krRevolvedSolidDefinition>(arbor.GetSolidDefinition()).GetPolyLine().GetPoints();
  for (const auto& point : points)
    if (point.x > kSlack) return 2 * point.x;
  throw krcadcamException(2138);
}

// At a height above the tip, of a cone that a corner radius joins to the tip.
double GetConeDiameter(double diameter, double cornerRadius, double angle, double height) {
  const double x = angle * kDegToRad;
  const double cornerTop = cornerRadius - cornerRadius * FastSin(x);
  return 2 * (diameter / 2 - cornerRadius + cornerRadius * FastCos(x) + (height - cornerTop) * FastTan(x));
}

double GetConeHeight(double diameter, double outsideDiameter, double angle) {
  return (outsideDiameter - diameter) / 2 / FastTan(angle * kDegToRad);
}

double GetDoveDiameter(double diameter, double cornerRadius, double angle, double height) {
  const double x = angle * kDegToRad;
  return 2 * ((FastCos(x) - 1) * cornerRadius + diameter / 2 -
              (height - (FastSin(x) + 1) * cornerRadius) * FastTan(x));
}

}  // namespace

krEndMill::krEndMill() : krEndMill(MakeDefaults(10, 20, 40, {{5, 0}, {6, 10}})) {}
krEndMill::krEndMill(const Dimensions& dimensions) : krToolOf(dimensions) {
  Construct(2158, [&] { ValidateDiameterNotZero(); });
}

krBullMill::krBullMill() : krBullMill(MakeDefaults(10, 25, 40, {{5, 0}, {6, 10}}), 2) {}
krBullMill::krBullMill(const Dimensions& dimensions, double cornerRadius)
    : krToolOf(dimensions, cornerRadius) {
  Construct(2116, [&] {
    RequireCornerRadius(cornerRadius);
    ValidateDiameterNotZero();
    ValidateCornerFitsDiameter(cornerRadius);
  });
}

krRadMill::krRadMill() : krRadMill(MakeUnitDefaults(), 0) {}
krRadMill::krRadMill(const Dimensions& dimensions, double cornerRadius) : krToolOf(dimensions, cornerRadius) {
  Construct(2158, [&] { ValidateDiameterNotZero(); });
}

krSpherMill::krSpherMill() : krSpherMill(MakeDefaults(10, 25, 40, {{5, 0}, {6, 10}})) {}
krSpherMill::krSpherMill(const Dimensions& dimensions)
    : krToolOf(dimensions, dimensions.diameter / 2, krCornerRadiusType::Full) {
  Construct(2158, [&] { ValidateDiameterNotZero(); });
}

// Lollipop

krLolMill::krLolMill() : krLolMill(MakeDefaults(10, 10, 40, {{3, 0}, {4, 10}}, 4), 6) {}
krLolMill::krLolMill(const Dimensions& dimensions)
    : krLolMill(dimensions, GetFirstDiameter(dimensions.arbor, dimensions.units)) {}
krLolMill::krLolMill(const Dimensions& dimensions, double outsideDiameter)
    : krToolOf(dimensions.WithShoulder(outsideDiameter, dimensions.fluteLength), dimensions.diameter / 2,
               krCornerRadiusType::Full),
      outsideDiameter_(outsideDiameter) {
  Construct(2316, [&] {
    RequireAbove(outsideDiameter, kLengthSlack, 2155);
    Require(outsideDiameter <= GetToolDiameter() + kLengthSlack, 2191);
    if (HasShoulderExtension()) {
      Require(outsideDiameter - kLengthSlack <= GetShoulderDefinitionExtender().GetShoulderDiameter(), 2240);
      Require(GetToolDiameter() / 2 - kLengthSlack <= GetFluteLength(), 2241);
    }
    ValidateDiameterNotZero();
  });
}

void krLolMill::ScaleShape(double factor) {
  krRoundedTool::ScaleShape(factor);
  outsideDiameter_ *= factor;
}

// Taper

krTaperMill::krTaperMill()
    : krTaperMill(MakeDefaults(6, 28, 30, {{7.2162, 0}, {7.2172, 35}, {8, 45}}, 8), {.angle = 8}) {}
krTaperMill::krTaperMill(const Dimensions& dimensions, const Taper& taper)
    : krToolOf(CompleteShank(dimensions, taper), taper) {
  Construct(2126, [&] {
    RequireCornerRadius(taper.cornerRadius);
    ApplyCornerRadiusType(GetToolDiameter() / 2);
    ValidateCornerFitsDiameter(GetCornerRadius());
    ValidateTaperAngle(taper.angle);
    ValidateDiameterNotZero();
  });
}

krTypedRevolvedTool::Dimensions krTaperMill::CompleteShank(const Dimensions& dimensions, const Taper& taper) {
  if (dimensions.shoulder) return dimensions;
  const double cornerRadius =
      GetEffectiveRadius(taper.cornerRadiusType, taper.cornerRadius, dimensions.diameter / 2);
  ValidateTaperAngle(taper.angle);
  const double length = dimensions.shoulderLength;
  return dimensions.WithShoulder(GetConeDiameter(dimensions.diameter, cornerRadius, taper.angle, length),
                                 length);
}

bool krTaperMill::HasShoulderExtension() const {
  return Differ(GetShoulderDefinitionExtender().GetShoulderBaseLength(), GetShoulderLength());
}

double krTaperMill::GetUpperDiameter() const {
  return GetConeDiameter(GetToolDiameter(), GetCornerRadius(), GetTaperAngle(), GetStoredFluteLength());
}

// Chamfer

krChamferMill::krChamferMill()
    : krChamferMill(MakeDefaults(2, 20, 25, {{5, 0}, {5, 25}, {6, 35}}), {.angle = 45}, 20) {}
krChamferMill::krChamferMill(const Dimensions& dimensions, const Taper& taper, double outsideDiameter)
    : krToolOf(CompleteShank(dimensions, taper, outsideDiameter), taper), outsideDiameter_(outsideDiameter) {
  Construct(2121, [&] {
    const double radius = GetToolDiameter() / 2, side = (90 - taper.angle) * kDegToRad;
    const double fullRadius = radius / FastTan(side / 2);
    RequireCornerRadius(taper.cornerRadius);
    ApplyCornerRadiusType(fullRadius);
    ValidateTaperAngle(taper.angle);
    RequireAbove(outsideDiameter, 0, 2147);
    const double cornerTopRadius = radius + (FastSin(side) - FastTan(side / 2)) * GetCornerRadius();
    Require(outsideDiameter / 2 - cornerTopRadius >= -kLengthSlack, 2155);
    const double height = GetConeHeight(GetToolDiameter(), outsideDiameter, taper.angle);
    Require(height <= GetStoredShoulderLength() + kLengthSlack, 2123);
    Require(GetToolDiameter() - kLengthSlack <= outsideDiameter, 2151);
    Require(GetToolDiameter() != 0 || GetCornerRadiusType() == krCornerRadiusType::None, 2251);
    Require(GetCornerRadius() <= fullRadius + kLengthSlack, 2152);
  });
}

krTypedRevolvedTool::Dimensions krChamferMill::CompleteShank(const Dimensions& dimensions, const Taper& taper,
                                                             double outsideDiameter) {
  const double height = GetConeHeight(dimensions.diameter, outsideDiameter, taper.angle);
  if (std::isfinite(outsideDiameter - dimensions.diameter) && height - kSlack > dimensions.shoulderLength)
    throw krcadcamException(3423);
  return dimensions.WithShoulder(outsideDiameter, std::max(height, dimensions.fluteLength));
}

void krChamferMill::ScaleShape(double factor) {
  krRoundedTool::ScaleShape(factor);
  outsideDiameter_ *= factor;
}

// Slot

krSlotMill::krSlotMill() : krSlotMill(MakeDefaults(50, 4, 4, {{5, 0}, {5, 40}, {6, 50}}), {}) {}
krSlotMill::krSlotMill(const Dimensions& dimensions, const Corners& corners)
    : krToolOf(dimensions.shoulder ? dimensions : dimensions.WithoutShank(), corners.radius, corners.type),
      upperCornerRadius_(corners.upperRadius) {
  Construct(2124, [&] {
    RequireCornerRadius(corners.radius);
    RequireCornerRadius(corners.upperRadius);
    const double thickness = dimensions.fluteLength, fullRadius = thickness / 2;
    upperCornerRadius_ = GetEffectiveRadius(corners.type, corners.upperRadius, fullRadius);
    ApplyCornerRadiusType(fullRadius, upperCornerRadius_);
    const double lower = GetCornerRadius(), upper = upperCornerRadius_;
    if (Differ(lower, upper)) {
      Require(lower + upper - kSlack <= thickness, 3424);
    } else {
      Require(2 * lower - kLengthSlack <= thickness, 2125);
    }
    ValidateDiameterNotZero();
    Require(std::max(lower, upper) - kSlack <= GetToolDiameter() / 2, 2336);
  });
}

void krSlotMill::ScaleShape(double factor) {
  krRoundedTool::ScaleShape(factor);
  upperCornerRadius_ *= factor;
}

// Face mill

krFaceMill::krFaceMill() : krFaceMill(MakeUnitDefaults(), {.angle = 0.1}, 1) {}
krFaceMill::krFaceMill(const Dimensions& dimensions, const Taper& taper, double outsideDiameter)
    : krToolOf(dimensions, taper), outsideDiameter_(outsideDiameter) {
  Construct(2133, [&] {
    ApplyCornerRadiusType();
    ValidateTaperAngle(taper.angle, 90.000001);
    const double side = (90 - taper.angle) * kDegToRad;
    Require(std::isfinite(GetCornerRadius()), 2123);
    Require((1 - FastCos(side)) * GetCornerRadius() <= GetStoredShoulderLength() + kLengthSlack, 2123);
    RequireAtLeast(outsideDiameter / 2 + kLengthSlack,
                   FastSin(side) * GetCornerRadius() + GetToolDiameter() / 2, 2123);
    ValidateDiameterNotZero();
  });
}

void krFaceMill::ScaleShape(double factor) {
  krRoundedTool::ScaleShape(factor);
  outsideDiameter_ *= factor;
}

// Dovetail

krDoveMill::krDoveMill() : krDoveMill(MakeDefaults(20, 6, 40, {{4, 0}, {5, 10}}, 5), {.angle = 45}) {}
krDoveMill::krDoveMill(const Dimensions& dimensions, const Taper& taper)
    : krToolOf(CompleteShank(dimensions, taper), taper) {
  Construct(2127, [&] {
    ApplyCornerRadiusType();
    RequireAtLeast(taper.cornerRadius, -kSlack, 2163);
    Require(std::isfinite(taper.angle), 2122);
    const double r = GetCornerRadius(), x = taper.angle * kDegToRad, height = GetFluteLength();
    const double cornerTop = FastSin(x) * r + r;
    Require(FastTan(x) * (height - cornerTop) - kSlack <= FastCos(x) * r + GetToolDiameter() / 2 - r, 2141);
    Require(r <= GetToolDiameter() / 2 + kSlack && cornerTop <= height + kSlack, 2141);
    ValidateTaperAngle(taper.angle);
    Require(GetUpperDiameter() > kSlack, 2164);
    ValidateDiameterNotZero();
  });
}

krTypedRevolvedTool::Dimensions krDoveMill::CompleteShank(const Dimensions& dimensions, const Taper& taper) {
  const double cornerRadius = taper.cornerRadiusType == krCornerRadiusType::Corner ? taper.cornerRadius : 0;
  const double diameter =
      GetDoveDiameter(dimensions.diameter, cornerRadius, taper.angle, dimensions.fluteLength);
  return dimensions.WithShoulder(std::abs(diameter), dimensions.fluteLength);
}

double krDoveMill::GetUpperDiameter() const {
  return GetDoveDiameter(GetToolDiameter(), GetCornerRadius(), GetTaperAngle(), GetStoredFluteLength());
}

}  // namespace cadcam
