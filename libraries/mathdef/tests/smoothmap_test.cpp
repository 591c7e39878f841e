/*
 * Checks how SmoothMap bridges the kinks of piecewise quadratic maps by parabolas. One test
 * compares a single bridge with values worked out by hand, one passes maps without kinks, and one
 * runs random maps and measures with GetLargestKink what is left. The random numbers have a fixed
 * seed, so each run sees the same maps.
 */
#include "mathdef/smoothmap.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

using namespace RotConfSpace;
using Map = krPiecewiseQuadraticMap;

// Compares the slopes just before and behind each sample, as angles in radians. On a parabola of
// curvature 20 they differ by about 2 * 20 * 1e-7 = 4e-6 at most, far below the 0.01 that counts
// as a kink.
double GetLargestKink(const Map& map, double from, double to) {
  constexpr double kStep = 1e-7;
  double largest = 0;
  for (const auto& sample : map.GetSamples()) {
    if (sample.x <= from || sample.x >= to) continue;
    const double before = (map.Evaluate(sample.x) - map.Evaluate(sample.x - kStep)) / kStep;
    const double behind = (map.Evaluate(sample.x + kStep) - map.Evaluate(sample.x)) / kStep;
    largest = std::max(largest, std::abs(std::atan(behind) - std::atan(before)));
  }
  return largest;
}

TEST(SmoothMap, BridgesAKinkByAParabola) {
  for (const double sign : {1.0, -1.0}) {
    const Map kinked({{-1, sign, 0}, {0, 0, 0}, {1, sign, 0}});
    // Upwards for the lower wall, downwards for the upper one: each takes what it can.
    Map map = kinked;
    SmoothMap(map, {.curvature = 1, .isLower = sign > 0});
    // The bridge x * x + 0.25 touches the walls of slope 1 at -0.5 and 0.5, and these two samples
    // replace the one at 0.
    EXPECT_EQ(map.GetSamples().size(), 4u);
    EXPECT_NEAR(map.Evaluate(0), sign * 0.25, 1e-12);
    EXPECT_NEAR(map.Evaluate(0.5), sign * 0.5, 1e-12);
    EXPECT_NEAR(map.Evaluate(0.8), sign * 0.8, 1e-12);
    // The other way the same bridge would leave the wall where it's to be kept; there the kink is rounded.
    map = kinked;
    SmoothMap(map, {.curvature = 1, .isLower = sign < 0});
    EXPECT_NEAR(map.Evaluate(0), sign * 0.25, 1e-12);
    map = kinked;
    SmoothMap(map, {.curvature = 1, .isLower = sign < 0, .keptStretches = {-0.1, 0.1}});
    EXPECT_NEAR(map.Evaluate(0), 0, 1e-9);
  }
}

TEST(SmoothMap, LeavesSmoothMapsAlone) {
  // The parabola is x * x in three pieces, whose slopes agree where they meet: 2 at 1, and 4 at 2.
  const Map parabola({{0, 0, 1}, {1, 1, 1}, {2, 4, 1}, {3, 9, 0}}), line({{0, 0, 0}, {1, 5, 0}});
  for (const Map& map : {parabola, line, Map()}) {
    Map smoothed = map;
    SmoothMap(smoothed, {});
    EXPECT_EQ(smoothed.GetSamples(), map.GetSamples());
  }
}

TEST(SmoothMap, TakesTheKinksOutOfRandomMaps) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> unit(0, 1);
  int kinked = 0;
  for (int i = 0; i < 2000; ++i) {
    Map map;
    // Neighbours are at least 0.2 / 20 = 0.01 apart, so samples ascend. The first lies at 0.04 or
    // before and the last at 1 or behind, which keeps the places evaluated below inside the map.
    for (int k = 0; k <= 20; ++k) map.Insert((k + 0.8 * unit(random)) / 20, 0.2 * unit(random));
    const Map original = map;
    SmoothMap(map, {.curvature = 20, .isLower = i % 2 == 0});
    const auto& samples = map.GetSamples();
    for (size_t k = 1; k < samples.size(); ++k) ASSERT_LE(samples[k - 1].x, samples[k].x);
    ASSERT_EQ(samples.front().x, original.GetSamples().front().x);
    ASSERT_EQ(samples.back().x, original.GetSamples().back().x);
    for (double x = 0.05; x < 1; x += 0.05) ASSERT_LT(std::abs(map.Evaluate(x)), 2);
    if (GetLargestKink(map, 0.1, 0.9) > 0.01) ++kinked;
  }
  EXPECT_LT(kinked, 20);
}

}  // namespace
