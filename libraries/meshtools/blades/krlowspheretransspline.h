// The part of a blade that a ball can finish without cutting into the hub.
#pragma once

#include <map>

#include "mathdef/krmonotonecubicspline.h"
#include "meshtools/blades/kruvtransformedspline.h"
#include "meshtools/revolved/krcontour.h"

namespace meshtools {

// Lets v run from a lower limit, which changes along u, up to 1 on the surface below.
class KR_EXPORT krLowSphereTransSpline : public krTransformedSpline {
 public:
  // For each u how low v may begin: the limit runs smoothly between both values. The first u is 0 and the
  // last one 1.
  using Limits = std::map<double, std::pair<double, double>>;

  krLowSphereTransSpline(const Pointer& base, const Limits& limits);

  void Evaluate(double u, double v, uint32_t wanted, krSplinePlace& place) const override;
  bool IsEvaluationValid(double u, double v) const override;
  const mathdef::krMonotoneCubicSpline& GetLowSphereTransformation() const override { return limit_; }
  // The lower limit on the surface below.
  double GetLimit(double u) const;
  // Those that the surface was made with.
  const Limits& GetLimits() const { return limits_; }

 private:
  Limits limits_;
  mathdef::krMonotoneCubicSpline limit_;
};

// A ball that finishes a blade, and the hub below it.
struct krLowSphereInput {
  const cadcam::krTCylCoordSpace<double>& space;
  double sphereRadius;
  const cadcam::kr2dPolyLine<double>& hub;  // (radius, height), with the blade to its right
  double tolerance;
};

// How low the ball gets at each u entry: where its centre comes as near to the hub as its radius. The centre
// lies on the side that the surface's normals point to. Where a blade meets the hub without a corner the
// whole of it can be used. Raises where the ball is too big for the blade.
KR_EXPORT krLowSphereTransSpline::Limits CalcLowSphereLimits(const krAbstractSpline& spline,
                                                             const krLowSphereInput& input);

}  // namespace meshtools
