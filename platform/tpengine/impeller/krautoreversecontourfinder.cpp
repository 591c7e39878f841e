#include "platform/tpengine/impeller/krautoreversecontourfinder.h"

#include <algorithm>

namespace RotConfSpace {

namespace {

// How much more of the blades lies to the right of the contour than to its left. Some thousand triangles
// tell: by their area, since corners may be listed so that every few of them stand at the blades' feet.
double GetShareToTheRight(const krContour& contour, const meshtools::krMeshes& blades,
                          const cadcam::krTCylCoordSpace<double>& space) {
  size_t count = 0;
  for (const auto& mesh : blades) count += mesh->GetNumberOfTriangles();
  const size_t step = 1 + count / 5000;
  double sum = 0;
  for (const auto& mesh : blades) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); i += step) {
      const auto a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                 c = mesh->GetTrianglePoint(i, 2);
      sum += (b - a).Cross(c - a).Length() * contour.GetSignedDistance(space, (a + b + c) / 3);
    }
  }
  return sum;
}

}  // namespace

krAutoReverseContourFinder::Found krAutoReverseContourFinder::FindContourAutoReverse(
    const meshtools::krMeshes& hub, const meshtools::krMeshes& blades,
    const cadcam::krTPoint3d<double>& origin, const cadcam::krTPoint3d<double>& axis, bool seenFromLeft) {
  const cadcam::krTCylCoordSpace<double> space(origin, axis);
  Found best;
  double mostToTheRight = 0;
  for (const bool isReversed : {false, true}) {
    Found found{ExtractProfileContour(hub, origin, axis, {seenFromLeft, isReversed}), isReversed};
    if (!found.profile.contour) continue;
    const double toTheRight = GetShareToTheRight(*found.profile.contour, blades, space);
    if (best.profile.contour && !(toTheRight > mostToTheRight)) continue;
    mostToTheRight = toTheRight;
    best = found;
  }
  return best;
}

}  // namespace RotConfSpace
