/*
 * Runs operations that go over the positions of a slice on small cuts whose outcome can be worked
 * out by hand. Most tests build their slice with Channel, apply one operation and read the result
 * from the same slice, because it is changed in place. GetTs then shows which positions are left,
 * in which order and in which cut. The check of hub cuts takes whole blades instead and is asked
 * for its result.
 */
#include "toolpathstrategies/multiblade/cuts/krforeachslicecutandpos.h"

#include <gtest/gtest.h>

#include <random>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/finishing/kranglechangeensurer.h"
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"
#include "toolpathstrategies/multiblade/tool/krcheckcutcollisions.h"
#include "toolpathstrategies/multiblade/tool/krtemporarypositions.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using test::GetTs;
using Point = krToolPosition::Point;
using Ts = std::vector<std::vector<double>>;

double Straight(double) {
  return 0.5;
}

// Takes out the positions with these t.
struct Remover : krForEachSliceCutAndPos {
  using krForEachSliceCutAndPos::operator();
  // Answers anew at each visit, so a removal doesn't carry over to the next position.
  void operator()(krSlice&, krCut&, krToolPosition& position) override {
    ++visits;
    removesPosition_ = std::find(ts.begin(), ts.end(), position.GetT()) != ts.end();
  }
  std::vector<double> ts;
  int visits = 0;
};

TEST(krForEachSliceCutAndPos, SplitsCutsWherePositionsGo) {
  struct Case {
    std::vector<double> removed;
    bool isClosed;
    Ts left;
    std::vector<std::pair<bool, bool>> complete;  // starts and ends
  };
  // A gap in an open cut leaves the ends beside it incomplete: without 1, 3 and 4, only the start
  // of {0} and the end of {5} are complete. Taking all leaves one empty cut. In a closed cut the
  // pieces on both sides of the seam join: without 1 and 4 that gives {5, 0}, which comes first.
  // Without 0 nothing joins them, hence {1, 2} and {4, 5}.
  const Case cases[] = {
      {{}, false, {{0, 1, 2, 3, 4, 5}}, {{true, true}}},
      {{0}, false, {{1, 2, 3, 4, 5}}, {{false, true}}},
      {{4, 5}, false, {{0, 1, 2, 3}}, {{true, false}}},
      {{1, 3, 4}, false, {{0}, {2}, {5}}, {{true, false}, {false, false}, {false, true}}},
      {{0, 1, 2, 3, 4, 5}, false, {{}}, {{false, false}}},
      {{2, 3}, true, {{4, 5, 0, 1}}, {{false, false}}},
      {{1, 4}, true, {{5, 0}, {2, 3}}, {{false, false}, {false, false}}},
      {{0, 3}, true, {{1, 2}, {4, 5}}, {{false, false}, {false, false}}},
  };
  const Channel channel;
  for (const Case& expected : cases) {
    auto slice = channel.MakeSlice(Straight, {{0, 1, 2, 3, 4, 5}});
    if (expected.isClosed) {
      // A closed cut ends with a copy of its first position, so removing 0 must take out both.
      slice->front()->push_back(slice->front()->front()->Clone());
      slice->front()->SetClosed(true);
    }
    slice->push_back(channel.MakeCut(Straight, {7}));
    Remover remover;
    remover.ts = expected.removed;
    remover(*slice);
    // Six positions and the one of the last cut, plus the copy if closed. More would mean that
    // pieces are visited again after a split.
    EXPECT_EQ(remover.visits, expected.isClosed ? 8 : 7);
    Ts left = expected.left;
    left.push_back({7});
    EXPECT_EQ(GetTs(*slice), left);
    EXPECT_EQ(slice->IsIncomplete(), !expected.removed.empty());
    auto cut = slice->begin();
    for (const auto& [start, end] : expected.complete) {
      EXPECT_EQ((*cut)->isStartComplete, start);
      EXPECT_EQ((*cut)->isEndComplete, end);
      EXPECT_FALSE((*cut++)->IsClosed());
    }
  }
}

TEST(krAngleChangeEnsurer, TurnsEvenly) {
  const Channel channel;
  for (const double turn : {2.0, 10.0, 170.0}) {
    auto slice = channel.MakeSlice(Straight, {{0, 10}});
    krCut& cut = *slice->front();
    const double angle = turn * mathdef::kDegToRad, limit = 3 * mathdef::kDegToRad;
    const Point up = cut.front()->GetToolDir();
    cut.back()->SetToolDir(up * std::cos(angle) + Point(0, 0, std::sin(angle)));
    krAngleChangeEnsurer ensurer(limit);
    ensurer(*slice);
    // The fewest equal steps within the limit: 2 degrees need no new position, 10 take ceil(3.33)
    // = 4 steps of 2.5 degrees and so 5 positions, 170 take 57 steps and 58 positions.
    EXPECT_EQ(cut.size(), std::ceil(turn / 3) + 1);
    for (auto next = std::next(cut.begin()); next != cut.end(); ++next) {
      const krToolPosition &a = **std::prev(next), &b = **next;
      EXPECT_NEAR(mathdef::GetAngle3d(a.GetToolDir(), b.GetToolDir()), angle / (cut.size() - 1), 1e-7);
      EXPECT_NEAR(b.GetT() - a.GetT(), 10.0 / (cut.size() - 1), 1e-9);
    }
  }
}

TEST(krSetCutDir, KeepsItsDirectionWhereChannelCutsTurnAsideAtTheirEnds) {
  krSlice slice;
  krCut cut;
  const auto add = [&](double x, double y) {
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({x, y, 0});
  };
  for (const double y : {1.0, 0.5}) add(0, y);
  for (int x = 0; x <= 20; ++x) add(x, 0);
  for (const double y : {0.5, 1.0}) add(20, y);
  // Both ends stand off the line by 1. With 2 as second argument these pieces don't turn the
  // direction, which stays along x even there; without it the last position follows its own piece
  // along y.
  krSetCutDir(0.5, 2)(slice, cut);
  for (const auto& position : cut) EXPECT_NEAR(position->GetCutDir().x, 1, 1e-9);
  krSetCutDir(0.5)(slice, cut);
  EXPECT_GT(cut.back()->GetCutDir().y, 0.9);
}

TEST(krSetCutDir, FollowsTheCutAlsoRoundItsSeam) {
  const Channel channel;
  auto slice = std::make_shared<krSlice>();
  auto loop = std::make_shared<krCut>();
  for (int i = 0; i <= 100; ++i) {
    const double a = 2 * mathdef::kPi * (i % 100) / 100;
    loop->push_back(channel.MakePosition(0.2 * std::cos(a), 50 + 2.2 * std::sin(a)));
  }
  loop->SetClosed(true);
  slice->push_back(loop);
  // Also where positions were taken out.
  loop->SetHeights();
  loop->MovePositionsToReservoir(std::next(loop->begin(), 30), std::next(loop->begin(), 50));
  // Cuts without length give no direction: the single position and the two equal ones go, while
  // their cuts stay in the slice, empty. In {3, 3, 4} the doubled position takes the direction
  // towards 4.
  slice->push_back(channel.MakeCut(Straight, {3}));
  slice->push_back(channel.MakeCut(Straight, {3, 3}));
  slice->push_back(channel.MakeCut(Straight, {3, 3, 4}));
  krSetCutDir setter(0.5);
  setter(*slice);
  for (const auto& position : *loop) {
    const double a = std::atan2((position->GetT() - 50) / 2.2, position->GetAngleAroundPart() / 0.2);
    const Point expected = Point(0, -std::sin(a), std::cos(a));
    EXPECT_LT(cadcam::Distance(position->GetCutDir(), expected), 0.25);
    EXPECT_NEAR(position->GetCutDir().z, std::cos(a), 0.03);
  }
  EXPECT_EQ(GetTs(*slice)[1], (std::vector<double>{}));
  EXPECT_EQ(GetTs(*slice)[2], (std::vector<double>{}));
  for (const auto& position : *slice->back()) EXPECT_EQ(position->GetCutDir(), Point(0, 0, 1));
}

TEST(krSetTiltInfo, TakesTheTableOfTheDirection) {
  const Channel channel;
  const krSetTiltInfo::LeadTilts up = {{0, 0.1}, {10, 0.2}}, down = {{0, -0.1}};
  struct Case {
    krSliceType type;
    krFlank flank;
    double tilt;
  };
  // The cut direction is the same in all cases, so type and flank choose the table. At t 5, up
  // gives 0.15, midway between 0.1 and 0.2; down has one entry, which holds there too.
  const Case cases[] = {
      {krSliceType::LeftToLeading, krFlank::None, 0.15},
      {krSliceType::RightToTrailing, krFlank::None, -0.1},
      {krSliceType::AllAroundCounterClockwise, krFlank::Right, 0.15},
      {krSliceType::AllAroundCounterClockwise, krFlank::Left, -0.1},
      {krSliceType::AllAroundClockwise, krFlank::Left, 0.15},
  };
  for (const Case& expected : cases) {
    auto slice = channel.MakeSlice(Straight, {{5}});
    slice->SetType(expected.type);
    krToolPosition& position = *slice->front()->front();
    position.flank = expected.flank;
    position.SetCutDir({0, 0, 1});
    krSetTiltInfo setter(channel.creator, up, down);
    setter(*slice);
    EXPECT_NEAR(position.GetLeadTilt(), expected.tilt, 1e-12);
    EXPECT_NEAR(position.GetToolDir().z, std::sin(expected.tilt), 1e-12);
  }
}

TEST(krTemporaryPositions, ComeWhereTheToolTurnsAndGoAgain) {
  const Channel channel;
  auto slice = channel.MakeSlice(Straight, {{0, 1, 2, 3, 4}});
  krCut& cut = *slice->front();
  cut.MovePositionToReservoir(std::next(cut.begin()));
  const Point up = cut.front()->GetToolDir();
  for (const auto& position : cut) {
    // From 0 to 2 the tool turns by 0.5, more than the 10 degrees (0.175) given below, so a
    // position comes between them. From 3 to 4 it turns by just 0.1, and none is added.
    const double angle = position->GetT() < 2 ? 0 : position->GetT() < 4 ? 0.5 : 0.6;
    position->SetToolDir(up * std::cos(angle) + Point(0, 0, std::sin(angle)));
  }
  krCreateTemporaryPositionsBasedOnAngleChange create(10 * mathdef::kDegToRad);
  create(*slice);
  EXPECT_EQ(GetTs(*slice), (Ts{{0, 1, 2, 3, 4}}));
  krRemoveTemporaryPositions remove;
  remove(*slice);
  EXPECT_EQ(GetTs(*slice), (Ts{{0, 2, 3, 4}}));
  ASSERT_TRUE(cut.front()->GetReservoir());
  EXPECT_EQ(cut.front()->GetReservoir()->front()->GetT(), 1);
  // One that ends the cut stays there.
  cut.front()->isTemporary = cut.back()->isTemporary = true;
  remove(*slice);
  EXPECT_EQ(GetTs(*slice), (Ts{{2, 3, 4}}));
}

TEST(krCheckHubCutsOnly, AsksForTheRangeOfAllSlices) {
  const Channel channel;
  krBlades blades;
  blades.push_back(std::make_shared<krBlade>());
  blades.front()->push_back(channel.MakeSlice(Straight, {{3, 7}, {5, 9}}));
  blades.front()->push_back(std::make_shared<krSlice>());
  // The lowest t is in the first cut and the highest in the second, so both count. A bound that
  // leaves out 0.1 at either end gives false; the empty slice changes nothing.
  const std::pair<double, double> bounds[] = {{3, 9}, {3.1, 9}, {3, 8.9}};
  for (const auto& [lowest, highest] : bounds) {
    krCheckHubCutsOnly check(lowest, highest);
    check.Do(blades);
    EXPECT_EQ(check.GetResult(), lowest == 3 && highest == 9);
  }
}

}  // namespace
