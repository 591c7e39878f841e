// Real roots of polynomials in closed form, and the bracketed search for what has none.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

#include "collision/contact/fehler.h"

namespace prof {

// Each writes the roots in ascending order and returns their number; a root that counts twice is written
// once. A leading coefficient of 0 is an ordinary case of quadsolve and a MathFehler of the other two.

// 3 when every x solves it: a = b = c = 0.
int quadsolve(double a, double b, double c, double (&roots)[2]);
int kubsolve(double a, double b, double c, double d, double (&roots)[3]);
int quartsolve(double a, double b, double c, double d, double e, double (&roots)[4]);

// Steps x towards a root of the polynomial, whose coefficients stand in ascending powers, six at most.
// A slope of 0 on the way is a MathFehler.
double newtonRefine(std::span<const double> coefficients, double x, int maxIter);

// The root of f between a and b, where its values fa and fb differ in sign: regula falsi with the Pegasus
// rule. Ends when |f| or the bracket is small enough, or as small as rounding lets it become. A search that
// does not end, as after a NaN, is a WerkzeugFehler.
template <class Function>
double pegasus(const Function& f, double a, double fa, double b, double fb, double widthTolerance,
               double valueTolerance) {
  for (int step = 0; step < 200; ++step) {
    const double rounding = 4 * std::numeric_limits<double>::epsilon() * std::abs(b);
    if (std::abs(fb) <= valueTolerance || std::abs(b - a) <= std::max(widthTolerance, rounding)) return b;
    const double x = b - (b - a) * fb / (fb - fa);
    const double fx = f(x);
    if (fx * fb > 0) {
      fa *= fb / (fb + fx);
    } else {
      a = b;
      fa = fb;
    }
    b = x;
    fb = fx;
  }
  throw WerkzeugFehler();
}

}  // namespace prof
