/*
 * Checks maps that are given by samples of x, y and a quadratic coefficient, which applies from
 * its sample to the next. The linear part follows from the condition that the curve meets the next
 * sample. Ramps are built from such samples, and their slope must be continuous where the pieces
 * meet.
 */
#include "mathdef/krpiecewisequadraticmap.h"

#include <gtest/gtest.h>

namespace {

using RotConfSpace::BuildRampMap;
using RotConfSpace::krPiecewiseQuadraticMap;
using RotConfSpace::krQuadraticFit;

TEST(krPiecewiseQuadraticMap, RunsThroughItsSamplesAndOnBeyondThem) {
  krPiecewiseQuadraticMap map;
  EXPECT_EQ(map.Evaluate(3), 0);
  map.Insert(1, 1);
  EXPECT_EQ(map.Evaluate(3), 1);
  map.Insert(0, 0, 1);
  // From (0, 0) to (1, 1) with coefficient 1 the linear part is 1 - 1 = 0, which leaves x * x.
  // Outside the samples the nearest piece simply goes on, hence 4 at x = 2.
  EXPECT_EQ(map.Evaluate(0.5), 0.25);
  EXPECT_EQ(map.Evaluate(-0.5), 0.25);
  EXPECT_EQ(map.Evaluate(2), 4);
  // Both samples at 1 are kept. The later one rules from there on, and the curve stays level at 5.
  map.Insert(1, 5);  // a step: nothing is divided by 0
  EXPECT_EQ(map.Evaluate(1), 5);
  EXPECT_EQ(map.Evaluate(2), 5);
}

TEST(krPiecewiseQuadraticMap, ScaledItTakesTheSameWay) {
  krPiecewiseQuadraticMap map({{0, 1, 0.5}, {2, 3, -1}, {5, 0, 0}}), scaled = map;
  // The quadratic coefficients have to change by -2 / (3 * 3), not just by -2.
  scaled.Scale(3, -2);
  for (double x = -1; x < 7; x += 0.25) EXPECT_NEAR(scaled.Evaluate(3 * x), -2 * map.Evaluate(x), 1e-12);
}

TEST(krPiecewiseQuadraticMap, RampsHaveNoKink) {
  using Samples = std::vector<krPiecewiseQuadraticMap::krSample>;
  const auto forward = BuildRampMap({.straightLength = 1, .bendLength = 2, .levelLength = 1, .slope = 1});
  // The straight part climbs to 1. In the bend the slope falls from 1 to 0, so it climbs 0.5 * 2 =
  // 1 more, with the coefficient -1 / (2 * 2) = -0.25.
  EXPECT_EQ(forward.GetSamples(), (Samples{{0, 0, 0}, {1, 1, -0.25}, {3, 2, 0}, {4, 2, 0}}));
  // Parts of length 0 add no samples, so just the starting point is left.
  EXPECT_EQ(BuildRampMap({.x = 2, .y = 3}).GetSamples(), (Samples{{2, 3, 0}}));
  EXPECT_EQ(BuildRampMap({.x = 2, .y = 3, .isReversed = true}).GetSamples(), (Samples{{2, 3, 0}}));
  // Turned by half a turn, one is the other.
  const auto reversed =
      BuildRampMap({.straightLength = 1, .bendLength = 2, .levelLength = 1, .slope = 1, .isReversed = true});
  for (double x = 0; x < 5; x += 0.25) EXPECT_NEAR(reversed.Evaluate(-x), -forward.Evaluate(x), 1e-12);
  for (const double kink : {1.0, 3.0}) {
    // A jump in slope from 1 to 0 would show up as 1e-6, while the curvature adds only about
    // 2.5e-13.
    const double before = forward.Evaluate(kink) - forward.Evaluate(kink - 1e-6);
    EXPECT_NEAR(before, forward.Evaluate(kink + 1e-6) - forward.Evaluate(kink), 1e-11);
  }
}

TEST(krQuadraticFit, RunsThroughThreePoints) {
  // 1, 3 and 7 are the values of x * x + x + 1 at 0, 1 and 2.
  const auto fit = krQuadraticFit::ThroughThreePoints(0, 1, 1, 3, 2, 7);
  EXPECT_EQ(std::tuple(fit.a, fit.b, fit.c), std::tuple(1, 1, 1));
}

}  // namespace
