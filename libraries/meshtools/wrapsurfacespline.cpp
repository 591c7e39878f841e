/*
 * Builds three linked splines from one plain spline by stacking transformations, each on the
 * result of the one before. Alignment comes first, then the height correction, then the low-sphere
 * layer; the constant and the helical spline both branch off that last one.
 */
#include "meshtools/wrapsurfacespline.h"

namespace meshtools {
namespace {

template <class Transformation>
misc::krAutoPointer<const krUVTransformedSpline<Transformation>> Transform(
    const krAbstractSpline::Pointer& base, Transformation transformation) {
  return misc::MakeAutoPointer<krUVTransformedSpline<Transformation>>(base, std::move(transformation));
}

}  // namespace

krWrappedSplines WrapSurfaceSpline(const misc::krAutoPointer<const krPlainSpline>& spline,
                                   const krLowSphereInput& input) {
  const bool isPeriodic = spline->IsUPeriodic();
  const auto aligned = Transform(spline, krHorizUTransformation(DetermineStartAndHalfU(*spline), isPeriodic));
  // Measured on the aligned spline, since the correction is laid over that one and not over the
  // plain spline.
  const auto levelled =
      Transform(aligned, CreateHeightCorrection(DetermineSplineSurfaceDistances(*aligned), isPeriodic));
  krWrappedSplines wrapped;
  wrapped.lowSphTransSpline =
      misc::MakeAutoPointer<krLowSphereTransSpline>(levelled, CalcLowSphereLimits(*levelled, input));
  wrapped.constTransSpline =
      Transform(wrapped.lowSphTransSpline,
                krConstantUVTransformation(DetermineSplineSurfaceDistances(*wrapped.lowSphTransSpline)));
  wrapped.helicalTransSpline = Transform(wrapped.lowSphTransSpline, krHelicalUVTransformation());
  return wrapped;
}

}  // namespace meshtools
