/*
 * LiftAdaptivePaths moves the positions of a blade's cuts and links in place, so that tools don't
 * dive too steeply and links run above the floor. The tests make slices on a cylindrical hub at
 * angle 0, where x points away from the axis and z follows the way, and then set the tool's
 * directions by hand. After the call they compare the ball's centres with those of a ball that
 * touches the hub, at x = kHubRadius + kBallRadius. Limits come from the lead angle, a link's
 * height, and a holder that would hit a wall.
 */
#include "toolpathstrategies/multiblade/adaptive/liftadaptivepaths.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krmills.h"
#include "mathdef/krangles.h"
#include "mathdef/tests/units.h"
#include "meshtools/silhouettes/tests/testwheel.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krToolPosition::Point;

using measures::kMetric;
// The lean and the way together give the lift that is expected without a wall: 20 * sin(10
// degrees) = 3.47.
constexpr double kLean = 10 * mathdef::kDegToRad, kWay = 20;
constexpr double kLength = 60, kHolderRadius = 10;  // of the whole tool

// How far up the axis a tool ends that leans back on its way.
double Lift(const krAdaptiveLift& lift, double way = kWay) {
  // The slice has three positions, at the start, the middle and the end of the way. Their
  // directions have a negative z while the way leads to larger z, so the tool leans back. The
  // result is how far x has grown at the last one, divided by the cosine of the lean: a lift along
  // the axis by 1 moves the centre by only 0.985 in x.
  const Channel channel;
  const auto slice = channel.MakeSlice([](double) { return 0; }, {{10, 10 + way / 2, 10 + way}});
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
  // Leaning back by 10 degrees is within the 11 that are allowed, so nothing is lifted.
  EXPECT_NEAR(Lift({.minLeadAngle = -1.1 * kLean}), 0, 1e-9);
  // With a lead angle of 0 the tool may move only square to its axis. Over 20 along z that takes a
  // lift of 20 * sin(10 degrees).
  EXPECT_NEAR(Lift({.minLeadAngle = 0}), kWay * std::sin(kLean), 0.01);
}

// All axes cross the line on which the ball's centre was before it was lifted, also between two places: else
// the tool's side would cut into a wall along which it goes up and down.
TEST(LiftAdaptivePaths, ToolsThatTurnWhileTheyAreLiftedStayBesideTheirWall) {
  constexpr double kHeight = 3, kTolerance = 0.005, kTurn = 0.05;  // for each mm
  const Channel channel;
  const auto link = channel.MakeSlice([](double) { return 0; }, {{10, 14, 20, 26, 30}});
  link->SetNonCutting(true);
  for (const auto& position : *link->front()) {
    // From -0.5 at t = 10 to 0.5 at t = 30, upright in the middle.
    const double angle = kTurn * (position->GetT() - 20);
    position->SetToolDir({std::cos(angle), std::sin(angle), 0});
  }
  krBlade blade;
  blade.push_back(link);
  krStaticPosCreator tipSource;
  tipSource.toolCenterToTipDist = Channel::kBallRadius;
  LiftAdaptivePaths(*channel.creator, tipSource, {.height = kHeight, .length = 4, .tolerance = kTolerance},
                    blade);
  // Looks halfway between neighbouring positions, taking centres and directions as if they changed
  // evenly there. The cross product with the unit axis is the distance of that axis from the line
  // of unlifted centres.
  double highest = 0;
  const krToolPosition* previous = nullptr;
  for (const auto& position : *link->front()) {
    const Point unlifted(Channel::kHubRadius + Channel::kBallRadius, 0, position->GetSphereCenter().z);
    highest = std::max(highest, Distance(position->GetSphereCenter(), unlifted));
    if (previous) {
      const Point center = (previous->GetSphereCenter() + position->GetSphereCenter()) / 2;
      const Point axis = (previous->GetToolDir() + position->GetToolDir()).Normalized();
      const Point from(unlifted.x, 0, center.z);
      // Positions at the same height pass, as their middle lies on the mean axis. Where the link
      // rises they don't: from height 0 to 3 between t = 10 and 14, with directions 0.2 apart, the
      // middle is off by 1.5 * sin(0.1) = 0.15. So the rise needs more positions in between.
      EXPECT_LE((center - from).Cross(axis).Length(), 1.01 * kTolerance) << "at " << center.z;
    }
    previous = position.get();
  }
  // The link has to reach its full height, else staying low would be a cheap way to pass.
  EXPECT_NEAR(highest, kHeight, 0.01);
}

// Also where they go up and down on no way at all: else each link would be torn off the cuts beside it.
TEST(LiftAdaptivePaths, LinksBeginAndEndWhereTheCutsAre) {
  constexpr double kHeight = 1;
  for (const double length : {0.0, 4.0}) {
    const Channel channel;
    // The places 14 and 26 are exactly 4 away from the ends, so with a length of 4 they are at
    // full height already, just as with a length of 0.
    const auto link = channel.MakeSlice([](double) { return 0; }, {{10, 14, 20, 26, 30}});
    link->SetNonCutting(true);
    for (const auto& position : *link->front()) position->SetToolDir({1, 0, 0});
    krBlade blade;
    blade.push_back(link);
    krStaticPosCreator tipSource;
    tipSource.toolCenterToTipDist = Channel::kBallRadius;
    LiftAdaptivePaths(*channel.creator, tipSource, {.height = kHeight, .length = length}, blade);
    for (const auto& position : *link->front()) {
      // Pointers are compared, not places: the link's first and last positions stay down and the
      // others are up.
      const bool isEnd = position == link->front()->front() || position == link->front()->back();
      EXPECT_NEAR(position->GetSphereCenter().x - Channel::kHubRadius - Channel::kBallRadius,
                  isEnd ? 0 : kHeight, 1e-9)
          << "at " << position->GetT() << " with a length of " << length;
    }
  }
}

// The tool turns on the spot where the cut ends, and stands higher there than just before.
TEST(LiftAdaptivePaths, LinksStayAsLowAsTheCutBefore) {
  const Channel channel;
  // The last two positions are 0.0001 apart, and only the last one leans, by 10 degrees. The link
  // starts at the same place, but upright.
  const auto cut = channel.MakeSlice([](double) { return 0; }, {{10, 20, 30, 30.0001}});
  const auto link = channel.MakeSlice([](double) { return 0; }, {{30.0001, 32, 34, 36, 38, 40}});
  link->SetNonCutting(true);
  for (const auto& slice : {cut, link}) {
    for (const auto& position : *slice->front()) position->SetToolDir({1, 0, 0});
  }
  cut->front()->back()->SetToolDir({std::cos(kLean), 0, std::sin(kLean)});
  krBlade blade;
  blade.push_back(cut);
  blade.push_back(link);
  krStaticPosCreator tipSource;
  tipSource.toolCenterToTipDist = Channel::kBallRadius;
  LiftAdaptivePaths(*channel.creator, tipSource, {.minLeadAngle = kLean}, blade);
  // Measured along x, not along the tool's axis, so that positions with different directions can
  // be compared.
  const auto getLift = [](const krToolPosition& position) {
    return position.GetSphereCenter().x - Channel::kHubRadius - Channel::kBallRadius;
  };
  const double last = getLift(*cut->front()->back());
  // Makes sure the cut was lifted at all before its height serves as the limit for the link.
  EXPECT_GT(last, 0.1);
  for (const auto& position : *link->front()) EXPECT_LT(getLift(*position), 1.5 * last);
}

// A flat tip was followed on its way already, and only its lifted places are new.
TEST(LiftAdaptivePaths, ToolsAreFollowedAgainWhereTheyWereLifted) {
  constexpr double kDive = 20;
  // Calls every way free and remembers the lowest z from which one was asked for. That is mutable,
  // as the question is const.
  struct Retractor : krStaticPosRetractor {
    void Retract(double, cc::krStaticPos&) override {}
    void LiftOff(cc::krStaticPos&) override {}
    bool IsWayFree(const cc::krDynamicPos& way, bool) const override {
      lowest = std::min(lowest, way.GetStart().point.z);
      return true;
    }
    Accuracy GetAccuracy() const override { return {4, 0.005}; }
    mutable double lowest = 1e9;
  };
  const Channel channel;
  const auto slice = channel.MakeSlice([](double) { return 0; }, {{10, 12, 14, 16, 18, kDive, 22, 24, 26}});
  for (const auto& position : *slice->front()) {
    // Up to t = 20 the tool is upright and stays where it is. Behind that it leans back, and with
    // a least lead angle of 0 it must be lifted.
    const double lean = position->GetT() > kDive ? kLean : 0;
    position->SetToolDir({std::cos(lean), 0, -std::sin(lean)});
  }
  krBlade blade;
  blade.push_back(slice);
  krStaticPosCreator tipSource;
  tipSource.toolCenterToTipDist = Channel::kBallRadius;
  tipSource.retractor = misc::MakeAutoPointer<Retractor>();
  LiftAdaptivePaths(*channel.creator, tipSource, {.minLeadAngle = 0}, blade);
  // A fresh one, separate from that in tipSource, so that it sees only the ways asked for after
  // lifting.
  Retractor retractor;
  FollowTool(*slice->front(), &retractor,
             [&](const krToolPosition& position) { return CreateToolTipFrame(tipSource, position); });
  // Ways before the dive must not be asked for again, but those that begin soon after it must be.
  EXPECT_GE(retractor.lowest, kDive);
  EXPECT_LT(retractor.lowest, 24);
}

// The holder's upper rim comes to the wall after 1 mm.
std::shared_ptr<cc::krCollOpMeshSet> MakeHolderBelowWall(double from, double to, double halfWidth) {
  // The tool's upper end is kLength up the leaning axis, and its rim stands out square to that by
  // the holder's radius, which adds 10 * sin(10 degrees) = 1.74 in x. One more along the axis
  // leaves the gap.
  const double x = Channel::kHubRadius + (kLength + 1) * std::cos(kLean) + kHolderRadius * std::sin(kLean);
  const auto wall = meshtools::test::MakeGrid(2, 2, false, [&](uint32_t i, uint32_t j) {
    return Point(x, halfWidth * (2.0 * i - 1), from + (to - from) * j);
  });
  // Shoulder, holder and arbor are 20 each, which adds up to the kLength of 60 on which the wall's
  // place rests.
  const auto mill = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
      .units = kMetric,
      .diameter = 2 * Channel::kBallRadius,
      .fluteLength = 5,
      .shoulderLength = kLength - 40,
      .holder = cadcam::CreateCylindricalHolder(2 * kHolderRadius, 20, kMetric),
      .arbor = cadcam::CreateCylindricalArbor(2 * kHolderRadius, 20, kMetric)});
  // The tip is left out, so that only the upper parts can stop the lift.
  const auto holder = std::make_shared<cc::krCollOpMeshSet>(
      mill, cc::krCollOpPartsParams{.checkArbor = true, .checkHolder = true, .checkTip = false});
  holder->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{wall}),
                  {}, 0.01);
  return holder;
}

TEST(LiftAdaptivePaths, HoldersAreNotLiftedIntoWalls) {
  // Without the wall the lift would be 3.47.
  EXPECT_NEAR(Lift({.minLeadAngle = 0, .holder = MakeHolderBelowWall(-100, 100, 100)}), 1, 0.05);
  // One that is passed between two positions.
  constexpr double kLongWay = 80;
  // The z of the rim when the tool is at t = 70, three quarters along: 70 - 10.42 + 9.85 = 69.43.
  // Positions are at 10, 50 and 90, so a wall 10 long around it is met between the last two.
  const double rim = 10 + 0.75 * kLongWay - kLength * std::sin(kLean) + kHolderRadius * std::cos(kLean);
  const double lift = Lift({.minLeadAngle = 0, .holder = MakeHolderBelowWall(rim - 5, rim + 5, 5)}, kLongWay);
  EXPECT_GT(lift, 0.1);
  // A free tool would be lifted by 80 * sin(10 degrees) = 13.9, so the wall must have been
  // noticed.
  EXPECT_LT(lift, 1.05);
}

}  // namespace
