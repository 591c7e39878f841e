/*
 * Solves polynomials up to the fourth degree for their real roots in closed form, writing them in
 * ascending order and returning their number. quartsolve removes the cubic term, then takes square
 * roots if the linear term is gone too, or else splits the rest into two quadratics. That split
 * needs a root from kubsolve, sharpened by newtonRefine. Only quadsolve accepts a leading
 * coefficient of 0; the cubic and quartic solvers throw MathFehler.
 */
#include "collision/contact/solvers.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "mathdef/krangles.h"

namespace prof {

namespace {

[[noreturn]] void failWith(const char* text) {
  std::fputs(text, stderr);
  throw MathFehler();
}

// x^4 + p x^2 + r = 0.
int solveBiquadratic(double p, double r, double (&roots)[4]) {
  constexpr double kNearZero = 1e-12;
  const double discriminant = p * p / 4 - r;
  if (std::abs(discriminant) < kNearZero) {
    if (p > 0) return 0;
    const double s = std::sqrt(-p / 2);
    roots[0] = -s;
    roots[1] = s;
    return p == 0 ? 1 : 2;
  }
  if (discriminant < 0) return 0;
  if (r == 0) {
    if (p > 0) {
      roots[0] = 0;
      return 1;
    }
    const double s = std::sqrt(-p);
    roots[0] = -s;
    roots[1] = 0;
    roots[2] = s;
    return 3;
  }
  const double w = std::sqrt(discriminant);
  // These are the squares of the roots: p = -5 and r = 4 give w = 1.5, squares 1 and 4, roots -2,
  // -1, 1, 2.
  const double innerSquare = -p / 2 - w, outerSquare = w - p / 2;
  if (outerSquare < 0) return 0;
  const double outer = std::sqrt(outerSquare);
  if (innerSquare < 0) {
    roots[0] = -outer;
    roots[1] = outer;
    return 2;
  }
  const double inner = std::sqrt(innerSquare);
  roots[0] = -outer;
  roots[1] = -inner;
  roots[2] = inner;
  roots[3] = outer;
  return 4;
}

// x^4 + p x^2 + q x + r = 0 as the product of two quadratics, which a root of the resolvent cubic gives.
int solveDepressedQuartic(double p, double q, double r, double (&roots)[4]) {
  // Lowest power first, as newtonRefine reads it; kubsolve takes the highest first. At 0 the cubic
  // is -q², below 0, so a positive root exists, and the last of the ascending roots is the
  // largest.
  const double resolvent[] = {-q * q, p * p - 4 * r, 2 * p, 1};
  double cubicRoots[3];
  const int cubicCount = kubsolve(1, resolvent[2], resolvent[1], resolvent[0], cubicRoots);
  const double z = newtonRefine(resolvent, cubicRoots[cubicCount - 1], 5);
  if (!(z > 0)) failWith(" quartsolve: kubische Gleichung hat keine positive Loesung!");

  int count = 0;
  for (const double m : {-std::sqrt(z), std::sqrt(z)}) {
    // For x^4 - 7x^2 + 6x, z is 9: m = -3 leaves 0.25 and the roots 1 and 2, m = 3 leaves 2.25 and
    // the roots -3 and 0.
    const double discriminant = z / 4 - (z + p - q / m) / 2;
    if (discriminant == 0) roots[count++] = -m / 2;
    if (discriminant > 0) {
      const double w = std::sqrt(discriminant);
      roots[count++] = -m / 2 - w;
      roots[count++] = w - m / 2;
    }
  }
  std::sort(roots, roots + count);
  return count;
}

}  // namespace

int quadsolve(double a, double b, double c, double (&roots)[2]) {
  if (a == 0) {
    // With all coefficients 0 every x solves it: 3 is then a marker, not a count, and roots stays
    // unwritten.
    if (b == 0) return c == 0 ? 3 : 0;
    roots[0] = -(c / b);
    return 1;
  }
  const double h = b / a * 0.5;
  const double discriminant = h * h - c / a;
  if (discriminant < 0) return 0;
  if (discriminant == 0) {
    roots[0] = -h;
    return 1;
  }
  const double s = std::sqrt(discriminant);
  roots[0] = -h - s;
  roots[1] = s - h;
  return 2;
}

int kubsolve(double a, double b, double c, double d, double (&roots)[3]) {
  if (a == 0) failWith("kubsolve: a=0\n");
  b /= a;
  c /= a;
  d /= a;
  // t^3 + p t + q = 0 with x = t - b / 3
  const double shift = b / 3;
  const double p = c - b * b / 3;
  const double q = 2 * b * b * b / 27 - b * c / 3 + d;
  const double discriminant = q * q / 4 + p * p * p / 27;
  if (p == 0) {
    roots[0] = std::cbrt(-q) - shift;
    return 1;
  }
  if (q == 0) {
    const double r = p < 0 ? std::sqrt(-p) : 0;
    roots[0] = -r - shift;
    if (p > 0) return 1;
    roots[1] = -shift;
    roots[2] = r - shift;
    return 3;
  }
  if (discriminant > 0) {
    const double w = std::sqrt(discriminant);
    roots[0] = std::cbrt(w - q / 2) + std::cbrt(-q / 2 - w) - shift;
    return 1;
  }
  if (discriminant == 0) {
    // One simple root u and a double one at -u / 2, which is listed once. p = -3 and q = 2 give u
    // = -2, so -2 and 1 before the shift.
    const double u = std::cbrt(-4 * q);
    roots[0] = std::min(u, -u / 2) - shift;
    roots[1] = std::max(u, -u / 2) - shift;
    return 2;
  }
  constexpr double kFullTurn = 6.28318530717958;
  // A negative discriminant implies p < 0, so the root is real. The clamp below keeps rounding
  // from pushing acos out of its domain.
  const double m = std::sqrt(p * p * p / -27);
  const double angle = std::acos(std::clamp(q / (-2 * m), -1.0, 1.0));
  const double k = 2 * std::cbrt(m);
  roots[0] = k * mathdef::FastCos(angle / 3) - shift;
  roots[1] = k * mathdef::FastCos((angle + kFullTurn) / 3) - shift;
  roots[2] = k * mathdef::FastCos((angle - kFullTurn) / 3) - shift;
  std::sort(roots, roots + 3);
  return 3;
}

int quartsolve(double a, double b, double c, double d, double e, double (&roots)[4]) {
  if (a == 0) failWith("quartsolve: a=0\n");
  b /= a;
  c /= a;
  d /= a;
  e /= a;
  // y^4 + p y^2 + q y + r = 0 with x = y - b / 4
  const auto flush = [](double value) { return std::abs(value) < 1e-12 ? 0 : value; };
  const double p = flush(c - 3 * b * b / 8);
  const double q = flush(b * b * b / 8 - b * c / 2 + d);
  const double r = flush(b * b * c / 16 - 3 * b * b * b * b / 256 - b * d / 4 + e);
  // The test for exactly 0 relies on flush: a q of mere rounding would make z tiny and q / m
  // meaningless.
  const int count = q == 0 ? solveBiquadratic(p, r, roots) : solveDepressedQuartic(p, q, r, roots);
  for (int i = 0; i < count; ++i) roots[i] -= b / 4;
  return count;
}

double newtonRefine(std::span<const double> coefficients, double x, int maxIter) {
  double damping = 1;
  for (int iteration = 0; iteration < maxIter; ++iteration) {
    double f = 0, slope = 0, halfCurvature = 0;
    for (size_t i = coefficients.size(); i-- > 0;) {
      // The order matters: each line needs the value that the next one is about to overwrite.
      halfCurvature = halfCurvature * x + slope;
      slope = slope * x + f;
      f = f * x + coefficients[i];
    }
    if (std::abs(f) < 1e-30) return x;
    if (std::abs(slope) < 1e-30) throw MathFehler();
    if (slope * slope != 0 && halfCurvature * f != 0) {
      // Keeps convergence fast at multiple roots. For (x - 1)^2 at x = 2, f = 1, slope = 2 and
      // halfCurvature = 1 give a factor of 2, and the step lands on 1. When the products vanish,
      // the previous factor stays.
      damping = 1 / (1 - 2 * halfCurvature * f / (slope * slope));
    }
    const double step = f * damping / slope;
    if (std::abs(step / x) < 1e-15) return x;
    x -= step;
  }
  // Running out of iterations is no error: the caller gets the last x.
  return x;
}

}  // namespace prof
