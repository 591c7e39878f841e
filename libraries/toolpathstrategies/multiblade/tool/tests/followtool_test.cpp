#include "toolpathstrategies/multiblade/tool/followtool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

struct Retractor : krStaticPosRetractor {
  void Retract(double, cc::krStaticPos&) override {}
  void LiftOff(cc::krStaticPos&) override {}
  Accuracy GetAccuracy() const override { return {4, 0.005}; }
};

// Between two positions the tip may go up and down again, also beside their middle.
TEST(FollowTool, TipsGoRoundCorners) {
  for (const double corner : {0.25, 0.5, 0.7}) {
    const auto getHeight = [corner](double x) { return std::max(0.0, 0.5 - 2.5 * std::abs(x - corner)); };
    krCut cut;
    for (const double x : {0.0, 1.0}) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({x, 0, 3});
    }
    const auto placeTool = [&](const krToolPosition& position) {
      const double x = position.GetSphereCenter().x;
      return cc::krStaticPos(Point(x, 0, getHeight(x)), {0, 0, 1}, {1, 0, 0});
    };
    Retractor retractor;
    const auto stops = FollowTool(cut, &retractor, placeTool);
    double highest = 0;
    for (const krToolStop& stop : stops) highest = std::max(highest, stop.tool.point.z);
    EXPECT_NEAR(highest, 0.5, 0.02) << corner;
    EXPECT_LT(stops.size(), 30);
  }
}

// Positions as near as these tell the way between them, but for that over a ridge.
TEST(FollowTool, AsksLittleMoreBetweenNearPositions) {
  constexpr int kCount = 200;
  constexpr double kStep = 0.3, kRidge = 30.1;
  krCut cut;
  for (int i = 0; i < kCount; ++i) {
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({i * kStep, 0, 3});
  }
  const auto getHeight = [](double x) {
    return x * x / 400 + std::max(0.0, 0.2 - 0.5 * std::abs(x - kRidge));
  };
  std::atomic<int> asked = 0;
  Retractor retractor;
  const auto stops = FollowTool(cut, &retractor, [&](const krToolPosition& position) {
    ++asked;
    const double x = position.GetSphereCenter().x;
    return cc::krStaticPos(Point(x, 0, getHeight(x)), {0, 0, 1}, {1, 0, 0});
  });
  EXPECT_LT(asked, 1.2 * kCount);
  const auto next =
      std::ranges::find_if(stops, [](const krToolStop& stop) { return stop.tool.point.x > kRidge; });
  ASSERT_TRUE(next != stops.begin() && next != stops.end());
  const Point &from = std::prev(next)->tool.point, &to = next->tool.point;
  const double share = (kRidge - from.x) / (to.x - from.x);
  EXPECT_NEAR(std::lerp(from.z, to.z, share), getHeight(kRidge), 0.01);
}

// A bar along y, which upright tools have to keep clear of.
struct Bar : Retractor {
  static constexpr double kRadius = 2;
  void LiftOff(cc::krStaticPos& tool) override {
    const double x = tool.point.x;
    if (GetDepth(tool.point) > 0) tool.point.z = std::sqrt(kRadius * kRadius - x * x);
  }
  static double GetDepth(const Point& point) { return kRadius - std::hypot(point.x, point.z); }
};

// Halfway along the cut the tool leaps from one side of the bar to the other.
TEST(FollowTool, LeapsOverWhatIsInTheWay) {
  krCut cut;
  for (const double y : {0., 10.}) {
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({10, y, 0});
  }
  const auto placeTool = [](const krToolPosition& position) {
    const double y = position.GetSphereCenter().y;
    return cc::krStaticPos({y < 5 ? -1.5 : 1.5, y, std::sqrt(4 - 2.25)}, {0, 0, 1}, {1, 0, 0});
  };
  Bar bar;
  Retractor knowsNoBar;
  const auto keepOff = [&](const krToolPosition&, cc::krStaticPos& tool) { bar.LiftOff(tool); };
  for (const auto& stops :
       {FollowTool(cut, &bar, placeTool), FollowTool(cut, &knowsNoBar, placeTool, keepOff)}) {
    for (size_t i = 1; i < stops.size(); ++i) {
      const Point middle = (stops[i - 1].tool.point + stops[i].tool.point) / 2;
      EXPECT_LT(Bar::GetDepth(middle), 0.01) << i;
    }
    EXPECT_LT(stops.size(), 60);
  }
}

// Each thing that it's lifted over leads it to the next one.
TEST(FollowTool, LeapsOverAllThatStandsInARow) {
  krCut cut;
  for (const double y : {0., 10.}) {
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({10, y, 0});
  }
  const auto placeTool = [](const krToolPosition& position) {
    return cc::krStaticPos({position.GetSphereCenter().y < 5 ? -4. : 4., 0, 0}, {0, 0, 1}, {1, 0, 0});
  };
  const std::pair<double, double> posts[] = {{0, 4}, {2, 3}, {3.5, 1.2}};  // place and height
  const auto keepOff = [&](const krToolPosition&, cc::krStaticPos& tool) {
    for (const auto& [place, height] : posts) {
      if (std::abs(tool.point.x - place) < 0.1) tool.point.z = std::max(tool.point.z, height);
    }
  };
  Retractor knowsNoPosts;
  const auto stops = FollowTool(cut, &knowsNoPosts, placeTool, keepOff);
  for (const auto& [place, height] : posts) {
    size_t next = 1;
    while (next + 1 < stops.size() && stops[next].tool.point.x < place) ++next;
    const Point &from = stops[next - 1].tool.point, &to = stops[next].tool.point;
    const double share = (place - from.x) / (to.x - from.x);
    EXPECT_GT(from.z * (1 - share) + to.z * share, height - 0.01) << place;
  }
}

}  // namespace
