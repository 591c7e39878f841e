#include "toolpathstrategies/multiblade/followtool.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/tests/channel.h"

namespace {

using namespace RotConfSpace;

constexpr double kTolerance = 0.005;

struct Retractor : krStaticPosRetractor {
  void Retract(double, cc::krStaticPos&) override {}
  void LiftOff(cc::krStaticPos&) override {}
  Accuracy GetAccuracy() const override { return {10, kTolerance}; }
};

// Halfway down a step the tool is where the straight way would have it.
TEST(FollowTool, SeesStepsBetweenPositions) {
  const test::Channel channel;
  const auto getDepth = [](double t) { return std::clamp((t - 10.3) / 0.4, 0.0, 1.0); };
  const auto cut = channel.MakeCut([](double) { return 0; }, {10, 11});
  const auto stops =
      FollowTool(*cut, std::make_unique<Retractor>().get(), [&](const krToolPosition& position) {
        cc::krStaticPos tool = CreateToolTipFrame({}, position);
        tool.point -= tool.axis * getDepth(position.GetT());
        return tool;
      });
  ASSERT_GE(stops.size(), 4);
  for (size_t i = 1; i < stops.size(); ++i) {
    const cc::krStaticPos &a = stops[i - 1].tool, &b = stops[i].tool;
    const double depth = test::Channel::kHubRadius + test::Channel::kBallRadius - (a.point.x + b.point.x) / 2;
    EXPECT_NEAR(depth, getDepth((a.point.z + b.point.z) / 2), 4 * kTolerance);
  }
}

}  // namespace
