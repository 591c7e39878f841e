/*
 * Checks three steps that work on the slices of a rough area, which are keyed by their place
 * across the channel. SynchronizeAreaTs() gives the cuts common values of t, the group walker
 * visits the slices row by row and can drop or thin rows, and the slice creator interpolates a new
 * slice between its neighbours. Most tests use the walls Left and Right and compare the values of
 * t that come out.
 */
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"

#include <gtest/gtest.h>

#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/synchronizeareats.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using test::GetTs;
using Ts = std::vector<std::vector<double>>;

// Together with Right this bounds a channel 1 rad wide at t = 0 and 1.05 at t = 5.
double Left(double t) {
  return 0.1 + t / 100;
}
double Right(double t) {
  return 1.1 + t / 50;
}

TEST(SynchronizeAreaTs, GivesAllCutsTheSamePlaces) {
  const Channel channel;
  // The second one runs the other way, and repeats a t.
  const Ts cases[] = {{{0, 2}, {3, 5}}, {{4, 3, 3 + 1e-13, 1}}, {{0.5, 4.5}}};
  krDirRoughingArea area;
  // The size before the insertion is the key, so the cases land at 0, 1 and 2.
  for (const Ts& ts : cases) area[area.size()] = channel.MakeSlice(Left, ts);
  area[7] = std::make_shared<krSlice>();  // has no cuts
  const std::set<double> expected = {0, 0.5, 1, 2, 3, 4, 4.5, 5};
  EXPECT_EQ(SynchronizeAreaTs(area), expected);
  ASSERT_EQ(area.size(), 3u);
  // A cut takes in the places within its own range only: 0.5 and 1 go into the first, 4 and 4.5
  // into the second, and the gap from 2 to 3 stays open.
  EXPECT_EQ(GetTs(*area[0]), (Ts{{0, 0.5, 1, 2}, {3, 4, 4.5, 5}}));
  // 3 + 1e-13 becomes 3, but the repeated position itself is kept.
  EXPECT_EQ(GetTs(*area[1]), (Ts{{4, 3, 3, 2, 1}}));
  EXPECT_EQ(GetTs(*area[2]), (Ts{{0.5, 1, 2, 3, 4, 4.5}}));
}

struct RowRecorder : krForEachDirRoughingAreaGroup {
  void ProcessRow(double t, Row& row) override {
    int count = 0;
    for (const krSliceIterator& slice : row) count += slice.IsAt(t);
    counts.push_back(count);
    // Both flags are set anew for each row, as the walker acts on them after the call.
    removesRow_ = t == removedT;
    movesToReservoir_ = thinsOut;
  }
  std::vector<int> counts;
  // No row in these tests has this t, so by default none is removed.
  double removedT = -1;
  bool thinsOut = false;
};

TEST(krForEachDirRoughingAreaGroup, TakesOutWhatStandsAlone) {
  const Channel channel;
  for (const bool isSlotting : {false, true}) {
    krDirRoughingArea area;
    area[0] = channel.MakeSlice(Left, {{0, 1, 2, 3, 4, 5}});
    area[1] = channel.MakeSlice(Right, {{1, 2}, {4, 5}});
    area[0]->SetSlottingSlice(isSlotting);
    RowRecorder recorder;
    recorder.Do(area);
    EXPECT_EQ(GetTs(*area[0]), isSlotting ? (Ts{{0, 1, 2, 3, 4, 5}}) : (Ts{{1, 2}, {4, 5}}));
    EXPECT_EQ(area[0]->IsIncomplete(), !isSlotting);
    // Lone positions are gone before their row is processed, but the row is still visited: t = 0
    // and t = 3 count 0 slices. A slotting slice has no partner to wait for, so there they count
    // 1.
    EXPECT_EQ(recorder.counts,
              isSlotting ? (std::vector{1, 2, 2, 1, 2, 2}) : (std::vector{0, 2, 2, 0, 2, 2}));
    if (!isSlotting) {
      const krCut &first = *area[0]->front(), &last = *area[0]->back();
      // An end is incomplete where a position was taken away, at 0 and at 3. The end at 5 was
      // there from the start.
      EXPECT_FALSE(first.isStartComplete || first.isEndComplete || last.isStartComplete);
      EXPECT_TRUE(last.isEndComplete);
    }
  }
}

TEST(krForEachDirRoughingAreaGroup, RowsAreRemovedOrThinnedOut) {
  const Channel channel;
  for (const bool thinsOut : {false, true}) {
    krDirRoughingArea area;
    for (const double place : {0, 1, 2}) area[place] = channel.MakeSlice(Left, {{4, 3, 2, 1, 0}});
    RowRecorder recorder;
    recorder.thinsOut = thinsOut;
    if (!thinsOut) recorder.removedT = 2;
    recorder.Do(area);
    for (const auto& [place, slice] : area) {
      // Although each row asks to be thinned out, the ends stay. The three between them, 3, 2 and
      // 1, go into the reservoir of the position before them.
      EXPECT_EQ(GetTs(*slice), thinsOut ? (Ts{{4, 0}}) : (Ts{{4, 3}, {1, 0}}));
      const auto& taken = slice->front()->front()->GetReservoir();
      EXPECT_EQ(taken ? taken->size() : 0, thinsOut ? 3u : 0u);
    }
  }
}

TEST(krForEachDirRoughingAreaGroup, RefusesWhatItCannotWalk) {
  const Channel channel;
  krDirRoughingArea area;
  area[0] = channel.MakeSlice(Left, {{0, 1}});
  area[0]->SetType(krSliceType::AllAroundClockwise);
  EXPECT_THROW(RowRecorder().Do(area), misc::krException);
}

TEST(krRoughAreaSliceCreator, InterpolatesAndLeavesTheNeighboursAlone) {
  const Channel channel;
  const krRoughAreaSliceCreator creator(channel.creator);
  krDirRoughingArea area;
  area[0] = channel.MakeSlice(Left, {{0, 2, 5}});
  area[0.5] = channel.MakeSlice([](double t) { return (Left(t) + Right(t)) / 2; }, {{0, 1, 2}, {3, 5}});
  area[1] = channel.MakeSlice(Right, {{1, 5}});
  const auto untouched = area.Clone();
  // 1 + 1e-13 has to count as the last place, not as one outside the area.
  for (const double place : {0.0, 0.25, 0.75, 1.0, 1 + 1e-13}) {
    const auto slice = creator.CreateOneSidedSlice(area, place);
    EXPECT_EQ(slice->GetType(), krSliceType::LeftToLeading);
    // Both neighbours must cover a t. Below 0.5 the slice starts at 0; above, the right wall
    // starts only at 1. The gap from 2 to 3 comes from the middle slice, even at the places 0 and
    // 1.
    EXPECT_EQ(GetTs(*slice), place < 0.5 ? (Ts{{0, 1, 2}, {3, 5}}) : (Ts{{1, 2}, {3, 5}})) << place;
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) {
        // At place 0.25 and t = 2 this is 0.12 + 1.02 * 0.25 = 0.375.
        const double t = position->GetT(), angle = Left(t) + (Right(t) - Left(t)) * place;
        EXPECT_NEAR(position->GetAngleAroundPart(), angle, 1e-4);
      }
    }
  }
  for (const auto& [place, slice] : *untouched) EXPECT_EQ(GetTs(*area[place]), GetTs(*slice));
  // Outside the area, or next to a slice with no cuts, the result is an empty slice and not a null
  // pointer.
  EXPECT_TRUE(creator.CreateOneSidedSlice(area, 1.1)->empty());

  area[0.5] = std::make_shared<krSlice>();
  EXPECT_TRUE(creator.CreateOneSidedSlice(area, 0.75)->empty());
  area.clear();
  area[0.5] = channel.MakeSlice(Left, {{5, 2, 0}});  // a slot
  EXPECT_EQ(GetTs(*creator.CreateOneSidedSlice(area, 0.5)), (Ts{{5, 2, 0}}));
  // The type follows the way t runs: falling here, rising above.
  EXPECT_EQ(creator.CreateOneSidedSlice(area, 0.5)->GetType(), krSliceType::LeftToTrailing);
}

// Both borders of the channel run along one blade there, each smoothed by itself.
TEST(krRoughAreaSliceCreator, SlicesStayBetweenBordersThatCross) {
  const Channel channel;
  krDirRoughingArea area;
  area[0] = channel.MakeSlice([](double) { return 1; }, {{0, 1, 2, 3}});
  // Behind t = 1 the right border lies 0.004 left of the left one. The middle is still their mean,
  // 0.998.
  area[1] = channel.MakeSlice([](double t) { return t > 1 ? 0.996 : 1.2; }, {{0, 1, 2, 3}});
  const auto middle = krRoughAreaSliceCreator(channel.creator).CreateOneSidedSlice(area, 0.5);
  for (const auto& position : *middle->front())
    EXPECT_NEAR(position->GetAngleAroundPart(), position->GetT() > 1 ? 0.998 : 1.1, 1e-9);
}

}  // namespace
