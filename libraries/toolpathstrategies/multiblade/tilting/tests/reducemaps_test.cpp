/*
 * Checks how ReduceMaps narrows the maps of allowed tool directions along a cut, and how
 * neighbouring positions influence each other there. The tests bypass the steps that normally come
 * before: they fill krPositionTiltInfos by hand, setting the raw map together with the flags that
 * declare it computed. ReduceMaps then works on these infos in place, and the tests read the
 * chosen leads, side tilts and targets from them.
 */
#include "toolpathstrategies/multiblade/tilting/reducemaps.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"
#include "toolpathstrategies/multiblade/tilting/tiltpath.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// Only the middle sample has no room at the lead that the job asks for.
TEST(ReduceMaps, WindowsStayNarrowWhereALeadIsGivenUp) {
  const Channel channel;
  MillSetup setup;
  setup.params.maxSideTiltAngle = 0;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  // Made before the lower limit on the lead is raised, so it still allows a lead of 0. The second
  // tilter, used for the middle sample alone, starts at 25 degrees.
  const krNewTilter tilter(setup.params);
  setup.params.minLeadAngle = 25 * kDegToRad;
  const auto slice = MakeLeaningSlice(channel, 40, 60, 0.25, [](double) { return 0; });
  krCut& cut = *slice->front();
  cut.SetHeights();
  krPositionTiltInfos infos(false);
  for (const auto& position : cut) infos[position].leadTiltGiven = true;
  // The slice has 81 positions from 40 to 60, so this is the one at t = 50. Of them all only the
  // two ends and this one get a map; the band is laid through the others afterwards.
  const auto middle = *std::next(cut.begin(), 40);
  for (const auto& position : {cut.front(), middle, cut.back()}) {
    krPositionTiltInfo& info = infos[position];
    info.hasMap = info.mapComputed = true;
    info.rawMap = (position == middle ? krNewTilter(setup.params) : tilter).ComputeRawMap(*position, 0);
  }
  ReduceMaps(tilter, cut, infos);
  TiltWindowBand(tilter, cut, infos, false, 2);
  const krPositionTiltInfo& info = infos[middle];
  ASSERT_NEAR(info.workingLead, 25 * kDegToRad, 3 * kDegToRad);
  ASSERT_FALSE(info.reducedMap.IsEmpty());
  const auto window = GetPeriodicBounds(info.reducedMap);
  EXPECT_LT(std::max(window.GetSizeX(), window.GetSizeY()), 5 * kDegToRad);
}

// Below a shroud the tool may have to lean back over its cut.
TEST(ReduceMaps, GapsOfSideTiltsAreFoundBeyondRightAngles) {
  const Channel channel;
  const MillSetup setup;
  const krNewTilter tilter(setup.params);
  const auto cut = channel.MakeCut([](double) { return 1; }, {40, 60});
  krPositionTiltInfos infos(false);
  const auto set = [&](const auto& position, double first, double last, double gap) {
    position->SetCutDir({0, 0, 1});
    krPositionTiltInfo& info = infos[position];
    const auto makeMap = [&](double width) {
      const Point middle = info.GetDirection(0, (first + last) / 2 * kDegToRad);
      return collMap::MakeRectangle(width / 2 * kDegToRad, kDegToRad,
                                    AnglesFromDirection(tilter.GetFrame(), middle));
    };
    info.hasMap = info.mapComputed = info.leadTiltGiven = info.sideTiltSet = true;
    // Takes the gap out of the middle of the range. For -160 to -100 with a gap of 20 this leaves
    // -160 to -140 and -120 to -100.
    info.rawMap = Subtract(makeMap(last - first), makeMap(gap));
    info.sideTilts = {first * kDegToRad, last * kDegToRad};
  };
  set(cut->front(), -130, -100, 0);
  set(cut->back(), -160, -100, 20);
  ReduceMaps(tilter, *cut, infos);
  // The neighbour allows -130 to -100, which meets only the second of the two parts left here, so
  // the range has to shrink to -120 to -100.
  const std::vector<double>& sides = infos[cut->back()].sideTilts;
  ASSERT_EQ(sides.size(), 2);
  EXPECT_NEAR(sides[0], -120 * kDegToRad, 0.1 * kDegToRad);
  EXPECT_NEAR(sides[1], -100 * kDegToRad, 0.1 * kDegToRad);
}

// Its map shrinks when something was touched there. What is left is too narrow to be found.
TEST(ReduceMaps, SamplesThatLoseTheirSideTiltFollowTheirNeighbours) {
  const Channel channel;
  const MillSetup setup;
  const krNewTilter tilter(setup.params);
  const auto cut = channel.MakeCut([](double) { return 1; }, {40, 50, 60});
  krPositionTiltInfos infos(false);
  for (const auto& position : *cut) {
    position->SetCutDir({0, 0, 1});
    krPositionTiltInfo& info = infos[position];
    info.hasMap = info.mapComputed = info.leadTiltGiven = true;
    info.rawMap = tilter.ComputeRawMap(*position, 0);
  }
  ReduceMaps(tilter, *cut, infos);
  krPositionTiltInfo& middle = infos[*std::next(cut->begin())];
  ASSERT_TRUE(middle.sideTiltSet);
  // A mere point, 0.3 off the target found in the first pass. Clearing sideTiltSet makes the
  // second pass look for a side tilt again, which must fail here and leave the target to be filled
  // in.
  middle.rawMap = MakePointRegion(middle.target + krAnglePair(0.3, 0.01));
  middle.sideTiltSet = false;
  ReduceMaps(tilter, *cut, infos);
  EXPECT_TRUE(middle.sideTiltFailed);
  EXPECT_TRUE(middle.targetFilled);
}

}  // namespace
