/*
 * Tests cuts, slices and blades on positions made by hand, straight lines and a ring on a
 * cylinder, so that the expected values can be counted off. Positions taken out of a cut go to the
 * reservoir of the one before them, from which places in between are restored later by height or
 * by t. A position's height is its distance along the cut and comes from SetHeights, which has to
 * run again when a cut was reversed. Further tests cover splitting, turning points, flags, tool
 * tilts, slice types and the removal of pieces.
 */
#include "toolpathstrategies/multiblade/cuts/krcut.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/cuts/krslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace {

using namespace RotConfSpace;
using std::numbers::pi;
using Point = krToolPosition::Point;
using Creator = krToolPositionCreator;

// A ball on a cylinder of radius 10 about z; t is the height.
std::shared_ptr<krToolPosition> MakePosition(double angle, double t) {
  // Angle, R and H describe the same place as the sphere centre; tests compare them after
  // interpolation, so they have to agree from the start.
  auto position = std::make_shared<krToolPosition>();
  position->SetAngleAroundPart(angle);
  position->SetT(t);
  position->SetR(10);
  position->SetH(t);
  position->SetSphereCenter({10 * std::cos(angle), 10 * std::sin(angle), t});
  position->SetHubDir({std::cos(angle), std::sin(angle), 0});
  position->SetToolDir(position->GetHubDir());
  return position;
}

// Once round the point (0.5, 20), counter-clockwise seen from outside, from the lowest t on.
krCut MakeLoop(int count = 40) {
  krCut cut;
  for (int i = 0; i < count; ++i) {
    // Begins at -pi / 2, so that i = 0 is the lowest position, at t = 5, and with 40 positions i =
    // 20 is the highest, at t = 35.
    const double a = 2 * pi * i / count - pi / 2;
    cut.push_back(MakePosition(0.5 + 0.3 * std::cos(a), 20 + 15 * std::sin(a)));
  }
  // A ring ends with a second position at the place of its first, hence 41 positions for a count
  // of 40.
  cut.push_back(cut.front()->Clone());
  cut.SetClosed(true);
  cut.SetHeights();
  return cut;
}
// Straight up from t = 0, one position each unit.
krCut MakeLine(int count) {
  krCut cut;
  for (int i = 0; i < count; ++i) cut.push_back(MakePosition(0, i));
  cut.SetHeights();
  return cut;
}
std::vector<double> GetTs(const krCut& cut) {
  std::vector<double> ts;
  for (const auto& position : cut) ts.push_back(position->GetT());
  return ts;
}

TEST(krCut, PositionsTakenOutKeepTheShape) {
  krCut cut = MakeLoop();
  const krCut original = *cut.Clone();
  const int kept[] = {0, 3, 4, 17, 25, 40};
  for (int i = 0; i < 5; ++i) {
    auto from = std::next(cut.begin(), i);
    // The first of the range stays and keeps the others, and the end isn't part of it: from 0 to 3
    // the positions 1 and 2 go. Earlier rounds leave one position per kept index, so the next
    // range starts at i.
    cut.MovePositionsToReservoir(from, std::next(from, kept[i + 1] - kept[i]));
  }
  ASSERT_EQ(cut.size(), 6);
  EXPECT_FALSE(krCut::SphereCenterInTol(cut.begin(), std::prev(cut.end()), 0.1));
  EXPECT_TRUE(krCut::SphereCenterInTol(cut.begin(), std::prev(cut.end()), 100));

  // Each place that was taken out comes back, also after the cut was turned round.
  krCut reversed = *cut.Reverse();
  for (krCut* tested : {&cut, &reversed}) {
    // Reversed, the distances count from the other end, so the heights must be set anew before
    // places are looked up by them.
    tested->SetHeights();
    for (int i = 0; i < 200; ++i) {
      const auto added = tested->AddInterpolatedPointByHeight(tested->GetLength() * i / 200);
      EXPECT_NEAR((*added)->GetHeight(), tested->GetLength() * i / 200, 1e-12);
    }
    for (const auto& position : original) {
      const auto closest =
          tested->FindClosestSphereCenter(tested->begin(), tested->end(), position->GetSphereCenter());
      // The ring is about 63 long, so 200 places lie some 0.3 apart and an original position has
      // one of them within 0.35.
      EXPECT_LT(cadcam::Distance((*closest)->GetSphereCenter(), position->GetSphereCenter()), 0.35);
    }
    for (const auto& p : *tested) {  // on the chords of the original positions
      double distance = 1e9;
      for (auto a = original.begin(); std::next(a) != original.end(); ++a) {
        const Point from = (*a)->GetSphereCenter(), way = (*std::next(a))->GetSphereCenter() - from;
        // The share of the chord at which the perpendicular from the position meets it, held
        // between the chord's ends.
        const double f = std::clamp((p->GetSphereCenter() - from).Dot(way) / way.SquaredLength(), 0.0, 1.0);
        distance = std::min(distance, cadcam::Distance(p->GetSphereCenter(), from + way * f));
      }
      EXPECT_LT(distance, 1e-12);
      // Within a chord the centre lies a little closer to the axis than 10, so R and the angle
      // have to fit the centre; a radius carried over from the neighbours would be wrong here.
      EXPECT_NEAR(std::hypot(p->GetSphereCenter().x, p->GetSphereCenter().y), p->GetR(), 1e-12);
      EXPECT_NEAR(std::atan2(p->GetSphereCenter().y, p->GetSphereCenter().x), p->GetAngleAroundPart(), 1e-12);
    }
  }
}

TEST(krCut, AddsPositionsByTWhereverTheCutPasses) {
  krCut cut = MakeLine(5);
  cut.MovePositionsToReservoir(cut.begin(), std::prev(cut.end()));
  EXPECT_EQ((*cut.AddInterpolatedPointByT(1.5))->GetT(), 1.5);
  EXPECT_EQ((*cut.AddInterpolatedPointByT(3))->GetT(), 3);
  // A t that the cut already has gives the existing position and adds none; one beyond the end, as
  // 4.5, gives end().
  EXPECT_EQ(cut.AddInterpolatedPointByT(4), std::prev(cut.end()));
  EXPECT_EQ(cut.AddInterpolatedPointByT(4.5), cut.end());
  EXPECT_EQ(GetTs(cut), (std::vector<double>{0, 1.5, 3, 4}));
  // Each new position took its part of what was taken out.
  EXPECT_EQ(cut.front()->GetReservoir()->size(), 1);
  EXPECT_EQ((*std::next(cut.begin()))->GetReservoir()->size(), 1);
}

// Tools are tilted after positions were taken out.
TEST(krCut, PositionsBetweenTiltedOnesLeanLikeThem) {
  krCut cut = MakeLine(9);
  cut.MovePositionsToReservoir(cut.begin(), std::prev(cut.end()));
  cut.back()->SetToolDir({0, 1, 0});
  for (const auto added : {cut.AddInterpolatedPointByHeight(6), cut.AddInterpolatedPointByT(4)}) {
    // The positions taken out still have the old direction along x, so the tilt has to come from
    // the neighbours that stayed: t = 4 is half way to the tilted end at 8 and leans by 45
    // degrees, t = 6 by 67.5.
    const double turn = (*added)->GetT() / 8 * pi / 2;
    EXPECT_LT(cadcam::Distance((*added)->GetToolDir(), {std::cos(turn), std::sin(turn), 0}), 1e-9);
  }
}

TEST(krCut, RemoveRange) {
  // The range ends before `last`: dropping 1 to 3 takes out 1 and 2, and the rest begins with 3. A
  // mere split repeats its position, so that both pieces reach up to it.
  const struct {
    const char* name;
    bool isClosed;
    int first, last;
    bool drops;
    std::vector<double> kept, rest;
    bool isEndComplete;
  } cases[] = {
      {"middle", false, 1, 3, true, {0}, {3, 4}, false},
      {"to the end", false, 3, 5, true, {0, 1, 2}, {}, true},
      {"from the start", false, 0, 2, true, {}, {2, 3, 4}, false},
      {"split", false, 2, 2, false, {0, 1, 2}, {2, 3, 4}, true},
      {"split at the end", false, 4, 4, false, {0, 1, 2, 3, 4}, {}, true},
      {"ring opened", true, 2, 2, false, {2, 3, 0, 1, 2}, {}, true},
      {"ring without a piece", true, 1, 3, true, {3, 0}, {}, false},
      {"ring without its seam", true, 3, 5, true, {0, 1, 2}, {}, false},
      {"ring without its start", true, 0, 1, true, {1, 2, 3}, {}, false},
  };
  for (const auto& c : cases) {
    krCut cut = MakeLine(5);
    // A ring stays one piece when it is cut once, so there is no rest. Cutting at 2 gives 2, 3, 0,
    // 1, 2, with the double position at the seam merged into one; dropping the start takes its
    // double at the end along.
    if (c.isClosed) {  // 0, 1, 2, 3, 0
      cut.back() = cut.front()->Clone();
      cut.SetClosed(true);
    }
    const auto rest =
        cut.RemoveRange(std::next(cut.begin(), c.first), std::next(cut.begin(), c.last), c.drops);
    EXPECT_EQ(GetTs(cut), c.kept) << c.name;
    EXPECT_EQ(rest ? GetTs(*rest) : std::vector<double>{}, c.rest) << c.name;
    EXPECT_EQ(cut.isEndComplete, c.isEndComplete) << c.name;
    EXPECT_FALSE(cut.IsClosed()) << c.name;
  }
}

TEST(krCut, FindsWhereARingTurns) {
  krCut cut = MakeLoop();
  // From the lowest position up to the highest one, and down again.
  EXPECT_EQ(cut.IsCurDirLeadToTrail(cut.begin(), 1), false);
  auto top = cut.FindNextWithDir(true, cut.begin(), 1);
  EXPECT_EQ((*top)->GetT(), 35);
  EXPECT_EQ(cut.IsCurDirLeadToTrail(top, 1), true);
  EXPECT_EQ((*cut.FindNextWithDir(false, top, 1))->GetT(), 5);
  krCut line = MakeLine(5);
  // A line that never turns has no such place, and the search gives back where it started.
  EXPECT_EQ(line.FindNextWithDir(true, line.begin(), 1), line.begin());

  // The direction of travel turns evenly from pi / 2, to the right, over 0, up, to -pi / 2.
  auto cursor = cut.begin();
  const double quarter = cut.GetLength() / 4;
  EXPECT_NEAR(cut.GetMoveDirAngle(cursor, 0, 0.5), pi / 2, 0.1);
  EXPECT_NEAR(cut.GetMoveDirAngle(cursor, quarter, 0.5), 0, 0.1);
  EXPECT_NEAR(cut.GetMoveDirAngle(cursor, 2 * quarter, 0.5), -pi / 2, 0.1);
  // Straight down is pi as well as -pi, so only the absolute value can be compared.
  EXPECT_NEAR(std::abs(cut.GetMoveDirAngle(cursor, 3 * quarter, 0.5)), pi, 0.1);

  cut.RotateTo(top);
  EXPECT_EQ(cut.front()->GetT(), 35);
  EXPECT_EQ(cut.back()->GetSphereCenter(), cut.front()->GetSphereCenter());
  // The old seam's double goes and the new start gets one, so the number of positions stays 41.
  EXPECT_EQ(cut.size(), 41);
}

TEST(krCut, FlagsSwellRoundTheEndOfARing) {
  krCut line = MakeLine(11);
  (*std::next(line.begin(), 9))->isMarked = true;
  krCut ring = line;
  const auto getMarked = [](const krCut& cut) {
    std::vector<double> marked;
    for (const auto& p : cut)
      if (p->isMarked) marked.push_back(p->GetHeight());
    return marked;
  };
  // The copy above shares its positions with the line. Without a clone, swelling the line's flag
  // would mark the ring's positions, too.
  line = *line.Clone();
  line.SwellFlagByHeight(&krToolPosition::isMarked, 2.5);
  EXPECT_EQ(getMarked(line), (std::vector<double>{7, 8, 9, 10}));
  ring.SetClosed(true);
  // From 9 the flag reaches 2.5 both ways. On the line that ends at 10; on the ring 1 is used up
  // to the end, and the remaining 1.5 go on from the start over 0 and 1.
  ring.SwellFlagByHeight(&krToolPosition::isMarked, 2.5);
  EXPECT_EQ(getMarked(ring), (std::vector<double>{0, 1, 7, 8, 9, 10}));
}

TEST(krToolPositionCreator, TiltsAndDirectionsBelongTogether) {
  for (const bool tiltsLeft : {false, true}) {
    krToolPosition position = *MakePosition(0, 0);  // the hub's direction is x
    position.SetCutDir({3, 0, 1});                  // along z, partly up
    position.SetTiltLeft(tiltsLeft);
    position.SetLeadTilt(0.3);
    Creator().UpdateToolDir(position);
    EXPECT_NEAR(position.GetToolDir().z, std::sin(0.3), 1e-15);
    position.SetSideTilt(0.5);
    Creator().UpdateToolDir(position);
    // Seen along the cut, with the hub below, positive side tilts lean to the right.
    EXPECT_NEAR(position.GetToolDir().y, (tiltsLeft ? -1 : 1) * std::cos(0.3) * std::sin(0.5), 1e-15);

    // Cleared so that the tilts found next can only come from the tool's direction, which still
    // holds both.
    position.SetLeadTilt(0);
    position.SetSideTilt(0);
    Creator::UpdateToolDirReverse(position);
    EXPECT_NEAR(position.GetLeadTilt(), 0.3, 1e-9);
    EXPECT_NEAR(position.GetSideTilt(), 0.5, 1e-9);

    // The other way round the tool keeps its direction.
    krCut cut;
    cut.push_back(std::make_shared<krToolPosition>(position));
    // Reversing turns the cut's direction round, so the tilts have to change with it for the tool
    // to point the same way.
    krToolPosition reversed = *cut.Reverse()->front();
    Creator().UpdateToolDir(reversed);
    EXPECT_LT(cadcam::Distance(reversed.GetToolDir(), position.GetToolDir()), 1e-9);
  }
}

TEST(krToolPositionCreator, TheAxisStaysWithinItsLimits) {
  Creator creator;
  creator.SetAxisLimit(Creator::AxisLimit{{0, 0, 1}, 0.5, 1.2});
  // Without a tilt the tool is at pi / 2 to the axis, and the lead takes off from that. So 0 is
  // held at 1.2, 0.6 gives 0.97 and stays, and 1.5 is held at 0.5. With pi / 2 the tool would be
  // parallel to the axis and still has to come out at 0.5.
  for (const double lead : {0.0, 0.6, 1.5, pi / 2}) {
    krToolPosition position = *MakePosition(0, 0);
    position.SetCutDir({0, 0, 1});
    position.SetLeadTilt(lead);
    creator.UpdateToolDir(position);
    EXPECT_NEAR(std::acos(position.GetToolDir().z), std::clamp(pi / 2 - lead, 0.5, 1.2), 1e-9);
  }
}

TEST(krToolPositionCreator, BladePositionsRunRound) {
  // Positions go round after 4, and the shorter way is taken: from 3.8 to 0.2 it is 0.4 long, and
  // a quarter of it leads to 3.9. If either value is -1, the result is -1.
  EXPECT_NEAR(Creator::InterpolateBladePosition(3.8, 0.2, 0.25), 3.9, 1e-15);
  EXPECT_NEAR(Creator::InterpolateBladePosition(0.2, 3.8, 0.75), 3.9, 1e-15);
  EXPECT_EQ(Creator::InterpolateBladePosition(-1, 2, 0.5), -1);
  EXPECT_EQ(Creator::InterpolateBladePosition(2, -1, 0.5), -1);
}

TEST(krSlice, ReversingTurnsTheOrientationRound) {
  using Type = krSliceType;
  const struct {
    Type type;
    bool isCounterClockwise, isLeadingToTrailing;
    Type leadingToTrailing, trailingToLeading;
  } cases[] = {
      {Type::AllAroundClockwise, false, false, Type::RightToTrailing, Type::LeftToLeading},
      {Type::AllAroundCounterClockwise, true, false, Type::LeftToTrailing, Type::RightToLeading},
      {Type::LeftToTrailing, true, true, Type::LeftToTrailing, Type::LeftToLeading},
      {Type::LeftToLeading, false, false, Type::LeftToTrailing, Type::LeftToLeading},
      {Type::RightToTrailing, false, true, Type::RightToTrailing, Type::RightToLeading},
      {Type::RightToLeading, true, false, Type::RightToTrailing, Type::RightToLeading},
  };
  for (const auto& c : cases) {
    krSlice slice;
    slice.SetType(c.type);
    EXPECT_EQ(slice.IsCounterClockwise(), c.isCounterClockwise);
    EXPECT_EQ(slice.IsLeadingToTrailing(), c.isLeadingToTrailing);
    EXPECT_EQ(slice.Reverse()->IsClockwise(), c.isCounterClockwise);
    EXPECT_EQ(slice.Reverse()->IsLeft(), slice.IsLeft());
    // Slices all around have no side of their own, so their sense of rotation chooses one:
    // clockwise becomes right towards trailing and left towards leading. The others keep their
    // side.
    slice.SetLeadingToTrailing();
    EXPECT_EQ(slice.GetType(), c.leadingToTrailing);
    slice.SetType(c.type);
    slice.SetTrailingToLeading();
    EXPECT_EQ(slice.GetType(), c.trailingToLeading);
  }
}

TEST(krSlice, OnlyWhatTheStartReachesStays) {
  const struct {
    std::vector<std::pair<bool, bool>> cuts;  // complete start and end
    double gap;                               // between them
    size_t kept;
  } cases[] = {{{{true, true}}, 2, 1},
               {{{true, false}, {false, true}}, 2, 1},
               {{{true, false}, {false, true}}, 0.5, 2},
               {{{false, true}, {true, true}}, 0.5, 0},
               {{{true, true}, {true, false}}, 2, 2}};
  for (const auto& c : cases) {
    krSlice slice;
    for (const auto& [start, end] : c.cuts) {
      const double t = static_cast<double>(slice.size()) * (10 + c.gap);
      slice.push_back(std::make_shared<krCut>(start, end));
      for (const double place : {t, t + 10}) slice.back()->push_back(MakePosition(0, place));
    }
    // Gaps up to 1 can be crossed, wider ones only from a complete end to a complete start. If the
    // very first start is incomplete, nothing is reached and all cuts go.
    slice.RemoveUnreachableStuff(1);
    EXPECT_EQ(slice.size(), c.kept);
  }
}

// A torn cut leaves its ends, however short, and what is long between gaps.
TEST(krBlades, ErasesShortPiecesBetweenGaps) {
  krCut line = MakeLine(41);
  const auto at = [&](int t) { return std::next(line.begin(), t); };
  const auto slice = std::make_shared<krSlice>();
  // Taken from the back to the front, as the line loses its tail with each call and the indices
  // before it stay valid. This leaves 0 to 4, 17 to 19, 25 to 34 and 39 to 40.
  const auto last = line.RemoveRange(at(35), at(39), true), middle = line.RemoveRange(at(20), at(25), true),
             shred = line.RemoveRange(at(5), at(17), true);
  for (const auto& cut : {line.Clone(), shred, middle, last}) slice->push_back(cut);
  const auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  krBlades blades;
  blades.push_back(blade);
  // Only the piece from 17 to 19 is both shorter than 5 and between two gaps; the first and the
  // last are short as well, but are the cut's ends.
  blades.EraseShreds(5);
  std::vector<double> starts;
  for (const auto& cut : *slice) starts.push_back(cut->front()->GetT());
  EXPECT_EQ(starts, (std::vector<double>{0, 25, 39}));
}

}  // namespace
