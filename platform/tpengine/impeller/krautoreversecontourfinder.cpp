#include "platform/tpengine/impeller/krautoreversecontourfinder.h"

#include <algorithm>

namespace RotConfSpace {

namespace {

// How much more of the blades lies to the right of the contour than to its left. Some thousand points tell.
double GetShareToTheRight(const krContour& contour, const meshtools::krMeshes& blades,
                          const cadcam::krTCylCoordSpace<double>& space) {
  size_t count = 0;
  for (const auto& mesh : blades) count += mesh->GetPoints().size();
  const size_t step = 1 + count / 5000;
  double sum = 0;
  size_t next = 0;  // runs on from mesh to mesh, lest many small ones outweigh a large one
  for (const auto& mesh : blades) {
    const auto& points = std::as_const(*mesh).GetPoints();
    for (; next < points.size(); next += step) sum += contour.GetSignedDistance(space, points[next]);
    next -= points.size();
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
