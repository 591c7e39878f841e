/*
 * Measures channels of known shape: their greatest width with the number of cuts that follows from
 * it, and their twist angle along t. The channels are strips on a cylinder of the hub's radius,
 * given by the angles of their walls, so the expected values come from plain trigonometry. Those
 * from MakeArea are run through in both directions of t, which must give the same.
 */
#include "toolpathstrategies/multiblade/roughing/krfindmaxsectionwidth.h"

#include <gtest/gtest.h>

#include "engine/slicer/krcontourlayerdefinition.h"
#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/roughing/findtwistangles.h"
#include "toolpathstrategies/multiblade/roughing/krfindtwistanglesplinefrominterpolatedcut.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using test::GetTs;

// A channel that turns by the twist, in radians around the part for each t; seen at a right angle to its way
// it is this wide.
std::shared_ptr<krRoughingArea> MakeArea(const Channel& channel, double start, double twist, double width,
                                         bool isReversed = false) {
  // A step of 1 along t moves the walls by twist * kHubRadius round the part. If that is 1, the
  // slant is 45 degrees and a width of 9 takes 9 / cos(45) = 12.73 of the circumference, which the
  // radius turns into radians.
  const double slant = std::atan(twist * Channel::kHubRadius);
  const double angle = width / std::cos(slant) / Channel::kHubRadius;
  std::vector<double> ts;
  for (int i = 0; i <= 200; ++i) ts.push_back(10 + 0.4 * (isReversed ? 200 - i : i));
  auto area = std::make_shared<krRoughingArea>();
  area->first = std::make_shared<krDirRoughingArea>();
  for (const double place : {0, 1}) {
    (*area->first)[place] =
        channel.MakeSlice([&](double t) { return start + twist * t + angle * place; }, {ts});
  }
  return area;
}

krFindMaxSectionWidth::Options MakeOptions() {
  krFindMaxSectionWidth::Options options;
  options.definition = misc::MakeAutoPointer<krContourLayerDefinition>(
      cadcam::krTCylCoordSpace<double>({0, 0, 0}, {0, 0, 1}, {1, 0, 0}),
      krContour::FromPoints({{Channel::kHubRadius, 0}, {Channel::kHubRadius, Channel::kLength}}));
  options.stepover = 2;
  return options;
}

TEST(krFindMaxSectionWidth, CountsTheCutsAcrossTheChannelsWay) {
  const Channel channel;
  struct Case {
    double start, twist, width, finalCutWidth;
    uint32_t cuts;
    double finalStep;
  };
  // Steps of at most 2 fill what the two final cuts leave, and there is one cut more than steps: 9
  // needs 5 steps and so 6 cuts, 8.5 - 2 * 1.5 = 5.5 needs 3 and so 4. A final width of 20 doesn't
  // fit into 9; it is held to half the channel, and two cuts remain.
  const Case cases[] = {
      {0.5, 0, 9, 0, 6, 0},
      {0.5, 0.1, 9, 0, 6, 0},
      {6, -0.1, 9, 0, 6, 0},
      {0.5, 0, 0.3, 0, 2, 0},
      {0.5, 0.05, 8.5, 1.5, 4, 1.5 / 8.5},
      {0.5, 0, 9, 20, 2, 0.5},
      {0.5, 0, 8.5, 0.4, 5, 0.4 / 8.5},  // of inches, each cut counts
      {5, 0, 59, 0, 31, 0},              // round a single blade
  };
  for (const Case& expected : cases) {
    for (const bool isReversed : {false, true}) {
      const auto area = MakeArea(channel, expected.start, expected.twist, expected.width, isReversed);
      // Kept to show that measuring leaves the positions of the slices alone.
      const auto before = GetTs(*area->first->begin()->second);
      auto options = MakeOptions();
      options.finalCutWidth = expected.finalCutWidth;
      krFindMaxSectionWidth(options).Do(*area);
      EXPECT_NEAR(*area->maxWidth, expected.width, 0.03 * expected.width);
      EXPECT_EQ(*area->cutCount, expected.cuts);
      EXPECT_NEAR(*area->finalCutStep, expected.finalStep, 0.01);
      EXPECT_EQ(GetTs(*area->first->begin()->second), before);
      options.fixedCutCount = 3;
      krFindMaxSectionWidth(options).Do(*area);
      EXPECT_EQ(*area->cutCount, 3u);
    }
  }
  auto options = MakeOptions();
  options.stepover = 0;
  // The constructor itself refuses a stepover of 0. With round brackets the statement would
  // declare a variable called options instead.
  EXPECT_THROW(krFindMaxSectionWidth{options}, misc::krException);
}

// Behind the blades' ends, walls that ran aslant go on along the meridian: cuts fan out there.
TEST(krFindMaxSectionWidth, LeavesOutWhereWallsRoundTheBlades) {
  constexpr double kWidth = 9, kMargin = 10, kEnd = 90, kTwist = 0.2;
  const Channel channel;
  const double angle = kWidth * std::hypot(1.0, kTwist * Channel::kHubRadius) / Channel::kHubRadius;
  std::vector<double> ts;
  for (double t = 10; t <= kEnd; t += 0.4) ts.push_back(t);
  // The walls turn to the meridian at t = 90 - 18 = 72, but an end margin of 10 reaches back only
  // to 80. In between, the same angle lies straight across the way and measures more than kWidth,
  // unless the option leaves that stretch out.
  for (const bool leavesOutBladeEnds : {true, false}) {
    krRoughingArea area;
    area.first = std::make_shared<krDirRoughingArea>();
    for (const double wall : {0, 1}) {
      (*area.first)[wall] = channel.MakeSlice(
          [&](double t) { return 1 + wall * angle + kTwist * std::min(t, kEnd - 1.8 * kMargin); }, {ts});
    }
    auto options = MakeOptions();
    options.endMargin = kMargin;
    options.leavesOutBladeEnds = leavesOutBladeEnds;
    krFindMaxSectionWidth(options).Do(area);
    if (leavesOutBladeEnds) {
      EXPECT_NEAR(*area.maxWidth, kWidth, 0.1 * kWidth);
    } else {
      EXPECT_GT(*area.maxWidth, 1.3 * kWidth);
    }
  }
}

// One wall runs straight on, beside it the cuts of a channel that opens aren't aslant.
TEST(krFindMaxSectionWidth, CountsTheCutsWhereTheyRunLeastAslant) {
  const Channel channel;
  std::vector<double> ts;
  for (int i = 0; i <= 200; ++i) ts.push_back(10 + 0.4 * i);
  for (const int leaningWall : {0, 1}) {
    krRoughingArea area;
    area.first = std::make_shared<krDirRoughingArea>();
    for (const int wall : {0, 1}) {
      // Whichever wall leans, it leans outwards, so the gap grows by 0.05 radians per t.
      const double opening = wall != leaningWall ? 0 : wall == 1 ? 0.05 : -0.05;
      (*area.first)[wall] =
          channel.MakeSlice([&](double t) { return 1 + wall * 0.1 + opening * (t - 10); }, {ts});
    }
    auto options = MakeOptions();
    options.endMargin = 20;
    krFindMaxSectionWidth(options).Do(area);
    // The end margin of 20 puts the widest place that counts at t 70, 60 past the start: 0.1 +
    // 0.05 * 60 = 3.1 radians.
    EXPECT_NEAR(*area.maxWidth, (0.1 + 0.05 * 60) * Channel::kHubRadius, 0.02 * *area.maxWidth);
  }
}

TEST(krFindTwistAngleSplineFromInterpolatedCut, FollowsTheChannelsMiddle) {
  const Channel channel;
  const auto contour = misc::MakeAutoPointer<krCachedContour>(
      krContour::FromPoints({{Channel::kHubRadius, 0}, {Channel::kHubRadius, Channel::kLength}}));
  for (const double twist : {0.0, 0.08, -0.08}) {
    for (const bool isReversed : {false, true}) {
      const auto area = MakeArea(channel, 3, twist, 9, isReversed);
      const auto spline =
          krFindTwistAngleSplineFromInterpolatedCut(contour, {6, 15, false}).CreateSpline(*area->first);
      const double expected = 1.2 * std::atan(twist * Channel::kHubRadius);
      // The channel runs from 10 to 90, so 0 and 99 show that the angle goes on unchanged beyond
      // its ends.
      for (const double t : {0.0, 16.0, 50.0, 99.0}) EXPECT_NEAR(spline.Evaluate(t), expected, 1e-3);
      const auto faded =
          krFindTwistAngleSplineFromInterpolatedCut(contour, {6, 15, true}).CreateSpline(*area->first);
      // Faded, the angle is about 0 near the start at 10 and whole in the middle.
      EXPECT_NEAR(faded.Evaluate(16), 0, 0.02);
      EXPECT_NEAR(faded.Evaluate(50), expected, 1e-3);
    }
  }
  // A single slice has no second wall to find a middle with, so the spline stays empty.
  krDirRoughingArea slot;
  slot[0.5] = channel.MakeSlice([](double) { return 1.0; }, {{0, 50}});
  EXPECT_TRUE(krFindTwistAngleSplineFromInterpolatedCut(contour, {}).CreateSpline(slot).GetSamples().empty());
}

TEST(DoFindTwistAngles, MeasuresBetweenTheBlades) {
  // Two leaning blades, the second one longer.
  const Channel channel;
  krImpellerLayer layer;
  layer.contour = misc::MakeAutoPointer<krCachedContour>(
      krContour::FromPoints({{Channel::kHubRadius, 0}, {Channel::kHubRadius, Channel::kLength}}));
  // Runs before there are blades: without them no angle is set.
  DoFindTwistAngles(layer, *channel.creator, 1, true);
  EXPECT_FALSE(layer.twistAngle);
  constexpr double kSlope = 0.03;
  for (const double size : {25.0, 30.0}) {
    auto loop = std::make_shared<krCut>();
    for (int i = 0; i <= 400; ++i) {
      // The remainder makes the last point equal the first, so the loop closes exactly.
      const double a = 2 * mathdef::kPi * (i % 400) / 400, t = 50 + size * std::sin(a);
      loop->push_back(channel.MakePosition(size / 10 + 0.01 * std::cos(a) + kSlope * t, t));
      loop->back()->SetOnSurface(true);
    }
    loop->SetClosed(true);
    layer.GetBlades().push_back(std::make_shared<krBlade>());
    layer.GetBlades().back()->push_back(std::make_shared<krSlice>());
    layer.GetBlades().back()->front()->SetType(krSliceType::AllAroundCounterClockwise);
    layer.GetBlades().back()->front()->push_back(loop);
  }
  DoFindTwistAngles(layer, *channel.creator, 1, true);
  // The blades reach from 25 to 75 and from 20 to 80, so each t here has both beside it.
  for (const double t : {25.0, 50.0, 75.0})
    EXPECT_NEAR(layer.twistAngle(t), 1.2 * std::atan(kSlope * Channel::kHubRadius), 0.01);
}

}  // namespace
