#include "toolpathstrategies/multiblade/swarf/findrulings.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "meshtools/silhouettes/tests/testwheel.h"

namespace {

using Point = krSwarfFlank::Point;

// A flank 100 long leans by 45 degrees. On its last 20 the fillets meet in a groove that stands up; or it is
// bent as deeply all along.
TEST(FindRulings, LeaveOutGroovesAtTheEndsOfFlanks) {
  for (const double bend : {0.0, 4.0}) {
    SCOPED_TRACE(bend);
    const auto getPlace = [&](uint32_t x, uint32_t row) {
      const double up = row / 10.0, bulge = 4 * up * (1 - up);
      if (x > 45 && x < 50) return Point(x, 10 * up + 4 * bulge, 10 * up);  // a dent doesn't make it bent
      if (x > 80 && bend == 0) return Point(x, 10 * up * (100 - x) / 20 + 4 * bulge, 10 * up);
      return Point(x, 10 * up + bend * bulge, 10 * up);
    };
    krBladeRail lower{{}, [](const Point& p) { return p.x; }}, upper = lower;
    for (uint32_t x = 0; x <= 100; ++x) {
      lower.points.push_back(getPlace(x, 0));
      upper.points.push_back(getPlace(x, 10));
    }
    const auto rulings =
        FindRulings({meshtools::test::MakeGrid(101, 11, false, getPlace)}, lower, upper, 2, true);
    const Point direction = rulings.FindNearest({99, 0, 1}).direction;
    EXPECT_NEAR(std::atan2(direction.y, direction.z) / mathdef::kDegToRad, 45, 8);
    EXPECT_NEAR(rulings.GetLines().back().foot.x, bend == 0 ? 80 : 100, 5);
  }
}

// A thin blade leans by 55 degrees. From some place on, fillets leave but a strip of its lower flank.
TEST(FindRulings, LeanAsTheOtherFlankWhereFilletsLeaveAStrip) {
  const Point line = Point(15, 15, 15), across = Point(0, -3, 3);
  const auto getPlace = [&](double x, double up) { return Point(x, 0, 0) + line * up; };
  const auto getBelow = [&](uint32_t x, uint32_t row) {
    const double fillet = 0.48 * std::clamp((x - 60.0) / 20, 0.0, 1.0);
    return getPlace(x, fillet + (1 - 2 * fillet) * row / 10) - across;
  };
  krBladeRail lower{{}, [](const Point& p) { return p.x - (p.y + p.z) / 2; }}, upper = lower;
  for (uint32_t x = 0; x <= 100; ++x) {
    lower.points.push_back(getPlace(x, 0));
    upper.points.push_back(getPlace(x, 1));
  }
  for (uint32_t x = 101; x-- > 0;) {
    lower.points.push_back(getBelow(x, 0));
    upper.points.push_back(getBelow(x, 10));
  }
  const auto makePlace = [&](uint32_t x, uint32_t row) { return getPlace(x, row / 10.0); };
  const auto rulings = FindRulings({meshtools::test::MakeGrid(101, 11, false, makePlace),
                                    meshtools::test::MakeGrid(101, 11, false, getBelow)},
                                   lower, upper, 2, true);
  for (const uint32_t x : {80, 90}) {
    const Point direction = rulings.FindNearest(getBelow(x, 5) - across.Normalized() * 2).direction;
    EXPECT_GT(direction.Dot(line.Normalized()), std::cos(10 * mathdef::kDegToRad)) << x;
  }
}

// Along the first half of an upright flank the foot goes up and down, as the triangles of a fillet left it.
TEST(FindRulings, ArentAskewAboveARaggedFoot) {
  const auto getPlace = [](uint32_t x, uint32_t row) { return Point(x, 0, 20.0 * row); };
  krBladeRail lower{{}, [](const Point& p) { return p.x; }}, upper = lower;
  for (uint32_t x = 0; x <= 100; ++x) {
    lower.points.emplace_back(x, 0, x < 50 ? x % 2 : 0);
    upper.points.push_back(getPlace(x, 1));
  }
  const auto rulings =
      FindRulings({meshtools::test::MakeGrid(101, 2, false, getPlace)}, lower, upper, 2, false);
  EXPECT_NEAR(rulings.FindNearest({50, 2, 10}).direction.x, 0, 0.03);
}

// The straight lines of a twisted flank get ahead along its top, and back again at the end.
TEST(FindRulings, LieAlongATwistedFlank) {
  const auto getPlace = [](double x, double up) {
    return Point(x + up * 0.2 * x * (1 - x / 100), up * 0.4 * (x - 50), 20 * up);
  };
  krBladeRail lower{{}, [](const Point& p) { return p.x; }}, upper = lower;
  for (uint32_t x = 0; x <= 100; ++x) {
    lower.points.push_back(getPlace(x, 0));
    upper.points.push_back(getPlace(x, 1));
  }
  const auto makePlace = [&](uint32_t x, uint32_t row) { return getPlace(x, row / 10.0); };
  const auto rulings =
      FindRulings({meshtools::test::MakeGrid(101, 11, false, makePlace)}, lower, upper, 2, false);
  for (const double x : {20, 50, 80}) {
    const Point line = (getPlace(x, 1) - getPlace(x, 0)).Normalized();
    EXPECT_GT(rulings.FindNearest(getPlace(x, 0.5)).direction.Dot(line), std::cos(3 * mathdef::kDegToRad))
        << x;
  }
}

// The foot of a bent, upright flank begins behind its top.
TEST(FindRulings, DontTurnToolsBackAndForthAlongBentFlanks) {
  constexpr double kRadius = 60, kToolRadius = 3;
  const auto getPlace = [](double degrees, double radius, double height) {
    const double angle = degrees * mathdef::kDegToRad;
    return Point(radius * std::cos(angle), radius * std::sin(angle), height);
  };
  const auto makePlace = [&](uint32_t degrees, uint32_t row) {
    return getPlace(degrees, kRadius, 12.0 * row);
  };
  krBladeRail lower{{}, [](const Point& p) { return kRadius * std::atan2(p.y, p.x); }}, upper = lower;
  for (uint32_t degrees = 0; degrees <= 90; ++degrees) {
    if (degrees >= 5) lower.points.push_back(makePlace(degrees, 0));
    upper.points.push_back(makePlace(degrees, 1));
  }
  const auto rulings =
      FindRulings({meshtools::test::MakeGrid(91, 2, false, makePlace)}, lower, upper, kToolRadius, false);
  const auto getTurn = [&](double from, double to) {
    const auto getDirection = [&](double degrees) {
      return rulings.FindNearest(getPlace(degrees, kRadius + kToolRadius, 6)).direction;
    };
    return mathdef::GetAngle3d(getDirection(from), getDirection(to)) / mathdef::kDegToRad;
  };
  constexpr double kNear = 3;  // some 3 mm
  for (double i = 10; i <= 80; i += 0.25)
    EXPECT_LT(getTurn(i - kNear, i) + getTurn(i, i + kNear) - getTurn(i - kNear, i + kNear), 0.1) << i;
}

// A twisted flank with the last rest of a fillet at its foot.
TEST(FindRulings, ArentMuchAskewAboveRestsOfFillets) {
  const auto getPlace = [](uint32_t x, uint32_t row) {
    const double up = row / 20.0, rest = 1.4 * std::max(0.0, 1 - 5 * up);
    return Point(x, up * 0.3 * (x - 50.0) + rest, 20 * up);
  };
  krBladeRail lower{{}, [](const Point& p) { return p.x; }}, upper = lower;
  for (uint32_t x = 0; x <= 100; ++x) {
    lower.points.push_back(getPlace(x, 0));
    upper.points.push_back(getPlace(x, 20));
  }
  const auto rulings =
      FindRulings({meshtools::test::MakeGrid(101, 21, false, getPlace)}, lower, upper, 2, false);
  for (const double x : {30, 50, 70}) {
    const double askew = std::asin(rulings.FindNearest({x, 0, 10}).direction.x);
    EXPECT_LT(std::abs(askew), 21 * mathdef::kDegToRad) << x << ' ' << askew / mathdef::kDegToRad;
  }
}

// An upright flank still has the upper part of its fillet.
constexpr double kFillet = 7, kRest = 2, kHeight = 9;
Point GetPlace(uint32_t x, uint32_t row) {
  const double up = kRest + (kHeight - kRest) * row / 40, below = std::max(0.0, kFillet - up);
  return Point(x, kFillet - std::sqrt(kFillet * kFillet - below * below), up);
}

// The lower rail lies on the fillet's foot, and from some place on so near the flank that lines begin where
// the flank does.
RotConfSpace::krBladeRulings FindRulingsAboveFillet(uint32_t end) {
  krBladeRail lower{{}, [](const Point& p) { return p.x; }}, upper = lower;
  for (uint32_t x = 0; x <= 100; ++x) {
    lower.points.push_back(x < end ? Point(x, kFillet, 0) : GetPlace(x, 0));
    upper.points.push_back(GetPlace(x, 40));
  }
  const meshtools::krMeshes flank{meshtools::test::MakeGrid(101, 41, false, GetPlace)};
  return FindRulings(flank, lower, upper, 2, false, true);
}

double GetLean(const RotConfSpace::krBladeRulings& rulings, double x) {
  return std::abs(std::asin(rulings.FindNearest({x, 2, 5}).direction.y));
}

TEST(FindRulings, BeginAboveRestsOfFillets) {
  EXPECT_LT(GetLean(FindRulingsAboveFillet(101), 50), 8 * mathdef::kDegToRad);
}

TEST(FindRulings, TurnGentlyWhereRestsOfFilletsEnd) {
  const auto rulings = FindRulingsAboveFillet(50);
  for (double x = 40; x < 60; ++x)
    EXPECT_LT(std::abs(GetLean(rulings, x + 1) - GetLean(rulings, x)), 1.5 * mathdef::kDegToRad);
}

}  // namespace
