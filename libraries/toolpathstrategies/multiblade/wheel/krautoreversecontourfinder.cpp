#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"

#include <cmath>

#include "meshtools/pickpoints.h"

namespace RotConfSpace {

namespace {

using Point = cadcam::krTPoint3d<double>;
using Space = cadcam::krTCylCoordSpace<double>;

// Whether the faces that the contour follows look away from the axis.
bool LooksOutwards(const krContour& contour, const meshtools::krMeshes& hub, const Space& space) {
  constexpr size_t kEnough = 1000;
  const double near = 0.02 * contour.GetLength();
  double outwards = 0;
  for (const meshtools::krMeshPointer& mesh : hub) {
    const size_t count = mesh->GetNumberOfTriangles();
    for (size_t i = 0; i < count; i += 1 + count / kEnough) {
      const Point a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                  c = mesh->GetTrianglePoint(i, 2), middle = (a + b + c) * (1.0 / 3);
      if (std::abs(contour.GetSignedDistance(space, middle)) > near) continue;
      const Point& axis = space.GetRotationAxis();
      const Point fromOrigin = middle - space.GetOrigin();
      outwards += cadcam::GetFaceNormal(a, b, c).Dot(fromOrigin - axis * fromOrigin.Dot(axis));
    }
  }
  return outwards > 0;
}

// How much more of the blades lies to the right of the contour than to its left. Low vanes may go on into the
// hub by more than they stand out of it: towards the axis, where such roots lie, a tenth counts. On hollow
// wheels the blades themselves stand there: their hubs look towards the axis. Squares tell blades from roots
// also where flanks have points at their ends only. Nearly flat floors have no side towards the axis.
double GetShareToTheRight(const krContour& contour, const meshtools::krMeshes& hub,
                          const std::vector<Point>& blades, const Space& space) {
  constexpr double kTowardsAxis = 0.1;
  constexpr double kFlat = 0.1;  // so much of their length do flat floors rise
  const auto way = contour.GetElements().back().GetPoint() - contour.GetElements().front().GetPoint();
  const bool isAxisToTheLeft = way.y > 0,
             mayHaveLongRoots = std::abs(way.y) > kFlat * way.Length() && LooksOutwards(contour, hub, space);
  double sum = 0;
  for (const Point& point : blades) {
    const double distance = contour.GetSignedDistance(space, point);
    const bool isTowardsAxis = (distance < 0) == isAxisToTheLeft;
    sum += mayHaveLongRoots ? distance * std::abs(distance) * (isTowardsAxis ? kTowardsAxis : 1) : distance;
  }
  return sum;
}

}  // namespace

krAutoReverseContourFinder::Found krAutoReverseContourFinder::FindContourAutoReverse(
    const meshtools::krMeshes& hub, const meshtools::krMeshes& blades,
    const cadcam::krTPoint3d<double>& origin, const cadcam::krTPoint3d<double>& axis, bool seenFromLeft) {
  const Space space(origin, axis);
  const std::vector<Point> points = meshtools::PickPoints(blades);
  Found best;
  double mostToTheRight = 0;
  for (const bool isReversed : {false, true}) {
    Found found{ExtractProfileContour(hub, origin, axis, {seenFromLeft, isReversed}), isReversed};
    if (!found.profile.contour) continue;
    const double toTheRight = GetShareToTheRight(*found.profile.contour, hub, points, space);
    if (best.profile.contour && !(toTheRight > mostToTheRight)) continue;
    mostToTheRight = toTheRight;
    best = found;
  }
  return best;
}

}  // namespace RotConfSpace
