#include "toolpathstrategies/rotary/conedistance.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "mathdef/krangles.h"

namespace rotary {

using Point = cadcam::krTPoint3d<double>;

double ConeDistance(double coneAngle, const Axis& axis, const Point& point) {
  const double position = axis.GetPosition(point);
  const double radius = Distance(point, axis.base + axis.direction * position);
  return radius * mathdef::FastCos(coneAngle) - position * mathdef::FastSin(coneAngle);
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
  const double reference = coneAngle > 0 ? high : low;
  ConeRange range{reference, -mathdef::FastSin(coneAngle) * reference, -std::numeric_limits<double>::max()};
  for (const Point& p : mesh.GetPoints())
    range.largest = std::max(range.largest, ConeDistance(coneAngle, axis, p));
  return range;
}

}  // namespace rotary
