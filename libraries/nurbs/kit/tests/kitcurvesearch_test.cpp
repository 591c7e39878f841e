/*
 * Finds the closest points of random clamped curves of degree 1 to 3 and compares them with a
 * dense scan.
 */
#include "nurbs/kit/kitcurvesearch.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using namespace kit;

TEST(KitCurveSearch, ClosestPointsOfPolylinesAndCurves) {
  std::mt19937 random(4);
  std::uniform_real_distribution<double> coordinate(-10, 10);
  const auto makePoint = [&] { return Point(coordinate(random), coordinate(random), coordinate(random)); };
  for (int run = 0; run < 500; ++run) {
    const int degree = 1 + run % 3;
    Curve curve{degree, {}, std::vector<double>(size_t(degree) + 1, 0)};
    for (int i = 0; i < 10; ++i) curve.points.push_back(ToControlPoint(makePoint()));
    for (int i = 1; i < 10 - degree; ++i) curve.knots.push_back(i);
    // The domain ends at 10 - degree: degree 3 has four zeros, 1 to 6 and four sevens, 14 knots
    // for 10 points.
    curve.knots.insert(curve.knots.end(), size_t(degree) + 1, 10 - degree);
    const Point point = makePoint();
    const CurveFoot foot = FindClosestPoint(curve, point);
    EXPECT_EQ(foot.point, Evaluate(curve, foot.t));
    double nearest = INFINITY;
    for (int i = 0; i <= 3000; ++i) {
      nearest = std::min(nearest, (Evaluate(curve, curve.GetDomain().high * i / 3000) - point).Length());
    }
    // Samples can miss the nearest point but not undercut it, so the foot must not lie farther
    // away.
    EXPECT_LE((foot.point - point).Length(), nearest + 1e-9) << run;
  }
}

}  // namespace
