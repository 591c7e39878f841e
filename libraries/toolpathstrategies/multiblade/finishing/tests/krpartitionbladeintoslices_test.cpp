/*
 * Makes closed loops round a blade from a formula and checks how they are cut into open slices at
 * the leading edge, at high t, and the trailing edge, at low t. The three ways of splitting work
 * on the blade in place, so every call gets a freshly made one. Loops are tried in both directions
 * and from several starting points, because where a loop happens to begin must not show in the
 * result. Further tests open a loop at one edge only, measure the edges along a twisted channel,
 * and feed in cuts that aren't closed or are empty.
 */
#include "toolpathstrategies/multiblade/finishing/krpartitionbladeintoslices.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Partition = krPartitionBladeIntoSlices;

// Round a blade between t = 20 and 80 that leans by the slope, in radians around the part for each t.
std::shared_ptr<krBlade> MakeBlade(const Channel& channel, bool isClockwise, double slope, int start = 0) {
  // There are 121 positions at steps of 3 degrees, the last one equal to the first through the
  // remainder. Counterclockwise, a start of 30 begins right at t = 80, and one of 0 halfway up the
  // right side.
  constexpr int kCount = 120;
  auto loop = std::make_shared<krCut>();
  for (int i = 0; i <= kCount; ++i) {
    const double a = 2 * mathdef::kPi * ((i + start) % kCount) / kCount * (isClockwise ? -1 : 1);
    const double t = 50 + 30 * std::sin(a);
    loop->push_back(channel.MakePosition(0.3 * std::cos(a) + slope * (t - 50), t));
  }
  loop->SetClosed(true);
  loop->SetHeights();
  auto slice = std::make_shared<krSlice>();
  slice->SetType(isClockwise ? krSliceType::AllAroundClockwise : krSliceType::AllAroundCounterClockwise);
  slice->push_back(loop);
  auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  return blade;
}

// Each slice runs one way, as its type says, and all together they go once round the blade.
void ExpectTwoSides(const krBlade& blade, double tolerance) {
  ASSERT_EQ(blade.size(), 2u);
  std::vector<bool> sides;
  for (const auto& slice : blade) {
    ASSERT_TRUE(slice->IsOneSide());
    ASSERT_EQ(slice->size(), 1u);
    const krCut& cut = *slice->front();
    EXPECT_FALSE(cut.IsClosed());
    // The direction in the slice's type fixes both ends: one that runs from leading to trailing
    // begins at 80 and ends at 20.
    const double from = slice->IsLeadingToTrailing() ? 80 : 20;
    EXPECT_NEAR(cut.front()->GetT(), from, tolerance);
    EXPECT_NEAR(cut.back()->GetT(), 100 - from, tolerance);
    // Halfway along a slice the ball is beside the blade, where the sign of the angle tells the
    // side beyond doubt.
    const double middle = (*std::next(cut.begin(), cut.size() / 2))->GetAngleAroundPart();
    EXPECT_EQ(middle < 0, slice->IsLeft());
    sides.push_back(slice->IsLeft());
  }
  EXPECT_NE(sides[0], sides[1]);
}

TEST(krPartitionBladeIntoSlices, SplitsLoopsAtBothEdges) {
  const Channel channel;
  for (const bool isClockwise : {false, true}) {
    // Counterclockwise, these begin on the side, exactly at an edge, and at two odd places, so the
    // split also has to join the loop's end to its beginning.
    for (const int start : {0, 30, 47, 95}) {
      auto blade = MakeBlade(channel, isClockwise, 0, start);
      Partition::PartitionBladeIntoSlices(*blade, {}, 0.5);
      ExpectTwoSides(*blade, 1e-9);
      blade = MakeBlade(channel, isClockwise, 0, start);
      Partition::SplitSlicesByTDirection(*blade);
      // A position next to the extreme one is 30 * (1 - cos 3°) = 0.04 lower, so this tolerance
      // admits a neighbour. The 0.2 further down admits the one after it as well, at 0.16.
      ExpectTwoSides(*blade, 0.05);
      blade = MakeBlade(channel, isClockwise, 0, start);
      Partition::PartitionClosedCuts(*blade, {}, {}, 1);
      ExpectTwoSides(*blade, 0.2);
    }
  }
}

TEST(krPartitionBladeIntoSlices, OpensLoopsAtOneEdge) {
  const Channel channel;
  for (const bool isLeading : {false, true}) {
    // The leading edge comes first in the pair. With just one edge open, the loop stays in one
    // piece and merely gets its start and end there.
    const Partition::OpenEdges edges{isLeading, !isLeading};
    for (const bool usesTwist : {false, true}) {
      const auto blade = MakeBlade(channel, false, 0, 10);
      if (usesTwist) {
        Partition::PartitionClosedCuts(*blade, edges, {}, 1);
      } else {
        Partition::PartitionBladeIntoSlices(*blade, edges, 0.5);
      }
      ASSERT_EQ(blade->size(), 1u);
      const krCut& cut = *blade->front()->front();
      EXPECT_FALSE(cut.IsClosed());
      EXPECT_TRUE(blade->front()->IsAllAround());
      EXPECT_NEAR(cut.front()->GetT(), isLeading ? 80 : 20, 0.2);
      // Opening must not lose the last step: the cut ends at the very place where it begins.
      EXPECT_EQ(cut.front()->GetSphereCenter(), cut.back()->GetSphereCenter());
    }
  }
}

TEST(krPartitionBladeIntoSlices, MeasuresTurnsAgainstTheTwist) {
  // Where a leaning blade turns back in t it's still beside its edge; the channels' way tells better.
  const Channel channel;
  constexpr double kSlope = 0.02;
  const auto blade = MakeBlade(channel, false, kSlope);
  // The angle between the channel's way and the meridian: a slope of 0.02 radians for each t is
  // 0.22 at radius 11, or about 12 degrees.
  const auto twist = [](double) { return std::atan(kSlope * (Channel::kHubRadius + Channel::kBallRadius)); };
  Partition::PartitionClosedCuts(*blade, {}, twist, 1);
  ASSERT_EQ(blade->size(), 2u);
  const krToolPosition& start = *blade->front()->front()->front();
  // Across the way there: the tangent of the loop is at a right angle to it.
  double farthest = -1e9;
  // A second, untouched loop is needed since the first one has been split.
  const auto original = MakeBlade(channel, false, kSlope);
  for (const auto& position : *original->front()->front()) {
    // Projects the position onto the channel's way. With the length 11 * angle round the part and
    // the direction (11 * 0.02, 1), the product is t + 0.02 * 121 * angle. The first slice must
    // start where this is greatest.
    const double along = position->GetT() + kSlope * 121 * position->GetAngleAroundPart();
    farthest = std::max(farthest, along);
  }
  EXPECT_NEAR(start.GetT() + kSlope * 121 * start.GetAngleAroundPart(), farthest, 0.05);
}

TEST(krPartitionBladeIntoSlices, LeavesOrRefusesWhatItCannotSplit) {
  const Channel channel;
  const auto straight = [](double) { return 0.5; };
  krBlade blade;
  blade.push_back(channel.MakeSlice(straight, {{0, 5}, {6, 9}}));
  blade.push_back(channel.MakeSlice(straight, {{0, 5, 9}}));
  Partition::PartitionBladeIntoSlices(blade, {}, 0.5);
  // Open cuts pass through this split without any change in the number of slices; the split by
  // direction does part them further.
  EXPECT_EQ(blade.size(), 2u);
  Partition::SplitSlicesByTDirection(blade);
  EXPECT_EQ(blade.size(), 3u);
  blade.push_back(channel.MakeSlice(straight, {}));
  blade.back()->push_back(std::make_shared<krCut>());
  // An empty cut is refused when edges are to be opened. With both edges shut, as in the next
  // call, there is nothing to split and the same blade passes.
  EXPECT_THROW(Partition::PartitionBladeIntoSlices(blade, {}, 0.5), misc::krException);
  Partition::PartitionBladeIntoSlices(blade, {false, false}, 0.5);
}

}  // namespace
