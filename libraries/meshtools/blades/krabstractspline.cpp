/*
 * Supplies the default for surfaces without a lower limit: since the limit is returned by
 * reference, there is nothing to hand out but an exception.
 */
#include "meshtools/blades/krabstractspline.h"

#include "misc/krexception.h"

namespace meshtools {

krAbstractSpline::~krAbstractSpline() = default;

const mathdef::krMonotoneCubicSpline& krAbstractSpline::GetLowSphereTransformation() const {
  throw misc::krException(0,
                          L"meshtools::krAbstractSpline::GetLowSphereTransformation: "
                          L"Function not implemented for concrete class");
}

}  // namespace meshtools
