#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"

#include "meshtools/pickpoints.h"

namespace RotConfSpace {

namespace {

// How much more of the blades lies to the right of the contour than to its left.
double GetShareToTheRight(const krContour& contour, const std::vector<cadcam::krTPoint3d<double>>& blades,
                          const cadcam::krTCylCoordSpace<double>& space) {
  double sum = 0;
  for (const auto& point : blades) sum += contour.GetSignedDistance(space, point);
  return sum;
}

}  // namespace

krAutoReverseContourFinder::Found krAutoReverseContourFinder::FindContourAutoReverse(
    const meshtools::krMeshes& hub, const meshtools::krMeshes& blades,
    const cadcam::krTPoint3d<double>& origin, const cadcam::krTPoint3d<double>& axis, bool seenFromLeft) {
  const cadcam::krTCylCoordSpace<double> space(origin, axis);
  const std::vector<cadcam::krTPoint3d<double>> points = meshtools::PickPoints(blades);
  Found best;
  double mostToTheRight = 0;
  for (const bool isReversed : {false, true}) {
    Found found{ExtractProfileContour(hub, origin, axis, {seenFromLeft, isReversed}), isReversed};
    if (!found.profile.contour) continue;
    const double toTheRight = GetShareToTheRight(*found.profile.contour, points, space);
    if (best.profile.contour && !(toTheRight > mostToTheRight)) continue;
    mostToTheRight = toTheRight;
    best = found;
  }
  return best;
}

}  // namespace RotConfSpace
