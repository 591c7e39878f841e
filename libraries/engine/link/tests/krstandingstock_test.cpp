#include "engine/link/krstandingstock.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;
using Vector = CIntersectionPoint::Vector;

constexpr double kMillRadius = 5, kLength = 20, kBarHeight = 40, kFloor = 28;

// A round bar on the z axis that widens downwards.
double GetBarRadius(double z) {
  return z < 0 || z > kBarHeight ? 0 : 70 - 0.5 * z;
}

krTurnedBlank MakeWideningBar() {
  return {
      {Point(), Point(0, 0, 1)},
      cadcam::kr2dPolyLine<double>(
          {{0, 0}, {GetBarRadius(0), 0}, {GetBarRadius(kBarHeight), kBarHeight}, {0, kBarHeight}, {0, 0}})};
}

struct Mill {
  double corner = kMillRadius;
  double taper = 0;  // in degrees; its corner is a ball then

  krToolOutline GetOutline() const {
    cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
    dimensions.fluteLength = dimensions.shoulderLength = kLength;
    using Mill = misc::krAutoPointer<cadcam::krTool>;
    if (taper > 0)
      return krToolOutline(C5AxisTool(Mill(misc::MakeAutoPointer<cadcam::krTaperMill>(
          dimensions, cadcam::krTaperedTool::Taper{taper, 0, cadcam::krCornerRadiusType::Full}))));
    return krToolOutline(C5AxisTool(Mill(misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, corner))));
  }

  // How deep the point lies in a mill that stands at the tip; negative outside.
  double GetDepth(const Point& tip, const Point& axis, const Point& p) const {
    const double height = (p - tip).Dot(axis), across = (p - tip - axis * height).Length();
    if (height < 0 || height > kLength) return -1;
    const double beside = across - (kMillRadius - corner), above = height - corner;
    const double angle = taper * mathdef::kDegToRad, sine = std::sin(angle), cosine = std::cos(angle);
    if (beside > 0 && beside * sine + above * cosine < 0) return corner - std::hypot(beside, above);
    return std::min(height, corner - beside * cosine + above * sine);
  }
};

// One cut along x took the slot, unless it goes another way.
krStandingStock MakeSlottedBar(const Mill& mill,
                               const std::vector<Point>& way = {{-80, 0, kFloor}, {80, 0, kFloor}}) {
  const auto slot = misc::MakeAutoPointer<CContour>();
  for (const Point& p : way) slot->AddTail({p, {0, 0, 1}});
  TPCuts cuts;
  cuts.GetPassList().emplace_back().GetSliceList().emplace_back().GetContList().push_back(slot);
  return {krBlankMap(MakeWideningBar()), mill.GetOutline(), cuts};
}

// Against a cloud of points from which the slot's cutter has taken all that it meets.
TEST(krStandingStock, ToolsStopAboveWhatEarlierCutsLeft) {
  const struct {
    const char* name;
    Point start;
    double lean;  // to the side of the slot, in degrees
    size_t cutsDone;
    Mill mill;
  } cases[] = {
      {"in the slot", {10, 0, kFloor - 8}, 0, 1, {}},
      {"before the slot is cut", {10, 0, kFloor - 8}, 0, 0, {}},
      {"beside the slot", {10, 20, kFloor - 8}, 0, 1, {}},
      {"over the slot's wall", {10, 0, kFloor - 8}, 40, 1, {}},
      {"half beside the slot", {10, 6, kFloor - 8}, 5, 1, {}},
      {"from beside the bar", {60, 0, 15}, 0, 1, {}},
      {"a flat tip in the slot", {10, 0, kFloor - 8}, 0, 1, {1}},
      {"a flat tip over the slot's wall", {10, 0, kFloor - 8}, 30, 1, {1}},
      {"a tapered mill in the slot", {10, 0, kFloor - 8}, 0, 1, {kMillRadius, 10}},
      {"only a tapered mill's upper end meets the bar", {0, -76.7, 0}, 26.6, 1, {kMillRadius, 10}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const krStandingStock stock = MakeSlottedBar(c.mill);
    const double angle = c.lean * mathdef::kDegToRad;
    const Point axis(0, std::sin(angle), std::cos(angle));
    double expected = 0;  // where the tool has got as deep as what doesn't count
    const double grain = 1, shallow = 0.04 * kMillRadius;
    for (double z = 0; z <= kBarHeight; z += grain) {
      for (double y = -70; y <= 45; y += grain) {
        for (double x = c.start.x - 7; x <= c.start.x + 7; x += grain) {
          const Point p(x, y, z);
          if (std::hypot(x, y) >= GetBarRadius(z)) continue;
          if (c.cutsDone > 0 && c.mill.GetDepth({x, 0, kFloor}, {0, 0, 1}, p) > -shallow / 2) continue;
          for (double height = 60; height > expected; height -= 0.5) {
            if (c.mill.GetDepth(c.start + axis * height, axis, p) > shallow) expected = height;
          }
        }
      }
    }
    const double height = stock.GetHeight(
        [&](double above) { return CIntersectionPoint(c.start + axis * above, Vector(axis)); }, c.cutsDone, 0,
        60);
    EXPECT_GT(height, expected - 0.5);
    EXPECT_LT(height, expected + 0.25 * kMillRadius + 2.5);
  }
}

// The edge between a bar's top and its side touches a ball anywhere between the places that are looked at.
TEST(krStandingStock, BallsStopAboveTheRimOfABar) {
  const krStandingStock stock = MakeSlottedBar({});
  const krTurnedBlank bar = MakeWideningBar();
  double deepest = 0;
  for (double lean = 5; lean <= 85; lean += 5) {
    const double angle = lean * mathdef::kDegToRad;
    const Point axis(std::sin(angle), 0, std::cos(angle)), aside(std::cos(angle), 0, -std::sin(angle));
    for (double beside = -4; beside <= 4.5; beside += 0.5) {
      const Point start = Point(GetBarRadius(kBarHeight), 0, kBarHeight) + aside * beside - axis * 15;
      const auto goUp = [&](double above) { return CIntersectionPoint(start + axis * above, Vector(axis)); };
      const Point center = start + axis * (stock.GetHeight(goUp, 0, 0, 40) + kMillRadius);
      deepest = std::max(deepest, kMillRadius - bar.GetDistance(bar.space.ToProfile(center)));
    }
  }
  EXPECT_LT(deepest, 0.05 * kMillRadius);
}

TEST(krStandingStock, ToolsFitIntoTheirSlotsAndDontScrapeAlongTheWalls) {
  const krStandingStock stock = MakeSlottedBar({1});
  const auto getHeight = [&](double aside) {
    const auto goUp = [&](double above) {
      return CIntersectionPoint({10, aside, kFloor + above}, {0, 0, 1});
    };
    return stock.GetHeight(goUp, 1, 0, 60);
  };
  EXPECT_EQ(0, getHeight(0));
  EXPECT_NEAR(getHeight(0.04 * kMillRadius), kBarHeight - kFloor, 1);
}

// Cuts went round a pin of 3 mm.
TEST(krStandingStock, FlatTipsStopAboveWhatStandsBelowThem) {
  std::vector<Point> round;
  for (int degrees = 0; degrees <= 360; degrees += 5) {
    const double angle = degrees * mathdef::kDegToRad, way = kMillRadius + 1.5;
    round.emplace_back(way * std::cos(angle), way * std::sin(angle), kFloor);
  }
  for (const double corner : {0.0, 1.0}) {
    const krStandingStock stock = MakeSlottedBar({corner}, round);
    for (const double beside : {0.0, 1.0, 2.3}) {
      const auto goUp = [&](double above) {
        return CIntersectionPoint({beside, 0, kFloor + above}, {0, 0, 1});
      };
      EXPECT_NEAR(stock.GetHeight(goUp, 1, 0, 60), kBarHeight - kFloor, 1) << corner << ' ' << beside;
    }
  }
}

// However close the corner lies behind the place before.
TEST(krStandingStock, ToolsFitIntoTheCornersOfTheirCuts) {
  for (const double last : {0.05, 0.15, 0.5, 0.8, 1.2}) {
    const Point corner(10 + last, 0, kFloor);
    const krStandingStock stock = MakeSlottedBar({1}, {{10, 0, kFloor}, corner, {10 + last, -60, kFloor}});
    const auto goUp = [&](double above) {
      return CIntersectionPoint(corner + Point(0, 0, above), {0, 0, 1});
    };
    EXPECT_EQ(stock.GetHeight(goUp, 1, 0, 60), 0) << last;
  }
}

// The mill stands beside the bar, and the arbor above it over the bar's upper rim.
TEST(krStandingStock, ArborsStopAboveWhatStandsBesideTheMill) {
  cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
  dimensions.fluteLength = dimensions.shoulderLength = kLength;
  dimensions.arbor = cadcam::CreateCylindricalArbor(60, 30, dimensions.units);
  const C5AxisTool tool(
      misc::krAutoPointer<cadcam::krTool>(misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, 1)));
  const krTurnedBlank blank{
      {Point(), Point(0, 0, 1)},
      cadcam::kr2dPolyLine<double>(
          {{0, 0}, {GetBarRadius(0), 0}, {GetBarRadius(kBarHeight), kBarHeight}, {0, kBarHeight}, {0, 0}})};
  const krStandingStock stock(krBlankMap(blank), krToolOutline(tool), {});
  constexpr double kTip = 10;
  const auto goUp = [](double above) { return CIntersectionPoint({75, 0, kTip + above}, {0, 0, 1}); };
  EXPECT_NEAR(stock.GetHeight(goUp, 0, 0, 40), kBarHeight - kTip - kLength, 1);
}

// Moves to a side and turns, on which also the flutes may touch.
TEST(krStandingStock, ToolsThatLeaveTheirAxisMeetWhatStandsBesideThem) {
  const struct {
    const char* name;
    Point from, to;
    double lean;  // at the end, to the side of the slot, in degrees
    size_t cutsDone;
    bool isInWay;
  } cases[] = {
      {"along the slot", {0, 0, kFloor + 1}, {20, 0, kFloor + 1}, 0, 1, false},
      {"before the slot is cut", {0, 0, kFloor + 1}, {20, 0, kFloor + 1}, 0, 0, true},
      {"through the slot's wall", {0, 0, kFloor + 1}, {0, 20, kFloor + 1}, 0, 1, true},
      {"leans against the wall", {0, 0, kFloor + 1}, {0, 0, kFloor + 1}, 60, 1, true},
      {"above the bar", {0, 0, kBarHeight + 1}, {0, 30, kBarHeight + 1}, 30, 1, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const double angle = c.lean * mathdef::kDegToRad;
    EXPECT_EQ(c.isInWay,
              MakeSlottedBar({}).IsInWay(
                  {{c.from, {0, 0, 1}}, {c.to, Vector(Point(0, std::sin(angle), std::cos(angle)))}},
                  c.cutsDone, true));
  }
}

}  // namespace
