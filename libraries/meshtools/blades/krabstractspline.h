// Surfaces over (u, v), above all those of impeller blades.
//
// u runs along the blade, around it where the surface is closed, and v from hub to shroud, both from 0 to 1.
// A surface may stand on another one and only change how its parameters run: such surfaces can be stacked.
// None of them changes once it is made, so that any number of threads may evaluate it.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"
#include "misc/krautopointer.h"

namespace mathdef {
class krMonotoneCubicSpline;
}

namespace meshtools {

// What is known of a surface at one place. Derivatives are those by the parameters of the lowest surface.
struct krSplinePlace {
  cadcam::krTPoint3d<double> point, normal;  // the normal has length 1
  cadcam::krTPoint3d<double> du, dv;
  cadcam::krTPoint3d<double> duv, duu, dvv;
};

class KR_EXPORT krAbstractSpline {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Pointer = misc::krAutoPointer<const krAbstractSpline>;
  // What is evaluated beside the point; the flags add up.
  enum Wanted : uint32_t { kPoint = 0, kNormal = 1, kFirstDerivatives = 2, kSecondDerivatives = 4 };

  virtual ~krAbstractSpline();

  // A place beyond the surface raises.
  virtual void Evaluate(double u, double v, uint32_t wanted, krSplinePlace& place) const = 0;
  krSplinePlace EvaluateAll(double u, double v) const {
    return EvaluateWanted(u, v, kNormal | kFirstDerivatives | kSecondDerivatives);
  }
  krSplinePlace EvaluateNormal(double u, double v) const { return EvaluateWanted(u, v, kNormal); }
  Point EvaluatePoint(double u, double v) const { return EvaluateWanted(u, v, kPoint).point; }
  // Whether the surface can be evaluated here.
  virtual bool IsEvaluationValid(double u, double v) const = 0;

  // Where the surface was measured, ascending.
  virtual std::vector<double> GetUEntries() const = 0;
  virtual std::vector<double> GetVEntries() const = 0;
  // Whether the surface closes along u.
  virtual bool IsUPeriodic() const = 0;

  // The surface that this one stands on; none for the lowest.
  virtual Pointer GetBaseSpline() const { return {}; }
  // The lowest v that is used, by u. Raises unless this surface or one below has such a limit.
  virtual const mathdef::krMonotoneCubicSpline& GetLowSphereTransformation() const;

 private:
  krSplinePlace EvaluateWanted(double u, double v, uint32_t wanted) const {
    krSplinePlace place;
    Evaluate(u, v, wanted, place);
    return place;
  }
};

// Parameters may miss 0 and 1 by rounding.
inline bool IsWithinUnit(double value) {
  return value >= -1e-12 && value <= 1 + 1e-12;
}

}  // namespace meshtools
