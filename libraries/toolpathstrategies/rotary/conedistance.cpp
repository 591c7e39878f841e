/*
 * Turns positions about the axis into cone distances, which are signed and negative inside the
 * cone through the base point. CalculateConeDistance first needs the axial range to choose its
 * reference, then takes the largest distance with a ConeMeasure.
 */
#include "toolpathstrategies/rotary/conedistance.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "mathdef/krangles.h"

namespace rotary {

using Point = cadcam::krTPoint3d<double>;

ConeMeasure::ConeMeasure(double coneAngle, const Axis& axis)
    : axis_(axis), cosine_(mathdef::FastCos(coneAngle)), sine_(mathdef::FastSin(coneAngle)) {}

double ConeMeasure::GetDistance(const Point& point) const {
  const double position = axis_.GetPosition(point);
  const double radius = Distance(point, axis_.base + axis_.direction * position);
  // With a cosine of 0.8 and a sine of 0.6, radius 10 at position 5 gives 8 - 3 = 5. Angle 0
  // leaves the radius.
  return radius * cosine_ - position * sine_;
}

std::pair<double, double> CalculateAxialRange(const cadcam::krTMesh<double>& mesh, const Axis& axis) {
  std::pair range(std::numeric_limits<double>::max(), -std::numeric_limits<double>::max());
  for (const Point& p : mesh.GetPoints()) {
    const double position = axis.GetPosition(p);
    range.first = std::min(range.first, position);
    range.second = std::max(range.second, position);
  }
  return range;
}

ConeRange CalculateConeDistance(const cadcam::krTMesh<double>& mesh, const Axis& axis, double coneAngle) {
  if (mesh.GetPoints().empty()) {
    throw misc::krException(0, L"rotary::CalculateConeDistance: No points in input");
  }
  const auto [low, high] = CalculateAxialRange(mesh, axis);
  // A positive angle widens the cones upwards, so no point in the range can lie below the start
  // taken here. With a sine of 0.5 and positions from 0 to 40 it is -20.
  const double reference = coneAngle > 0 ? high : low;
  ConeRange range{reference, -mathdef::FastSin(coneAngle) * reference, -std::numeric_limits<double>::max()};
  const ConeMeasure cone(coneAngle, axis);
  for (const Point& p : mesh.GetPoints()) range.largest = std::max(range.largest, cone.GetDistance(p));
  return range;
}

}  // namespace rotary
