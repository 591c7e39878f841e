/*
 * Builds two channel walls 1.5 radians apart, hands them to the sampler as a plan with one
 * channel, and compares the summed volumes of the samples with the stock between the walls.
 */
#include "toolpathstrategies/multiblade/roughing/samplechannels.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;

// Samples between two walls on a cylinder stand for the ring's part between them.
TEST(SampleChannels, SamplesStandForTheWholeStock) {
  constexpr double kAngle = 1.5, kHeight = 1.2,
                   kRadius = test::Channel::kHubRadius + test::Channel::kBallRadius;
  const test::Channel channel;
  const auto area = std::make_shared<krRoughingArea>();
  area->second = std::make_shared<krDirRoughingArea>();
  // The key is the share of the way across: 0 and 1 give walls at the angles 0 and 1.5.
  for (const double wall : {0.0, 1.0}) {
    (*area->second)[wall] = channel.MakeSlice([&](double) { return wall * kAngle; }, {{0, 1, 2.5, 30, 100}});
    for (const auto& position : *(*area->second)[wall]->front()) {
      const auto& center = position->GetSphereCenter();
      position->SetHubDir(krToolPosition::Point(center.x, center.y, 0).Normalized());
    }
  }
  area->cutCount = 23;
  area->maxWidth = kAngle * kRadius;
  krLayerPlan plan;
  plan.channels.push_back({area, channel.creator});
  double volume = 0;
  for (const auto& sample : SampleChannels(plan, kHeight, test::Channel::kBallRadius)) {
    volume += sample.volume;
    const double radius = std::hypot(sample.point.x, sample.point.y);
    EXPECT_GT(radius, kRadius - 0.01);
    EXPECT_LT(radius, kRadius + kHeight);
  }
  // The product takes the ring for a flat slab. A true ring is larger by the part kHeight / (2 *
  // kRadius), which the tolerance must take in too.
  EXPECT_NEAR(volume / (kAngle * kRadius * kHeight * test::Channel::kLength), 1, 0.1);
}

}  // namespace
