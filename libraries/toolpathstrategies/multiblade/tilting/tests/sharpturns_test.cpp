/*
 * Checks how turns of the tool within a short way along a cut are measured, found and levelled.
 * The paths are made from formulas, so the angle between any two places is known beforehand.
 * GetSharpestTurn, HasSharpTurn and FindSharpTurn inspect a cut, while LevelSharpTurns changes its
 * tool directions in place. Closed cuts, whose last position repeats the first, need a look across
 * the seam.
 */
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// Along x, the tool turning by this angle evenly from 50 to 50.6.
krCut MakeCut(double degrees) {
  krCut cut;
  for (int i = 0; i <= 100; ++i) {
    // Steps of 1.25 up to 50, then six of 0.1 through the turn, then steps of 1. At i = 43, x is
    // 50.3 and the tool has turned by half the angle.
    const double x = i <= 40 ? 1.25 * i : i <= 46 ? 50 + 0.1 * (i - 40) : 50.6 + (i - 46);
    const double angle = degrees * mathdef::kDegToRad * std::clamp((x - 50) / 0.6, 0.0, 1.0);
    auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({x, 0, 0});
    position->SetHubDir({0, 0, 1});
    position->SetCutDir({1, 0, 0});
    position->SetTiltAround({1, 0, 0});
    position->SetToolDir({0, std::sin(angle), std::cos(angle)});
    cut.push_back(position);
  }
  return cut;
}

TEST(LevelSharpTurns, SpreadsThem) {
  constexpr double kShortWay = 1;
  // 5 degrees are below the limit checked here and must stay as they are. 30 degrees have to be
  // spread, but no further than 4 from the turn.
  for (const double degrees : {5, 30}) {
    krCut before = MakeCut(degrees), cut = MakeCut(degrees);
    LevelSharpTurns(kShortWay, cut);
    double sharpest = 0;
    for (auto from = cut.begin(), to = from; to != cut.end(); ++to) {
      while ((*to)->GetSphereCenter().x - (*from)->GetSphereCenter().x > kShortWay) ++from;
      // Rounding can lift the product of two equal directions above 1, for which acos has no
      // value.
      sharpest = std::max(sharpest, std::acos(std::min(1.0, (*from)->GetToolDir().Dot((*to)->GetToolDir()))));
    }
    EXPECT_LT(sharpest, 8 * mathdef::kDegToRad);
    for (auto old = before.begin(), now = cut.begin(); now != cut.end(); ++old, ++now) {
      const bool isFar = std::abs((*now)->GetSphereCenter().x - 50) > 4;
      if (degrees == 5 || isFar) {
        EXPECT_NEAR(cadcam::Distance((*old)->GetToolDir(), (*now)->GetToolDir()), 0, 1e-12);
      }
    }
  }
}

// Points are added to the path later, so a turn counts whatever lies between two positions.
TEST(SharpTurns, DontDependOnThePositions) {
  constexpr double kTurn = 9 * mathdef::kDegToRad;  // along one length
  // Most of these steps do not divide the length of 1, and two exceed it. At 0.55 a comparison of
  // mere positions would see one step, 4.95 degrees, instead of 9.
  for (const double step : {0.1, 0.55, 0.7, 0.95, 1.6, 4.0}) {
    krCut cut;
    for (double x = 0; x < 10; x += step) {
      auto position = std::make_shared<krToolPosition>();
      position->SetSphereCenter({x, 0, 0});
      position->SetToolDir({0, std::sin(kTurn * x), std::cos(kTurn * x)});
      cut.push_back(position);
    }
    EXPECT_NEAR(GetSharpestTurn(1, cut), kTurn, 1e-9) << step;
  }
}

// A cut ends in a hook, on which the tool turns back by 12 degrees.
TEST(SharpTurns, CountThoughTheToolTurnedTheOtherWayJustBefore) {
  krCut cut;
  for (int i = 0; i <= 45; ++i) {
    // The tool turns to 28 degrees at x = 4 and back to 16 at 4.5. Over the full last length, from
    // 24.5 degrees at 3.5, the difference is just 8.5, so shorter ways have to be compared too.
    const double angle = (i <= 40 ? 0.7 * i : 28 - 2.4 * (i - 40)) * mathdef::kDegToRad;
    auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({0.1 * i, 0, 0});
    position->SetToolDir({0, std::sin(angle), std::cos(angle)});
    cut.push_back(position);
  }
  EXPECT_NEAR(GetSharpestTurn(1, cut), 12 * mathdef::kDegToRad, 1e-9);
}

// Even where the tool turns on the spot.
TEST(SharpTurns, AreFoundOneByOne) {
  krCut cut;
  for (const double x : {0, 0, 5, 9, 9, 9, 18}) {
    auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({x, 0, 0});
    position->SetToolDir(cut.size() % 2 == 0 ? Point(0, 0, 1) : Point(0, 1, 0));
    cut.push_back(position);
  }
  // The turns are reported as heights, and AdvanceToHeight needs them to go on behind the last
  // one.
  cut.SetHeights();
  std::vector<double> ends;
  // The bound on the size ends the loop even if the search makes no progress.
  for (auto from = cut.begin(); ends.size() < 10; from = cut.AdvanceToHeight(from, ends.back())) {
    const auto turn = FindSharpTurn(1, cut, from);
    if (!turn) break;
    ends.push_back(turn->to);
  }
  EXPECT_EQ(ends, (std::vector<double>{0, 5, 9, 18}));
}

// A ring on which the tool leans over by 12 degrees, around so many positions behind the start.
krCut MakeRing(int count, double start) {
  krCut cut;
  for (int i = 0; i <= count; ++i) {
    const double place = 2 * mathdef::kPi * (i % count) / count;
    // The signed way along the ring of radius 10 from the middle of the turn, which lies start
    // positions behind the seam.
    const double way = 10 * mathdef::NormalizeAngleSigned(place - 2 * mathdef::kPi * start / count);
    // Slowly back on the other side.
    const double turn =
        std::clamp(way / 0.8, -0.5, 0.5) * std::min(1.0, (10 * mathdef::kPi - std::abs(way)) / 20);
    // From -0.4 to 0.4 along the way the tool goes from -6 to 6 degrees, thus 12 degrees within
    // 0.8.
    const double angle = 12 * mathdef::kDegToRad * turn;
    const Point out(std::cos(place), std::sin(place), 0), up(0, 0, 1);
    auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter(out * 10);
    position->SetHubDir(up);
    position->SetCutDir(up.Cross(out));
    position->SetTiltAround(up.Cross(out));
    position->SetToolDir(up * std::cos(angle) + out * std::sin(angle));
    cut.push_back(position);
  }
  return cut;
}

TEST(SharpTurns, AreSeenRoundTheEndOfClosedCuts) {
  constexpr double kShortWay = 1;
  struct Case {
    int count;
    double start;
    bool isSeenInOpenCut;
  };
  for (const Case& c :
       {Case{600, 0, false}, {600, 1, false}, {600, 6, true}, {600, -6, true}, {60, 0.5, true}}) {
    krCut closed = MakeRing(c.count, c.start), open = closed;
    open.pop_back();
    EXPECT_EQ(HasSharpTurn(kShortWay, open), c.isSeenInOpenCut);
    ASSERT_TRUE(HasSharpTurn(kShortWay, closed));

    LevelSharpTurns(kShortWay, closed);
    EXPECT_FALSE(HasSharpTurn(kShortWay, closed));
    // Both are the same place, so levelling must not leave a jump between them.
    EXPECT_NEAR(cadcam::Distance(closed.front()->GetToolDir(), closed.back()->GetToolDir()), 0, 1e-12);
  }
}

}  // namespace
