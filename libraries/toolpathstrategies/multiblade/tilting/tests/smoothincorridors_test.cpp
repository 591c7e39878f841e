#include "toolpathstrategies/multiblade/tilting/smoothincorridors.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;
using mathdef::kPi;

// Free at these polar angles, all round the axis.
collMap::krSweepPolySet MakeBand(double low, double high) {
  collMap::krSweepPolySet band;
  band.AddCrossSection(-kPi, {low, high});
  band.AddCrossSection(kPi, {});
  return band;
}

// The path bends at each of its positions, and turns once about the axis. The map of its end was made anew, a
// little smaller, and it stands there twice.
TEST(SmoothInCorridors, ClosedPathsEndAsTheyBegin) {
  for (const double start : {0.0, 1e5}) {
    const auto wide = MakeBand(0.9, 1.3), narrow = MakeBand(1.14, 1.3), narrower = MakeBand(1.15, 1.3);
    std::vector<krTiltStop> stops;
    std::vector<krAnglePair> path;
    for (int i = 0; i <= 40; ++i) {
      stops.push_back({start + i, i == 0 ? &narrow : i == 40 ? &narrower : &wide});
      path.emplace_back(2 * kPi * i / 40 + (i % 2) * 0.02, i % 40 == 0 ? 1.2 : 1.1 + (i % 2) * 0.04);
    }
    stops.push_back(stops.back());
    path.push_back(path.back());
    const auto getBends = [&] {
      double bends = 0;
      for (size_t i = 1; i + 1 < path.size(); ++i)
        bends += (path[i - 1] + path[i + 1] - path[i] * 2.0).Length();
      return bends;
    };
    const double before = getBends();
    SmoothInCorridors(stops, 5, true, path);
    EXPECT_NEAR(path.back().x - path.front().x, 2 * kPi, 1e-12);
    EXPECT_EQ(path.back().y, path.front().y);
    EXPECT_GE(path.front().y, 1.15 - 1e-12);
    EXPECT_LT(getBends(), before / 4);
    SmoothInCorridors(stops, 0, false, path);
    for (size_t i = 0; i < path.size(); ++i) EXPECT_TRUE(IsInside(*stops[i].map, {0, path[i].y}, true)) << i;
  }
}

// Paths of anchors turn evenly, and at the edges of maps: many stops are equally far off, and what is free
// beside the path depends on which side of the edge it lies.
TEST(SmoothInCorridors, RoundingDoesNotDecide) {
  collMap::krSweepPolySet stepped;
  stepped.AddCrossSection(-1, {0.5, 0.9});
  stepped.AddCrossSection(0.25, {0.7, 1.6});
  stepped.AddCrossSection(2, {});
  const auto smooth = [&](double unit, double noise) {
    std::vector<krTiltStop> stops;
    std::vector<krAnglePair> path;
    for (int i = 0; i <= 60; ++i) {
      stops.push_back({i * unit, i % 10 == 0 ? &stepped : nullptr});
      path.emplace_back(std::clamp((i - 20) / 40.0, 0.25, 0.75) + (i % 3 - 1) * noise,
                        0.9 - 0.2 * std::abs(i % 40 - 20) / 20.0 + (i % 5 - 2) * noise);
    }
    SmoothInCorridors(stops, 5 * unit, false, path);
    return path;
  };
  const std::vector<krAnglePair> expected = smooth(1, 0);
  for (const double unit : {1.0, 1 / 25.4}) {
    for (const double noise : {-1e-14, 1e-14}) {
      const std::vector<krAnglePair> path = smooth(unit, noise);
      for (size_t i = 0; i < path.size(); ++i) EXPECT_LT((path[i] - expected[i]).Length(), 1e-6) << i;
    }
  }
}

}  // namespace
