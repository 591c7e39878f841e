// Real roots of a x^2 + b x + c = 0.
#pragma once

#include "platform/os/krexport.h"

namespace mathdef {

struct krQuadraticEquation {
  double a, b, c;
  double discriminant = -1;  // written where a, b and c all differ from 0
  // Bounds on the errors of the coefficients, 0 for exact ones. Roots that they may have parted count as one.
  double absoluteError = 0, relativeError = 0;
};

enum class krQuadraticSolution { TwoRoots, NoRoot, OneRoot, AllNumbers, NoNumber };

// The last two answers are for a = b = 0. Roots are written only where there are some; a single one is
// written to both. Of two, the first is not always the smaller.
KR_EXPORT krQuadraticSolution krSolveQuadraticEquation(krQuadraticEquation& equation, double& x1, double& x2);

}  // namespace mathdef
