/*
 * Checks two interpolating splines: a surface over a grid of u and v, and a curve through samples
 * with rising x. The surface must reproduce bilinear maps along with their derivatives, and closed
 * grids must join smoothly in u. The curve has to stay between neighbouring samples, except in its
 * first interval.
 */
#include "mathdef/krtbcspline.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "mathdef/krmonotonecubicspline.h"
#include "mathdef/krtpoint.h"

namespace mathdef {
namespace {

using Value = cadcam::krTPoint2d<double>;
using Spline = krTBCSpline<Value>;

TEST(krTBCSpline, KeepsBilinearMaps) {
  // The spacing is uneven, so tangents that ignore the parameter distances would miss the map.
  Spline::Grid grid{{0, 0.3, 1}, {-1, 0, 0.5, 2}, {}};
  const auto map = [](double u, double v) { return Value(1 + 2 * u - v + 3 * u * v, 5 - u); };
  for (const double v : grid.vParams) {
    // u runs fastest: the values of one v follow each other as a row.
    for (const double u : grid.uParams) grid.values.push_back(map(u, v));
  }
  const Spline spline(grid);
  // 1.1 lies beyond the last parameter, so the end piece has to continue as well.
  for (const double u : {0.0, 0.2, 0.3, 0.7, 1.0, 1.1}) {
    for (const double v : {-1.0, 0.0, 0.4, 2.0}) {
      EXPECT_LT(Distance(spline.Evaluate(u, v), map(u, v)), 1e-12);
      // The last two arguments are the orders of the derivatives in u and v. For 1 + 2 * u - v + 3
      // * u * v this one is 2 + 3 * v.
      EXPECT_NEAR(spline.Evaluate(u, v, 1, 0).x, 2 + 3 * v, 1e-12);
      EXPECT_NEAR(spline.Evaluate(u, v, 0, 1).x, 3 * u - 1, 1e-12);
      EXPECT_NEAR(spline.Evaluate(u, v, 1, 1).x, 3, 1e-12);
      EXPECT_NEAR(spline.Evaluate(u, v, 2, 0).x, 0, 1e-11);
    }
  }
}

TEST(krTBCSpline, ClosedGridsHaveNoKinkAtTheSeam) {
  Spline::Grid grid{{}, {0, 1}, {}, true};
  for (int j = 0; j < 2; ++j) {
    for (int i = 0; i <= 40; ++i) {
      // Both rows share one list of u parameters, so it is filled during the first row only.
      if (j == 0) grid.uParams.push_back(i / 40.0);
      // The remainder makes the last value of a row bit for bit equal to the first, which the sine
      // of 2 * pi would not be.
      const double angle = 2 * std::numbers::pi * (i % 40) / 40;
      grid.values.push_back({std::cos(angle), (1 + j) * std::sin(angle)});
    }
  }
  const Spline spline(grid);
  for (const double v : {0.0, 0.5, 1.0}) {
    EXPECT_LT(Distance(spline.Evaluate(0, v, 1, 0), spline.Evaluate(1, v, 1, 0)), 1e-12);
    EXPECT_NEAR(spline.Evaluate(0, v, 1, 0).x, 0, 1e-12);
    EXPECT_NEAR(spline.Evaluate(0.513, v).x, std::cos(2 * std::numbers::pi * 0.513), 1e-3);
  }
}

TEST(krMonotoneCubicSpline, StaysBetweenItsSamples) {
  const krMonotoneCubicSpline corner({{0, 0}, {1, 0}, {2, 1}});
  // The mean of the slopes 0 and 1 on either side. With slope 0 at the start, the cubic reaches
  // -0.5 / 8 = -0.0625 in the middle of the first interval.
  EXPECT_EQ(corner.GetRecords()[1].slope, 0.5);
  EXPECT_NEAR(corner.Evaluate(0.5), -0.0625, 1e-15);  // only the first interval may swing out
  EXPECT_EQ(krMonotoneCubicSpline({{0, 1}, {1, 2}, {3, 4}}).Evaluate(2.5), 3.5);

  const std::vector<Value> samples = {{0, 0}, {1, 0.1}, {2, 5}, {3, 5}, {4, 5.1}, {4.5, 9}, {6, 2}, {7, 2.1}};
  const krMonotoneCubicSpline steps(samples);
  // Starts with the second interval, as the first one may leave the range of its samples. From x =
  // 2 to 3 both samples are 5, so there the curve has to be level.
  for (size_t i = 2; i < samples.size(); ++i) {
    const auto [low, high] = std::minmax(samples[i - 1].y, samples[i].y);
    for (double part = 0; part <= 1; part += 0.01) {
      const double value = steps.Evaluate(samples[i - 1].x + part * (samples[i].x - samples[i - 1].x));
      EXPECT_GE(value, low - 1e-12) << i;
      EXPECT_LE(value, high + 1e-12) << i;
    }
  }
}

}  // namespace
}  // namespace mathdef
