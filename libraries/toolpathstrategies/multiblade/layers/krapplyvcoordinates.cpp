/*
 * Measures in the plane of radius and height, so the angle around the axis plays no part.
 */
#include "toolpathstrategies/multiblade/layers/krapplyvcoordinates.h"

#include <cmath>

namespace RotConfSpace {

double krApplyVCoordinates::GetV(const krToolPosition& position) const {
  const auto place = space_->ToCylindrical(position.GetSphereCenter());
  const auto getDistance = [&](const krContour& contour) {
    const krContourElement nearest = contour.FindT(contour.GetTAtPoint(place.radius, place.height));
    return std::hypot(place.radius - nearest.x, place.height - nearest.y);
  };
  // A share of both distances: 2 from the first and 6 from the last give 2 / 8 = 0.25.
  const double toFirst = getDistance(*first_), toLast = getDistance(*last_);
  // Where both profiles run as one, every layer is the first.
  return toFirst + toLast > 0 ? toFirst / (toFirst + toLast) : 0;
}

void krApplyVCoordinates::operator()(krSlice& slice) {
  for (const krSlice* cuts : {&slice, slice.GetHelicalCompleteSlice().get()}) {
    // Slices without such a closed round have a null pointer here.
    if (!cuts) continue;
    for (const auto& cut : *cuts) {
      for (const auto& position : *cut) position->v = GetV(*position);
    }
  }
}

}  // namespace RotConfSpace
