/*
 * Solves the equation by cases: vanishing coefficients first, each with a direct formula, then the
 * general one by its discriminant. Only the general case writes the discriminant and heeds the
 * error bounds.
 */
#include "mathdef/krquadraticequation.h"

#include <algorithm>
#include <cmath>

namespace mathdef {
namespace {

double GetDiscriminantError(const krQuadraticEquation& equation) {
  const auto [a, b, c, discriminant, absolute, relative] = equation;
  // How far b^2 - 4ac can move when each coefficient is off by its bound; the larger of both
  // estimates counts.
  return std::max((4 * std::abs(a) + 2 * std::abs(b) + 4 * std::abs(c)) * absolute + 5 * absolute * absolute,
                  (std::abs(4 * a * c) + b * b) * (relative * relative + 2 * relative));
}

}  // namespace

krQuadraticSolution krSolveQuadraticEquation(krQuadraticEquation& equation, double& x1, double& x2) {
  using enum krQuadraticSolution;
  const double a = equation.a, b = equation.b, c = equation.c;
  const auto setRoots = [&](double first, double second) {
    x1 = first;
    x2 = second;
    return first == second ? OneRoot : TwoRoots;
  };
  if (a == 0) {
    if (b == 0) return c == 0 ? AllNumbers : NoNumber;
    return setRoots(-(c / b), -(c / b));
  }
  if (b == 0) {
    const double square = -(c / a);
    if (square < 0) return NoRoot;
    return setRoots(std::sqrt(square), -std::sqrt(square));
  }
  if (c == 0) return setRoots(-(b / a), 0);

  equation.discriminant = b * b - 4 * a * c;
  // Has to come before the sign test: 1, 2, 1.001 with absolute error 0.001 give -0.004 against
  // 0.012, hence one root at -1. Equality covers exact double roots.
  if (GetDiscriminantError(equation) >= std::abs(equation.discriminant)) {
    return setRoots(b / (-2 * a), b / (-2 * a));
  }
  if (equation.discriminant < 0) return NoRoot;
  // Adding numbers of one sign keeps all digits; the other root follows from the product of both.
  const double q = -0.5 * (b + std::copysign(std::sqrt(equation.discriminant), b));
  // For 1, -3, 2 the discriminant is 1 and q is 2, so the roots are 2 and 1.
  return setRoots(q / a, c / q);
}

}  // namespace mathdef
