/*
 * Stacks changes of u and v on a plain blade surface, each layer built on the one before. Level
 * lines up the ends and then the heights, the limits of the ball go on top of that, and the
 * surfaces for constant distance and for turns both stand on the result. The two public functions
 * differ in whether the limits are calculated or handed in.
 */
#include "meshtools/blades/wrapsurfacespline.h"

namespace meshtools {
namespace {

template <class Transformation>
misc::krAutoPointer<const krUVTransformedSpline<Transformation>> Transform(
    const krAbstractSpline::Pointer& base, Transformation transformation) {
  return misc::MakeAutoPointer<krUVTransformedSpline<Transformation>>(base, std::move(transformation));
}

// The surface with its ends at the same u and its heights at the same v everywhere.
krAbstractSpline::Pointer Level(const misc::krAutoPointer<const krPlainSpline>& spline) {
  const bool isPeriodic = spline->IsUPeriodic();
  const auto aligned = Transform(spline, krHorizUTransformation(DetermineStartAndHalfU(*spline), isPeriodic));
  // The lengths are measured on the aligned surface, since they are looked up by its u. Those of
  // the plain one would belong to other places.
  return Transform(aligned, CreateHeightCorrection(DetermineSplineSurfaceDistances(*aligned), isPeriodic));
}

krWrappedSplines Wrap(const misc::krAutoPointer<const krPlainSpline>& spline,
                      const krAbstractSpline::Pointer& levelled,
                      const krLowSphereTransSpline::Limits& limits) {
  krWrappedSplines wrapped;
  wrapped.plainSpline = spline;
  wrapped.lowSphTransSpline = misc::MakeAutoPointer<krLowSphereTransSpline>(levelled, limits);
  wrapped.constTransSpline =
      Transform(wrapped.lowSphTransSpline,
                krConstantUVTransformation(DetermineSplineSurfaceDistances(*wrapped.lowSphTransSpline)));
  wrapped.helicalTransSpline = Transform(wrapped.lowSphTransSpline, krHelicalUVTransformation());
  return wrapped;
}

}  // namespace

krWrappedSplines WrapSurfaceSpline(const misc::krAutoPointer<const krPlainSpline>& spline,
                                   const krLowSphereInput& input) {
  const krAbstractSpline::Pointer levelled = Level(spline);
  // The limits are calculated on the very surface that they are then applied to.
  return Wrap(spline, levelled, CalcLowSphereLimits(*levelled, input));
}

krWrappedSplines WrapSurfaceSpline(const misc::krAutoPointer<const krPlainSpline>& spline,
                                   const krLowSphereTransSpline::Limits& limits) {
  // Levels the surface anew, so the limits fit only if they come from the same plain spline.
  return Wrap(spline, Level(spline), limits);
}

}  // namespace meshtools
