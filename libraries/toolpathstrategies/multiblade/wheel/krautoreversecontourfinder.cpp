#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"

#include <cmath>

#include "meshtools/pickpoints.h"

namespace RotConfSpace {

namespace {

using Point = cadcam::krTPoint3d<double>;
using Space = cadcam::krTCylCoordSpace<double>;

// Whether the faces that the contour follows look away from the axis. Some thousand triangles tell.
bool LooksOutwards(const krContour& contour, const meshtools::krMeshes& hub, const Space& space) {
  const Point& axis = space.GetRotationAxis();
  const double near = 0.02 * contour.GetLength();
  size_t count = 0;
  for (const meshtools::krMeshPointer& mesh : hub) count += mesh->GetNumberOfTriangles();
  const size_t step = 1 + count / 5000;
  double outwards = 0;
  size_t next = 0;  // runs on from mesh to mesh: each face of a hub may be one
  for (const meshtools::krMeshPointer& mesh : hub) {
    for (; next < mesh->GetNumberOfTriangles(); next += step) {
      const Point a = mesh->GetTrianglePoint(next, 0), b = mesh->GetTrianglePoint(next, 1),
                  c = mesh->GetTrianglePoint(next, 2), middle = (a + b + c) * (1.0 / 3);
      if (std::abs(contour.GetSignedDistance(space, middle)) > near) continue;
      const Point fromOrigin = middle - space.GetOrigin();
      outwards += cadcam::GetFaceNormal(a, b, c).Dot(fromOrigin - axis * fromOrigin.Dot(axis));
    }
    next -= mesh->GetNumberOfTriangles();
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
