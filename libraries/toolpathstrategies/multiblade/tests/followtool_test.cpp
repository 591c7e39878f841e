#include "toolpathstrategies/multiblade/followtool.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

constexpr double kTolerance = 0.01;

// A bar along y, which tools that point upwards have to keep clear of.
struct Bar : krStaticPosRetractor {
  static constexpr double kRadius = 2;
  void Retract(double, cc::krStaticPos& tool) override { LiftOff(tool); }
  void LiftOff(cc::krStaticPos& tool) override {
    const double x = tool.point.x;
    if (GetDepth(tool.point) > 0) tool.point.z = std::sqrt(kRadius * kRadius - x * x);
  }
  Accuracy GetAccuracy() const override { return {100, kTolerance}; }
  static double GetDepth(const Point& point) { return kRadius - std::hypot(point.x, point.z); }
};

// Halfway along the cut the tool leaps from one side of the bar to the other.
TEST(FollowTool, LeapsOverWhatIsInTheWay) {
  krCut cut;
  for (const double y : {0., 10.}) {
    auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({10, y, 0});
    position->SetR(10);
    position->SetHubDir({0, 0, 1});
    position->SetToolDir({0, 0, 1});
    cut.push_back(position);
  }
  cut.SetHeights();
  Bar bar;
  const auto stops = FollowTool(cut, &bar, [](const krToolPosition& position) {
    const double y = position.GetSphereCenter().y;
    return cc::krStaticPos({y < 5 ? -1.5 : 1.5, y, std::sqrt(4 - 2.25)}, {0, 0, 1}, {1, 0, 0});
  });
  for (size_t i = 1; i < stops.size(); ++i) {
    const Point middle = (stops[i - 1].tool.point + stops[i].tool.point) / 2;
    EXPECT_LT(Bar::GetDepth(middle), 2 * kTolerance) << i;
  }
  EXPECT_LT(stops.size(), 40);
}

}  // namespace
