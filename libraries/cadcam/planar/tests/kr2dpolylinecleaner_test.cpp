/*
 * Checks that cleaning a polyline drops vertices without straying from the original by more than
 * the tolerance. Small cases compare the exact vertices, a spike test shows which side is
 * protected, and a thousand random curves are measured against their cleaned versions. The same
 * curves also show that the cleaner gets by with fewer points than plain reduction.
 */
#include "cadcam/planar/kr2dpolylinecleaner.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "cadcam/contours/removepoints.h"
#include "cadcam/measure/krminsquareddistance.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Points = std::vector<Point>;

// Cleaning works in place, so the polyline is taken by value and the caller keeps the original for
// comparison.
PolyLine Clean(PolyLine polyline, double tolerance) {
  kr2dPolyLineCleaner::Clean(polyline, tolerance);
  return polyline;
}

TEST(PolyLineCleaner, KeepsWhatItMust) {
  const struct {
    const char* name;
    PolyLine polyline;
    double tolerance;
    PolyLine expected;
  } cases[] = {
      {"three points", {{0, 0}, {1, 0}, {2, 0}}, 0.1, {{0, 0}, {1, 0}, {2, 0}}},
      {"straight run", {{0, 0}, {1, 0.01}, {2, 0}, {3, 0.01}, {4, 0}}, 0.1, {{0, 0}, {4, 0}}},
      {"exact straight run", {{0, 0}, {1, 0}, {2, 0}, {2, 1}}, 1e-12, {{0, 0}, {2, 0}, {2, 1}}},
      {"closed speck", {{0, 0}, {0.01, 0}, {0, 0.01}, {0, 0}}, 0.1, {{0, 0}}},
  };
  for (const auto& [name, polyline, tolerance, expected] : cases) {
    EXPECT_EQ(Clean(polyline, tolerance).GetPoints(), expected.GetPoints()) << name;
  }
}

// The polyline turns left at the tip of a protected spike.
TEST(PolyLineCleaner, ProtectsSpikesOfOneSide) {
  // The foot of the spike is 0.08 wide, less than the tolerance of 0.1, so only the side decides:
  // a tip at y = -5 turns left and stays, one at y = 5 turns right and goes. At 1e-10 the foot is
  // too wide for either to be dropped.
  const auto hasTip = [](double tipY, double tolerance) {
    const Point tip(10.04, tipY);
    const PolyLine cleaned = Clean({{0, 0}, {10, 0}, tip, {10.08, 0}, {20, 0}}, tolerance);
    return std::count(cleaned.GetPoints().begin(), cleaned.GetPoints().end(), tip) == 1;
  };
  EXPECT_TRUE(hasTip(-5, 0.1));
  EXPECT_FALSE(hasTip(5, 0.1));
  EXPECT_TRUE(hasTip(5, 1e-10));
  // The tip where a closed polyline starts.
  const PolyLine closed = Clean({{10.04, -5}, {10.08, 0}, {15, 10}, {5, 10}, {10, 0}, {10.04, -5}}, 0.1);
  EXPECT_EQ(closed.GetStartPoint(), Point(10.04, -5));
}

TEST(PolyLineCleaner, StaysWithinTheTolerance) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> noise(-1, 1);
  size_t after = 0, reduced = 0;
  for (int round = 0; round < 1000; ++round) {
    const double tolerance = std::pow(10.0, -1 - round % 4);
    const bool isClosed = round % 2 == 0, isRough = round % 3 == 0;
    PolyLine polyline;
    const double a = noise(random), b = noise(random);
    for (int i = 0; i < 300; ++i) {
      // The 300 steps of 0.02 end at 5.98 radians, just short of a full turn, so open curves keep
      // a gap that Close() bridges in the others.
      const double angle = i * 0.02, radius = 10 + 3 * std::sin(3 * angle + a) + 2 * std::sin(7 * angle + b);
      // Rough rounds move points by up to twice the tolerance in each coordinate, so that not all
      // the noise can be smoothed away.
      const Point jitter = isRough ? Point(noise(random), noise(random)) * (2 * tolerance) : Point();
      polyline.AddPoint(Point(std::cos(angle), std::sin(angle)) * radius + jitter);
    }
    if (isClosed) polyline.Close();
    const PolyLine result = Clean(polyline, tolerance);
    ASSERT_EQ(result.IsClosed(), isClosed);
    if (!isClosed) {
      ASSERT_EQ(result.GetStartPoint(), polyline.GetStartPoint());
      ASSERT_EQ(result.GetEndPoint(), polyline.GetEndPoint());
    }
    for (const Point& p : polyline.GetPoints()) {
      ASSERT_LE(std::sqrt(krMinSquaredDistance::CalculateToGeometry(p, result)), tolerance + 2e-12) << round;
    }
    after += result.GetPoints().size();
    reduced += kr2dPolyLineUtils::CreateReduced(polyline, tolerance, true).GetPoints().size();
  }
  // Vertices that may move replace more points than those that stay.
  EXPECT_LT(after, reduced * 9 / 10);
}

}  // namespace
