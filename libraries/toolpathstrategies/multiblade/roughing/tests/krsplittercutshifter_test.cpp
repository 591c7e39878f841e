/*
 * Checks two steps that move roughing cuts sideways in a channel. The shifter moves a cut off its
 * side of the channel where no blade stands there any more, and puts a single cut in the middle;
 * the corrector pulls crossed cuts together. The fixture's layer shares its area with the tests,
 * so they set cutCount, call Shift() and read the result through GetCut().
 */
#include "toolpathstrategies/multiblade/roughing/krsplittercutshifter.h"

#include <gtest/gtest.h>

#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/roughing/krroughingcutcorrector.h"

namespace {

using namespace RotConfSpace;

// A channel from 0 to 0.8 rad. At the left a blade stands at t up to 50.
struct SplitterCutShifter : testing::Test {
  SplitterCutShifter() {
    std::vector<double> ts;
    for (int t = 0; t <= 100; t += 5) ts.push_back(t);
    area = std::make_shared<krRoughingArea>();
    area->first = std::make_shared<krDirRoughingArea>();
    area->first->emplace(0, channel.MakeSlice([](double) { return 0.0; }, {ts}));
    area->first->emplace(1, channel.MakeSlice([](double) { return 0.8; }, {ts}));
    // Being on the surface is what tells the blade from the free side behind it.
    for (const auto& position : GetCut(0)) position->SetOnSurface(position->GetT() <= 50);
    for (const auto& position : GetCut(1)) position->SetOnSurface(true);
    layer.GetRoughAreas().push_back(area);
  }
  krCut& GetCut(double place) { return *area->first->at(place)->front(); }
  // The 20 is the stretch of t over which a cut moves: the blade ends at 50, and the shift has to
  // be complete at 70.
  void Shift() { krSplitterCutShifter(channel.creator, 20).ShiftCuts(layer); }

  const test::Channel channel;
  std::shared_ptr<krRoughingArea> area;
  krImpellerLayer layer;
};

TEST_F(SplitterCutShifter, CutsLeaveTheirWallOnlyBehindIt) {
  area->cutCount = 3;
  Shift();
  double before = 0;
  for (const auto& position : GetCut(0)) {
    const double angle = position->GetAngleAroundPart();
    if (position->GetT() <= 50) {
      EXPECT_EQ(angle, 0);
    }
    if (position->GetT() >= 70) {  // the free side counts like half a cut
      // Three cuts have two gaps between them, and the free side adds half a gap: 0.8 / 2.5 = 0.32
      // for each gap, so 0.16 for the half.
      EXPECT_NEAR(angle, 0.8 / 5, 1e-12);
    }
    EXPECT_GE(angle, before);
    before = angle;
    const auto moved = channel.MakePosition(angle, position->GetT());
    // The ball's centre has to move along with the angle.
    EXPECT_EQ(position->GetSphereCenter(), moved->GetSphereCenter());
  }
  for (const auto& position : GetCut(1)) EXPECT_EQ(position->GetAngleAroundPart(), 0.8);
}

TEST_F(SplitterCutShifter, ASingleCutRunsInTheMiddle) {
  area->cutCount = 1;
  Shift();
  ASSERT_EQ(area->first->size(), 1);
  // The single slice takes the place of both walls, so 0 and 1 are no longer keys here.
  EXPECT_TRUE(area->first->at(0.5)->IsSlottingSlice());
  EXPECT_EQ(GetCut(0.5).size(), 21);
  for (const auto& position : GetCut(0.5)) EXPECT_NEAR(position->GetAngleAroundPart(), 0.4, 1e-12);
}

TEST_F(SplitterCutShifter, WidthsMustBeKnown) {
  // The cut count isn't set, so the width can't be shared out. With one wall left there is no
  // width to share, and the same call passes.
  EXPECT_THROW(Shift(), misc::krException);
  area->first->erase(1.0);
  EXPECT_NO_THROW(Shift());
}

TEST(RoughingCutCorrector, CrossedCutsMeetInTheMiddle) {
  const test::Channel channel;
  krRoughingArea area;
  area.first = std::make_shared<krDirRoughingArea>();
  const std::vector<double> angles = {0.1, 0.5, 0.4, 0.3, 0.8};
  double place = 0;
  for (const double angle : angles)
    area.first->emplace(place++,
                        channel.MakeSlice([&](double t) { return t < 5 ? place / 10 : angle; }, {{0, 10}}));
  krRoughingCutCorrector(channel.creator).Do(area);
  // At t = 10 the cuts with 0.5, 0.4 and 0.3 are in the wrong order, and all three go to their
  // mean, 0.4. The outer two keep their angles.
  const std::vector<double> expected = {0.1, 0.4, 0.4, 0.4, 0.8};
  double before = 0;
  for (size_t i = 0; i < angles.size(); ++i) {
    const krToolPosition& position = *area.first->at(static_cast<double>(i))->front()->back();
    EXPECT_NEAR(position.GetAngleAroundPart(), expected[i], 1e-11);
    // They still differ by a trace below the tolerance of 1e-11, so the order of the cuts stays
    // strict.
    EXPECT_GT(position.GetAngleAroundPart(), before);
    before = position.GetAngleAroundPart();
  }
}

}  // namespace
