// Lays surfaces over a blade on which a ball's path runs evenly.
#pragma once

#include "meshtools/blades/krlowspheretransspline.h"
#include "meshtools/blades/krplainspline.h"

namespace meshtools {

struct krWrappedSplines {
  misc::krAutoPointer<const krPlainSpline> plainSpline;
  // v runs from the lowest place that the ball gets to up to the shroud.
  misc::krAutoPointer<const krLowSphereTransSpline> lowSphTransSpline;
  // Both stand on that one: v as the distance from its lower end, and u as a way down in turns.
  misc::krAutoPointer<const krUVTransformedSpline<krConstantUVTransformation>> constTransSpline;
  misc::krAutoPointer<const krUVTransformedSpline<krHelicalUVTransformation>> helicalTransSpline;
};

KR_EXPORT krWrappedSplines WrapSurfaceSpline(const misc::krAutoPointer<const krPlainSpline>& spline,
                                             const krLowSphereInput& input);
// The same with limits from an earlier time.
KR_EXPORT krWrappedSplines WrapSurfaceSpline(const misc::krAutoPointer<const krPlainSpline>& spline,
                                             const krLowSphereTransSpline::Limits& limits);

}  // namespace meshtools
