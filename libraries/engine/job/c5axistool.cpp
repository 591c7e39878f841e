/*
 * Measures the job's tool by its class or its cutting outline; the flat radius builds on the
 * diameter, and the corner radius of generic tools on both.
 */
#include "engine/job/c5axistool.h"

#include <algorithm>

#include "cadcam/toolparts/krrevolvedtool.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krtoolfinder.h"
#include "cadcam/tools/krtoolradiuscalculator.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"

double C5AxisTool::GetDiameter() const {
  // The flutes of conical barrels end below the place where their arc would be as wide as the tool's
  // diameter.
  const auto* barrel = dynamic_cast<const cadcam::krBarrelAdvancedMill*>(tool_.Get());
  if (barrel && barrel->GetFluteLength() < barrel->GetAxialDistance()) return barrel->GetUpperDiameter();
  return cadcam::krToolCaster::Cast<cadcam::krRevolvedTool>(*tool_).GetToolDiameter();
}

double C5AxisTool::GetFlatRadius() const {
  constexpr double kFlat = 1.5e-4;  // drawings have 4 decimals
  const double radius = GetDiameter() / 2;
  const auto outline = cadcam::krToolProfileContourExtractor::GetContour(*tool_, cadcam::CuttingPart);
  // Only elements that start within 0.00015 of the outline's lowest point count; the widest such
  // start is the flat.
  const double end = outline->GetBoundingBox().min.y + kFlat;
  double flat = 0;
  for (const auto& element : outline->GetElements()) {
    const auto start = element->GetStartPoint();
    if (start.y <= end) flat = std::max(flat, start.x);
  }
  // A flat that misses the full radius by no more than the tolerance is a sharp corner: at
  // diameter 10, 4.9999 becomes 5.
  return radius - flat <= kFlat ? radius : flat;
}

double C5AxisTool::GetCornerRadius() const {
  if (dynamic_cast<const cadcam::krGenericRevolvedTool*>(tool_.Get()))
    return GetDiameter() / 2 - GetFlatRadius();
  return cadcam::krToolRadiusCalculator::GetCornerRadius(*tool_);
}
