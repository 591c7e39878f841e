#include "toolpathstrategies/multiblade/adaptive/liftadaptivepaths.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krmills.h"
#include "mathdef/krangles.h"
#include "meshtools/silhouettes/tests/testwheel.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krToolPosition::Point;

constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr double kLean = 10 * mathdef::kDegToRad, kWay = 20;
constexpr double kLength = 60, kHolderRadius = 10;  // of the whole tool

// How far up the axis a tool ends that leans back on its way.
double Lift(const krAdaptiveLift& lift) {
  const Channel channel;
  const auto slice = channel.MakeSlice([](double) { return 0; }, {{30, 30 + kWay / 2, 30 + kWay}});
  for (const auto& position : *slice->front()) position->SetToolDir({std::cos(kLean), 0, -std::sin(kLean)});
  krBlade blade;
  blade.push_back(slice);
  krStaticPosCreator tipSource;
  tipSource.toolCenterToTipDist = Channel::kBallRadius;
  LiftAdaptivePaths(*channel.creator, tipSource, lift, blade);
  return (slice->front()->back()->GetSphereCenter().x - Channel::kHubRadius - Channel::kBallRadius) /
         std::cos(kLean);
}

TEST(LiftAdaptivePaths, ToolsDiveNoDeeperThanTheyMay) {
  EXPECT_NEAR(Lift({.minLeadAngle = -1.1 * kLean}), 0, 1e-9);
  EXPECT_NEAR(Lift({.minLeadAngle = 0}), kWay * std::sin(kLean), 0.01);
}

TEST(LiftAdaptivePaths, HoldersAreNotLiftedIntoWalls) {
  // The holder's upper rim comes to the wall after 1 mm.
  const double x = Channel::kHubRadius + (kLength + 1) * std::cos(kLean) + kHolderRadius * std::sin(kLean);
  const auto wall = meshtools::test::MakeGrid(
      2, 2, false, [&](uint32_t i, uint32_t j) { return Point(x, 200.0 * i - 100, 200.0 * j - 100); });
  const auto mill = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
      .units = kMetric,
      .diameter = 2 * Channel::kBallRadius,
      .fluteLength = 5,
      .shoulderLength = kLength - 40,
      .holder = cadcam::CreateCylindricalHolder(2 * kHolderRadius, 20, kMetric),
      .arbor = cadcam::CreateCylindricalArbor(2 * kHolderRadius, 20, kMetric)});
  const auto holder = std::make_shared<cc::krCollOpMeshSet>(
      mill, cc::krCollOpPartsParams{.checkArbor = true, .checkHolder = true, .checkTip = false});
  holder->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{wall}),
                  {}, 0.01);
  EXPECT_NEAR(Lift({.minLeadAngle = 0, .holder = holder}), 1, 0.05);
}

}  // namespace
