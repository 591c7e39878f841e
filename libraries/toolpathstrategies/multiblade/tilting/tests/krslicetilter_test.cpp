/*
 * Tilts single slices and links on a model wheel or channel and measures the result against the
 * geometry: depth in the material, angle to the axis, lead, and collisions on the moves between
 * positions. A slice may lose positions where no direction is free and then counts as incomplete,
 * which the tests treat apart from a wrong direction. Tilting works on the given slice, so copies
 * for comparison are taken first.
 */
#include "toolpathstrategies/multiblade/tilting/krslicetilter.h"

#include <gtest/gtest.h>

#include <set>

#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"
#include "toolpathstrategies/multiblade/tilting/tiltpath.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

TEST(SliceTilter, ShankAndHolderPassBetweenTheBlades) {
  struct Case {
    double twist, holderStart, offset;
    bool losesPositions;
  };
  for (const Case& c : {Case{1, 50, 3, false}, {-1, 50, 12, false}, {1.6, 15, 3, true}}) {
    const WheelSetup setup({.twist = c.twist}, c.holderStart);
    krImpellerLayer layer = setup.MakeLayer(c.offset);
    krSlice& slice = *layer.GetBlades().front()->front();
    const krCut before = *slice.front();
    const double lead = setup.params.maxLeadAngle;
    const krNewTilterInterface tilter(setup.params);
    const auto whole = slice.Clone();
    tilter.TiltLink(*whole);
    EXPECT_EQ(whole->IsIncomplete(), c.losesPositions);
    tilter(slice);

    std::set<const krToolPosition*> kept;
    for (const auto& cut : slice) {
      // Starts anew for each cut, so no half-way point is tested across a gap where positions were
      // taken out.
      const krToolPosition* last = nullptr;
      for (const auto& position : *cut) {
        kept.insert(position.get());
        const Point& direction = position->GetToolDir();
        // kept grows by one with each position and so serves as a counter: one in seven is tested
        // for depth.
        if (kept.size() % 7 == 0) {
          ASSERT_LT(setup.GetDepth(position->GetSphereCenter(), direction), 2 * kTolerance);
          // Half-way from the one before.
          if (last) {
            ASSERT_LT(setup.GetDepth((position->GetSphereCenter() + last->GetSphereCenter()) * 0.5,
                                     (direction + last->GetToolDir()).Normalized()),
                      2 * kTolerance);
          }
        }
        EXPECT_NEAR(position->GetLeadTilt(), lead, 45 * kDegToRad);
        last = position.get();
      }
    }
    EXPECT_EQ(slice.IsIncomplete(), c.losesPositions);
    EXPECT_EQ(before.size() > kept.size(), c.losesPositions);

    // Where a position was taken out, no side tilt has a free degree around it.
    int checked = 0;
    for (const auto& position : before) {
      // Positions are recognized by address, so the tilter has to keep the given objects. Of those
      // taken out, each tenth is tested.
      if (kept.contains(position.get()) || ++checked % 10 != 0) continue;
      const Point side = position->GetCutDir().Cross(position->GetHubDir()).Normalized();
      const Point up = side.Cross(position->GetCutDir());
      int freeInARow = 0;
      // Goes in steps of one degree from -85 to 85, and any depth sets the run back to 0. One or
      // two free tilts in a row are let pass; three mean that a position was given up though there
      // was room.
      for (int tilt = -85; tilt <= 85 && freeInARow < 3; ++tilt) {
        const Point direction = up * std::cos(tilt * kDegToRad) + side * std::sin(tilt * kDegToRad);
        freeInARow = setup.GetDepth(position->GetSphereCenter(), direction) > 0 ? 0 : freeInARow + 1;
      }
      EXPECT_LT(freeInARow, 3);
    }
  }
}

// Along a cylinder, where the tool stands at 90 degrees to the axis without a lead.
TEST(SliceTilter, MethodsStandInForEachOther) {
  struct Case {
    uint32_t methods;
    double maxLead;
    double polar;  // 0: no direction is found
  };
  // 45 degrees to the axis takes a lead of 45: a limit of 60 allows it, one of 20 doesn't. Then a
  // single direction alone finds nothing, and the other method in the mask decides what comes out.
  for (const Case& c : {Case{kTiltSingleDirection, 60, 45},
                        {kTiltSingleDirection, 20, 0},
                        {kTiltSingleDirection | kTiltCommonPolar, 20, 68},
                        {kTiltCommonPolar, 60, 45},
                        {kTiltSingleDirection | kTiltWindowBand, 20, 90}}) {
    const Channel channel;
    MillSetup setup;
    setup.params.maxSideTiltAngle = 0;
    setup.params.maxLeadAngle = c.maxLead * kDegToRad;
    const std::vector<double> ts = GetHeights(30, 70);
    const auto slice = MakeUpwardSlice(channel, 1, ts);
    krNewTilterInterface tilter(setup.params);
    tilter.SetTiltMethods(c.methods);
    tilter(*slice);
    // All positions or none: without a direction the cut stays in the slice, but empty.
    EXPECT_EQ(slice->front()->size(), c.polar > 0 ? ts.size() : 0);
    for (const auto& position : *slice->front()) {
      EXPECT_NEAR(std::acos(position->GetToolDir().z), c.polar * kDegToRad, 1 * kDegToRad);
    }
  }
}

// It would rather lean beyond it, and a roof lets it turn sharply otherwise.
TEST(SliceTilter, ToolsKeepTheAxisLimitBetweenSamples) {
  constexpr double kMost = 80 * kDegToRad;
  const Channel channel;
  for (const double step : {0.5, 1.2, 1.7}) {
    SCOPED_TRACE(step);
    MillSetup setup;
    setup.params.maxLeadAngle = 35 * kDegToRad;
    setup.params.maxAxisAngle = kMost;
    AddRoof(setup, channel, {45, 55, 16, -60, 110});
    const auto slice = MakeLeaningSlice(channel, 20, 80, step, [](double) { return 0; });
    for (const auto& position : *slice->front()) {
      // The angle to the axis goes from 60 degrees at 20 up to 90 at 50 and back to 60 at 80. The
      // hub direction thus passes the limit of 80 degrees from about 34 to 66, where the tool has
      // to be held back.
      const double angle = (60 + 30 * std::sin((position->GetT() - 20) / 60 * mathdef::kPi)) * kDegToRad;
      const Point out = position->GetHubDir();
      position->SetHubDir(out * std::sin(angle) + Point(0, 0, std::cos(angle)));
      // Kept at right angles to the new hub direction: in their dot product sin * cos and cos *
      // sin cancel.
      position->SetCutDir(out * std::cos(angle) - Point(0, 0, std::sin(angle)));
    }
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_FALSE(slice->empty());
    for (const auto& cut : *slice) {
      for (const auto& position : *cut)
        EXPECT_LT(std::acos(position->GetToolDir().z), kMost + krNewTilter::kAxisSlack);
    }
  }
}

// The cuts that it joins run another way than the link itself.
TEST(SliceTilter, LinksLeanAsTheCutsBesideThem) {
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(-45, 45);
  const std::vector<double> ts = GetHeights(30, 70);
  // 70 degrees is beyond the lead limits of 45, so the link can only get there by following its
  // ends, which are fixed below.
  for (const double lead : {-70 * kDegToRad, 70 * kDegToRad}) {
    const auto link = MakeUpwardSlice(channel, 1, ts);
    const krCut& cut = *link->front();
    for (const auto& position : cut) position->SetNonCutting(true);
    const Point direction = cut.front()->GetHubDir() * std::cos(lead) + Point(0, 0, std::sin(lead));
    for (const auto& end : {cut.front(), cut.back()}) {
      end->SetToolDir(direction);
      end->keepsDirection = true;
    }
    krNewTilterInterface(setup.params, channel.creator).TiltLink(*link);
    ASSERT_EQ(link->front()->size(), ts.size());
    for (const auto& position : *link->front())
      EXPECT_NEAR(cadcam::Distance(position->GetToolDir(), direction), 0, 1e-9);
  }
}

// Straight links may consist of their ends, and both ends are given.
TEST(SliceTilter, LinksAreFreeBetweenTheirEnds) {
  struct Case {
    const char* name;
    double length, turn;  // in degrees, round the hub
    double holderStart;
    Point obstacle;  // from the middle of the link: round the hub, along it and away from it
  };
  for (const Case& c : {Case{"a post between the ends", 10, 0, 60, {0, 0, 20}},
                        {"an edge that the shank passes as it turns", 0.9, 9, 160, {0, 3, 150}}}) {
    const Channel channel;
    MillSetup setup({0, 0, 1}, Channel::kBallRadius, c.holderStart);
    const auto link = channel.MakeSlice([](double) { return 0; }, {{50 - c.length / 2, 50 + c.length / 2}});
    const Point middle = channel.MakePosition(0, 50)->GetSphereCenter();
    // At angle 0 x points away from the hub, y round it and z along it, hence the changed order.
    const Point place = middle + Point(c.obstacle.z, c.obstacle.x, c.obstacle.y);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(place, place + Point(0.1, -0.1, 0), place + Point(-0.1, -0.1, 0));
    setup.AddTriangles(triangles);
    // The two ends get opposite angles, -4.5 and 4.5 degrees for a turn of 9. At a height of 150
    // the shank sweeps about 12 to either side and so passes the edge at 3.
    double angle = -c.turn / 2 * kDegToRad;
    for (const auto& position : *link->front()) {
      position->SetCutDir({0, 0, 1});
      position->SetNonCutting(true);
      position->SetToolDir({std::cos(angle), 0, std::sin(angle)});
      position->keepsDirection = true;
      angle = -angle;
    }
    const auto getFrame = [&](const krToolPosition& position) {
      return CreateToolTipFrame(*setup.params.staticPosCreator, position);
    };
    // With both ends free, a collision found later can only come from the way between them.
    ASSERT_FALSE(setup.checker->CheckPosition(getFrame(*link->front()->front()))) << c.name;
    ASSERT_FALSE(setup.checker->CheckPosition(getFrame(*link->front()->back()))) << c.name;
    krNewTilterInterface(setup.params, channel.creator).TiltLink(*link);
    if (link->IsIncomplete()) continue;  // such links are left out
    const krCut& cut = *link->front();
    for (auto from = cut.begin(), to = std::next(from); to != cut.end(); from = to++)
      EXPECT_FALSE(setup.checker->CheckMove({getFrame(**from), getFrame(**to)})) << c.name;
  }
}

TEST(SliceTilter, SmoothPathsAreFreeAndCloseTheirLoops) {
  WheelSetup setup;
  for (const krTiltSmoothing smoothing :
       {krTiltSmoothing::Spline, krTiltSmoothing::Monotone, krTiltSmoothing::Corridors}) {
    setup.params.smoothing = smoothing;
    krImpellerLayer layer = setup.MakeLayer(15);
    krSlice& slice = *layer.GetBlades().front()->front();
    krNewTilterInterface{setup.params}(slice);
    ASSERT_EQ(slice.size(), 1);
    const krCut& cut = *slice.front();
    // The loop ends where it starts, so its first and last directions may differ by no more than
    // about 0.00005 radians.
    EXPECT_GT(cut.front()->GetToolDir().Dot(cut.back()->GetToolDir()), 1 - 1e-9);
    for (const auto& position : cut) {
      ASSERT_LT(setup.GetDepth(position->GetSphereCenter(), position->GetToolDir()), 2 * kTolerance);
    }
  }
}

}  // namespace
