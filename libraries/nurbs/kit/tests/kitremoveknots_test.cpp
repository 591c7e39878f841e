/*
 * Inserts knots that change nothing and expects RemoveKnots to find them again, then lets it thin
 * out dense curves and measures how far they move. Both tests compare curves at equal parameters
 * through GetDeviation.
 */
#include "nurbs/kit/kitremoveknots.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitfit.h"

namespace {

using namespace kit;

// Compares places of equal parameter, which is stricter than the distance between shapes. Both
// curves need the same domain.
double GetDeviation(const Curve& a, const Curve& b) {
  const Interval domain = a.GetDomain();
  double deviation = 0;
  for (int i = 0; i <= 1000; ++i) {
    const double t = domain.low + domain.GetLength() * i / 1000;
    deviation = std::max(deviation, (Evaluate(a, t) - Evaluate(b, t)).Length());
  }
  return deviation;
}

TEST(RemoveKnots, TakesOutWhatWasPutIn) {
  const std::vector<Point> points = {{0, 0, 0}, {3, 4, 1}, {7, 1, 0}, {9, 5, 4}, {12, 3, 2}, {15, 9, 1}};
  const Curve curves[] = {Interpolate(points, 1).value, Interpolate(points, 2).value,
                          Interpolate(points, 3).value, Interpolate(points, 5).value,
                          MakeEllipticArc({}, 5, 3, 0, 270).value};
  for (const Curve& curve : curves) {
    std::vector<double> knots = curve.knots;
    for (const double t : {0.11, 0.11, 0.3, 0.52, 0.77}) {
      // A double knot lets a curve of degree 1 fall apart, so 0.11 is left out there.
      if (curve.degree > 1 || t != 0.11) knots.push_back(t);
    }
    std::sort(knots.begin(), knots.end());
    const Curve removed = RemoveKnots(ChangeKnots(curve, knots), 1e-9);
    EXPECT_EQ(removed.knots, curve.knots) << curve.degree;
    EXPECT_LE(GetDeviation(curve, removed), 1e-9) << curve.degree;
    EXPECT_EQ(RemoveKnots(curve, 1e-9), curve) << curve.degree;
    // The last argument limits how many knots go: one here, although more could.
    EXPECT_EQ(RemoveKnots(ChangeKnots(curve, knots), 1e-9, 1).knots.size(), knots.size() - 1);
  }
}

TEST(RemoveKnots, StaysWithinTheTolerance) {
  std::vector<Point> points;
  for (int i = 0; i <= 400; ++i) points.push_back({0.1 * i, std::sin(0.3 * i), std::cos(0.05 * i)});
  for (int degree = 1; degree <= 5; ++degree) {
    const Curve curve = Interpolate(points, degree).value;
    for (const double tolerance : {1e-5, 1e-3, 0.1}) {
      const Curve removed = RemoveKnots(curve, tolerance);
      EXPECT_LE(GetDeviation(curve, removed), tolerance) << degree;
      // Of the 401 points fewer than 250 may remain, so returning the curve unchanged doesn't
      // pass.
      if (tolerance == 0.1 && (degree == 2 || degree == 3)) {
        EXPECT_LT(removed.points.size(), 250) << degree;
      }
    }
  }
}

}  // namespace
