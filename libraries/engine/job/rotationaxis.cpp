/*
 * Checks six coordinates, three of the axis's base point and three of its direction, and raises if
 * one is NaN or infinite; a direction of length 0 is finite and passes.
 */
#include "engine/job/rotationaxis.h"

#include <cmath>

#include "params/kr5axparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"

void RequireFiniteRotationAxis(const kr5axParams& params) {
  const krRotaryMachiningBasedTpCalcParams& rotary =
      params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
  for (const auto& p : {rotary.GetRotationAxisBasePoint(), rotary.GetRotationAxisDirection()}) {
    if (!std::isfinite(p.x) || !std::isfinite(p.y) || !std::isfinite(p.z))
      throw misc::krException(0, L"The rotation axis must be finite");
  }
}
