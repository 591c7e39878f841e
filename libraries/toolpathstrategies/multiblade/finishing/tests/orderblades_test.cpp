/*
 * Checks the order of blades round the part, which of their sides face no neighbour, and where
 * closed cuts begin. Blades are built as single slices at chosen angles and t ranges, mostly with
 * a constant angle, so that each can be recognised by its first position. The functions under test
 * change the list of blades or the blades themselves, and the tests compare the outcome exactly.
 */
#include "toolpathstrategies/multiblade/finishing/orderblades.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;

std::shared_ptr<krBlade> MakeBlade(const std::shared_ptr<krSlice>& slice) {
  auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  return blade;
}

TEST(DoSortBladesByAngle, BeginsBehindTheWidestGap) {
  const test::Channel channel;
  // The gap across the full turn counts like the others. For 0.2, 1.5, 3.3 and 4.8 the gaps are
  // 1.3, 1.8, 1.5 and 1.68, so the order begins at 3.3, behind the gap of 1.8. The angles
  // themselves are not shifted into one turn: 0.1 may follow 4.0.
  const struct {
    std::vector<double> angles, sorted;
  } cases[] = {{{2.2, 0.1, 2.0}, {0.1, 2.0, 2.2}},
               {{0.1, 4.0, 0.3}, {4.0, 0.1, 0.3}},
               {{-0.5, 0.5}, {-0.5, 0.5}},
               {{0.2, 3.3, 1.5, 4.8}, {3.3, 4.8, 0.2, 1.5}},
               // A whole wheel begins at 0, however its gaps are rounded.
               {{4.5887902, 0.4, 2.4943952}, {0.4, 2.4943952, 4.5887902}},
               {{2.0943951, -1e-15, 4.1887902}, {-1e-15, 2.0943951, 4.1887902}},
               {{1}, {1}}};
  for (const auto& c : cases) {
    krBlades blades;
    // These have no height in common.
    blades.push_back(MakeBlade(channel.MakeSlice([](double) { return 1.5; }, {{0, 10}})));
    blades.push_back(MakeBlade(channel.MakeSlice([](double) { return 1.2; }, {{20, 30}})));
    for (const double angle : c.angles)
      blades.push_back(MakeBlade(channel.MakeSlice([=](double) { return angle; }, {{0, 50, 100}})));
    DoSortBladesByAngle(blades);
    std::vector<double> sorted;
    for (const auto& blade : blades) sorted.push_back(blade->front()->front()->front()->GetAngleAroundPart());
    std::vector<double> expected = c.sorted;
    // The two short blades share no t with each other, so they have no place in the order by
    // angle. They go last and keep the order they came in, 1.5 before 1.2.
    expected.insert(expected.end(), {1.5, 1.2});
    EXPECT_EQ(sorted, expected);
  }
}

// The layer passes over the tops, which sag: it finds two pieces of each blade.
TEST(MarkOuterSides, EachPieceOfABladeHasItsOwnNeighbours) {
  const test::Channel channel;
  const struct {
    std::vector<double> angles;
    std::string sides;  // for each blade, then for the pieces above
  } cases[] = {{{0, 2, 4}, "-- -- -- -- -- -- "},
               {{1.5, 0.5, 1}, "-R L- -- -R L- -- "},
               {{0, 1}, "L- -R L- -R "},
               {{1}, "LR LR "}};
  // The lower pieces span t from 0 to 20 and the upper ones from 60 to 80, so the same marks must
  // come out twice. Blades at 0, 2 and 4 have none, as even their widest gap is only 2.28; for
  // 0.5, 1 and 1.5 the way round from 1.5 to 0.5 is 5.28 and marks both its ends.
  for (const auto& c : cases) {
    krBlades blades;
    for (const double from : {0, 60}) {
      for (const double angle : c.angles) {
        blades.push_back(
            MakeBlade(channel.MakeSlice([=](double) { return angle; }, {{from, from + 10, from + 20}})));
      }
    }
    MarkOuterSides(blades);
    std::string sides;
    for (const auto& blade : blades) {
      sides += blade->isLeftOutside ? 'L' : '-';
      sides += blade->isRightOutside ? "R " : "- ";
    }
    EXPECT_EQ(sides, c.sides);
  }
}

TEST(MarkOuterSides, BladesThatMeetAllRoundThePartHaveNone) {
  const test::Channel channel;
  auto ring = std::make_shared<krCut>();
  // Twelve steps of 30 degrees lead once round the part, and the thirteenth position repeats the
  // first, so no gap is left on which a side could be outside.
  for (int i = 0; i <= 12; ++i) ring->push_back(channel.MakePosition(i % 12 * 0.5236, i % 2 ? 20 : 60));
  ring->SetClosed(true);
  auto slice = std::make_shared<krSlice>();
  slice->push_back(ring);
  krBlades blades;
  blades.push_back(MakeBlade(slice));
  MarkOuterSides(blades);
  EXPECT_FALSE(blades.front()->isLeftOutside || blades.front()->isRightOutside);
}

TEST(DoRotateClosedCuts, BeginsAtTheCornerOfTheEdge) {
  const test::Channel channel;
  for (const bool isAtLeadingEdge : {false, true}) {
    for (const bool hasLargestAngle : {false, true}) {
      auto cut = std::make_shared<krCut>();
      // The loop starts in the middle of a side, at t = 30, so each of the four corners asked for
      // needs a real rotation.
      for (const auto& [angle, t] :
           {std::pair(3.2, 30.0), {3.2, 60.0}, {3.0, 60.0}, {3.0, 20.0}, {3.2, 20.0}, {3.2, 30.0}})
        cut->push_back(channel.MakePosition(angle, t));
      cut->SetClosed(true);
      auto slice = std::make_shared<krSlice>();
      slice->SetType(krSliceType::AllAroundCounterClockwise);
      slice->push_back(cut);
      krBlades blades;
      blades.push_back(MakeBlade(slice));
      DoRotateClosedCuts(blades, {isAtLeadingEdge, hasLargestAngle, 0.1});
      EXPECT_FALSE(cut->IsClosed());
      // The old start was stored twice and is now needed once, while the corner is repeated at the
      // end: five different positions and one repetition make six again.
      EXPECT_EQ(cut->size(), 6);
      EXPECT_EQ(cut->front()->GetT(), isAtLeadingEdge ? 60 : 20);
      EXPECT_EQ(cut->front()->GetAngleAroundPart(), hasLargestAngle ? 3.2 : 3.0);
      EXPECT_EQ(cut->back()->GetSphereCenter(), cut->front()->GetSphereCenter());
    }
  }
}

}  // namespace
