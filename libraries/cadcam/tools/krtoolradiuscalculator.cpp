/*
 * Finds a tool's corner radius by having VisitTool hand the tool over as its concrete class, for
 * which the compiler picks a Get overload. Classes with a corner or lower radius report it, a few
 * give a fixed 0 or a value of their own, and the remainder raise 2020. Just the contour turning
 * tool has its radius measured on geometry, the outline of its insert.
 */
#include "cadcam/tools/krtoolradiuscalculator.h"

#include <cmath>

#include "cadcam/intersect/krpointlocation.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/tools/krvisittool.h"

namespace cadcam::krToolRadiusCalculator {
namespace {

// The distance from the origin to the nearest point of the outline is the radius; an origin on the
// outline raises too.
double GetInsertCornerRadius(const kr2dContour<double>& insert) {
  const krTPoint2d<double> cornerCenter;
  if (GetPointLocation(cornerCenter, insert, 1e-12) != PointLocation::Inside) {
    throw misc::krException(0,
                            L"cadcam::krToolRadiusCalculator::krToolCornerRadiusVisitor::Visit: "
                            L"Arc corner center must be inside insert.");
  }
  const double radius = std::sqrt(krMinSquaredDistance::CalculateToGeometry(cornerCenter, insert));
  // A round insert about the origin has no corner.
  const auto box = insert.GetBoundingBox();
  // With radius 5, a box of 10 by 10 counts as round and gives 0; with radius 0.8, a box of 12 by
  // 12 keeps 0.8.
  const bool isRound =
      std::abs(box.GetSizeX() - 2 * radius) <= 0.001 && std::abs(box.GetSizeY() - 2 * radius) <= 0.001;
  return isRound ? 0 : radius;
}

// The plain overloads below win only for exactly their class: a class derived from one of them
// lands here.
template <class Tool>
double Get(const Tool& tool) {
  if constexpr (requires { tool.GetCornerRadius(); }) {
    return tool.GetCornerRadius();
  } else if constexpr (requires { tool.GetLowerRadius(); }) {
    return tool.GetLowerRadius();
  } else {
    throw krcadcamException(2020);
  }
}
double Get(const krEndMill&) {
  return 0;
}
double Get(const krThreadTapTool&) {
  return 0;
}
double Get(const krGenericRevolvedTool&) {
  return 0;
}
double Get(const krRoundTurningTool& tool) {
  return tool.GetDiameter() / 2;
}
double Get(const krChainSawTool& tool) {
  return tool.GetBlade().cornerRadius;
}
double Get(const krContourTurningTool& tool) {
  return GetInsertCornerRadius(tool.GetInsertContour());
}

}  // namespace

double GetCornerRadius(const krTool& tool) {
  double radius = 0;
  VisitTool(tool, [&](const auto& concrete) { radius = Get(concrete); });
  return radius;
}

}  // namespace cadcam::krToolRadiusCalculator
