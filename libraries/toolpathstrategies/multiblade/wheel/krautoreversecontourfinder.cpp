#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"

#include <algorithm>
#include <cmath>

#include "meshtools/pickpoints.h"

namespace RotConfSpace {

namespace {

using Point = cadcam::krTPoint3d<double>;
using Space = cadcam::krTCylCoordSpace<double>;

// Whether the faces that the contour follows look away from the axis. Some thousand triangles tell. Each
// counts by its height in the contour: else a round rim would outvote the nearly flat floor of a bowl.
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
      const Point fromOrigin = middle - space.GetOrigin(),
                  fromAxis = fromOrigin - axis * fromOrigin.Dot(axis);
      // Faces across the axis have no height.
      outwards += cadcam::GetFaceNormal(a, b, c).Dot(fromAxis) / (fromAxis.SquaredLength() + near * near);
    }
    next -= mesh->GetNumberOfTriangles();
  }
  return outwards > 0;
}

// Whether blades may go on into the hub by more than they stand out of it. Nearly flat floors have no side
// towards the axis, where such roots lie. On hollow wheels the blades themselves stand there: their hubs look
// towards the axis.
bool MayHaveLongRoots(const krContour& contour, const meshtools::krMeshes& hub, const Space& space) {
  constexpr double kFlat = 0.1;  // so much of their length do flat floors rise
  const auto way = contour.GetElements().back().GetPoint() - contour.GetElements().front().GetPoint();
  return std::abs(way.y) > kFlat * way.Length() && LooksOutwards(contour, hub, space);
}

// How much more of the blades lies to the right of the contour than to its left. Of long roots a tenth
// counts. Squares tell blades from roots also where flanks have points at their ends only.
double GetShareToTheRight(const krContour& contour, const std::vector<Point>& blades, const Space& space,
                          bool mayHaveLongRoots) {
  constexpr double kTowardsAxis = 0.1;
  const bool isAxisToTheLeft =
      contour.GetElements().back().GetPoint().y > contour.GetElements().front().GetPoint().y;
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
  std::vector<Found> profiles;
  for (const bool isReversed : {false, true}) {
    const Found found{ExtractProfileContour(hub, origin, axis, {seenFromLeft, isReversed}), isReversed};
    if (found.profile.contour) profiles.push_back(found);
  }
  if (profiles.empty()) return {};
  // Seen from behind, the profile may also run round the rim, which looks outwards on any hub.
  const Found& shorter = *std::ranges::min_element(
      profiles, {}, [](const Found& found) { return found.profile.contour->GetLength(); });
  const bool mayHaveLongRoots = MayHaveLongRoots(*shorter.profile.contour, hub, space);
  return *std::ranges::max_element(profiles, {}, [&](const Found& found) {
    return GetShareToTheRight(*found.profile.contour, points, space, mayHaveLongRoots);
  });
}

}  // namespace RotConfSpace
