/*
 * Checks the rounds that MillDownToTips makes to bring a turned bar down to the blades' tips. Most
 * tests fill a half plane through the wheel's axis with sample points, let TakeOut erase those
 * that the tool covers at each point of each round, and then look at what still stands. Others
 * read heights, slopes and distances from the rounds themselves. The isFree callback stands for
 * collision checks: it accepts all rounds, or refuses those that enter a closed band.
 */
#include "toolpathstrategies/multiblade/output/milldowntotips.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;
using Point = CIntersectionPoint::Point;

// The tools get their size from MakeDimensions, which takes none of these numbers. kToolRadius and
// kFlutes have to agree with it, or TakeOut and the limits below describe another tool.
constexpr double kToolRadius = 5, kFlutes = 20, kBarRadius = 75, kLowest = 2;
// Tips on a quarter of a circle round this place: air comes in along the axis and leaves outwards.
constexpr double kMiddle = 70, kTipRadius = 40;

// Height above the tips, counted towards the middle of their circle: (70, 32) is 38 from the
// middle and thus 2 high. Within the blades it is negative. It holds only where radius and height
// are both below kMiddle.
double GetHeight(double radius, double height) {
  return kTipRadius - std::hypot(radius - kMiddle, height - kMiddle);
}

krTurnedBlank MakeBar(double low, double high, double radius = kBarRadius) {
  return {{{0, 0, 0}, {0, 0, 1}},
          cadcam::kr2dPolyLine<double>({{0, low}, {radius, low}, {radius, high}, {0, high}, {0, low}})};
}

misc::krAutoPointer<krContour> MakeTips() {
  std::vector<krContour::Point> points;
  for (int degrees = 0; degrees <= 90; ++degrees) {
    const double angle = degrees * mathdef::kDegToRad;
    points.emplace_back(kMiddle - kTipRadius * std::sin(angle), kMiddle - kTipRadius * std::cos(angle));
  }
  return krContour::FromPoints(points);
}

// Of what stands in a plane through the axis, in radius and height.
void TakeOut(const CIntersectionPoint& place, const krToolOutline& tool,
             std::vector<krContour::Point>& standing) {
  // Turns the tool about the wheel's axis into the plane of the samples: radius and height stay,
  // the angle is dropped, and axisR is the radial part of the tool's axis. The place must be off
  // the wheel's axis, as r divides.
  const double r = std::hypot(place.position.x, place.position.y);
  const double axisR = (place.toolAxis.x * place.position.x + place.toolAxis.y * place.position.y) / r;
  // Splits the way from the tip to the sample into a part along the tool's axis and one across it.
  // With an upright tool these are p.y - z and |p.x - r|.
  std::erase_if(standing, [&](const krContour::Point& p) {
    const double height = (p.x - r) * axisR + (p.y - place.position.z) * place.toolAxis.z;
    const double aside = std::abs((p.x - r) * place.toolAxis.z - (p.y - place.position.z) * axisR);
    return height >= 0 && height <= kFlutes && aside <= tool.GetRadius(height);
  });
}

TEST(MillDownToTips, TakesWhatStandsAboveThemAndNoMore) {
  const auto flat = misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions());
  const auto ball = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions());
  const struct {
    const char* name;
    misc::krAutoPointer<cadcam::krTool> tool;
    double greatestTilt;
  } cases[] = {{"ball", ball, 180}, {"flat tip", flat, 180}, {"limited axis", flat, 70}};
  const krTurnedBlank bar = MakeBar(0, 75);
  const auto tips = MakeTips();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const krToolOutline outline{C5AxisTool(c.tool)};
    const krRoundsOptions options{.depth = 8,
                                  .stepover = 4,
                                  .lowest = kLowest,
                                  .beyondTrailingEdge = kToolRadius,
                                  .beyondLeadingEdge = kToolRadius,
                                  .tolerance = 0.05,
                                  .maxTurn = 0.1,
                                  .greatestTilt = c.greatestTilt * mathdef::kDegToRad};
    std::vector<krContour::Point> standing;  // where the tool passes at y = 0
    for (double r = 31; r < kBarRadius; r += 2) {
      for (double z = 31; z < 75; z += 2) {
        // Samples begin 2.5 above the allowance, at 4.5, so that low ridges between neighbouring
        // rounds don't count as left over.
        if (r < kMiddle && z < kMiddle && GetHeight(r, z) > kLowest + kToolRadius / 2)
          standing.emplace_back(r, z);
      }
    }
    // With hardly any samples the final check for none left would pass without showing anything.
    ASSERT_GT(standing.size(), 200);
    const auto isFree = [](const CContour&) { return true; };
    for (const auto& round : MillDownToTips(bar, *tips, outline, options, isFree)) {
      for (const CIntersectionPoint& point : round->points) {
        const Point axis(point.toolAxis);
        EXPECT_LE(mathdef::GetAngle3d(axis, Point(0, 0, 1)), options.greatestTilt + 1e-9);
        const double r = std::hypot(point.position.x, point.position.y);
        const double axisR = (axis.x * point.position.x + axis.y * point.position.y) / r;
        // All round the tip: along the profile it bends up at both sides.
        const double corner = outline.GetCornerRadius(), foot = kToolRadius - corner;
        // The corner's circle has its centre foot beside the axis and corner above the tip.
        // GetHeight is a distance, so taking corner off the centre's height gives the circle's
        // lowest point above the tips. If corner equals the tool's radius, foot is 0 and both
        // sides coincide.
        for (const double side : {-foot, foot}) {
          const double atR = r + axisR * corner + axis.z * side,
                       atZ = point.position.z + axis.z * corner - axisR * side;
          if (atR >= kMiddle || atZ >= kMiddle) continue;
          ASSERT_GE(GetHeight(atR, atZ) - corner, kLowest - 0.05);
        }
        TakeOut(point, outline, standing);
      }
    }
    EXPECT_EQ(standing.size(), 0);
  }
}

// Where tools come along the axis nothing holds the bar: cuts needn't go on beyond the blades' edges.
TEST(MillDownToTips, LeavesNoRimRoundTheWheelAndNoneInFrontOfItsInlet) {
  constexpr double kWidest = 85, kTop = 95, kBladeTop = 82;  // the inlet's edge rises towards the hub
  const krTurnedBlank bar = MakeBar(0, kTop, kWidest);
  const auto tips = MakeTips();
  const krToolOutline outline{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions()))};
  const cadcam::kr2dPolyLine<double> hub({{20, 75}, {70, 20}});
  const krRoundsOptions options{
      .depth = 8,
      .stepover = 4,
      .lowest = kLowest,
      .tolerance = 0.05,
      .maxTurn = 0.1,
      .front = FindFront(
          *tips, cadcam::kr2dPolyLine<double>({{70, 20}, {70, 30}, {30, 70}, {20, kBladeTop}, {70, 20}}), hub,
          bar, {.toolRadius = kToolRadius})};
  ASSERT_TRUE(options.front);
  std::vector<krContour::Point> standing;
  for (double r = 30 + kLowest + 2; r < kWidest; r += 2) {
    for (double z = 30 + kLowest + 2; z < kTop; z += 2) {
      // Keeps only what lies outside the quarter circle: the rim beyond radius 70 and the block in
      // front of the inlet.
      if (r >= kMiddle || z >= kMiddle) standing.emplace_back(r, z);
    }
  }
  const auto isFree = [](const CContour&) { return true; };
  for (const auto& round : MillDownToTips(bar, *tips, outline, options, isFree)) {
    for (const CIntersectionPoint& point : round->points) {
      // The tips are lowest at (70, 30), so with the allowance no tool tip belongs below 32.
      EXPECT_GE(point.position.z, 30 + kLowest - 0.2);
      TakeOut(point, outline, standing);
    }
  }
  EXPECT_EQ(standing.size(), 0);
}

// Within the blades the hub has room for small circles only: a single turn would lead down at 18 degrees.
TEST(MillDownToTips, SinksInAsFlatlyOnSmallCircles) {
  const krToolOutline outline{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()))};
  const krTurnedBlank bar = MakeBar(0, 20, 60);
  const auto tips = krContour::FromPoints({{60, 16}, {10, 16}});
  // The blades begin at radius 10, which leaves the axis of a tool of radius 5 a circle of radius
  // 5 at most. That is 31 of path a turn, so at a slope of 0.1 it sinks about 3 a turn and needs
  // several turns for a depth of 8.
  const cadcam::kr2dPolyLine<double> blades({{10, 0}, {60, 0}, {60, 16}, {10, 16}, {10, 0}});
  const krRoundsOptions options{
      .depth = 8,
      .stepover = 4,
      .tolerance = 0.01,
      .maxTurn = 0.1,
      .front = FindFront(*tips, blades, cadcam::kr2dPolyLine<double>({{0, 0}, {60, 0}}), bar,
                         {.toolRadius = kToolRadius})};
  double lowest = 1e308, steepest = 0;
  const auto isFree = [](const CContour&) { return true; };
  for (const auto& round : MillDownToTips(bar, *tips, outline, options, isFree)) {
    // Starts afresh with each round, so the way from one round to the next isn't taken for a
    // slope.
    const CIntersectionPoint* last = nullptr;
    for (const CIntersectionPoint& point : round->points) {
      lowest = std::min(lowest, point.position.z);
      if (last) {
        const Point way = point.position - last->position;
        // Fall per length sideways; climbs are negative and don't count. A straight plunge divides
        // by 0 and gives infinity, which breaks the upper limit below.
        steepest = std::max(steepest, -way.z / std::hypot(way.x, way.y));
      }
      last = &point;
    }
  }
  EXPECT_NEAR(lowest, 0, 1e-9);
  // Shows that the tool does come down on a slope; without this, rounds that never sink would pass
  // the upper limit.
  EXPECT_GT(steepest, 0.01);
  EXPECT_LT(steepest, 0.101);
}

// Finishing mills go at rapid there, and bars that stand out farther are fed through from there on.
TEST(MillDownToTips, TakesAllWithinTheToolsRadiusOfTheLastEdge) {
  constexpr double kTips = 50, kBar = 75;
  const krToolOutline outline{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()))};
  // One length is a multiple of the stepover of 4, the others leave 1, 2 and 3 over, so the last
  // round can't fit by luck.
  for (const double length : {40.0, 41.0, 42.0, 43.0}) {
    SCOPED_TRACE(length);
    const auto tips = krContour::FromPoints({{kTips, 0}, {kTips, length}});
    const krRoundsOptions options{
        .depth = 8, .stepover = 4, .lowest = kLowest, .tolerance = 0.05, .maxTurn = 0.1};
    std::vector<krContour::Point> standing;
    for (double r = kTips + kLowest + 1; r < kBar; ++r) {
      for (double z = -0.95 * kToolRadius; z < length + 0.95 * kToolRadius; z += 0.5)
        standing.emplace_back(r, z);
    }
    const auto isFree = [](const CContour&) { return true; };
    for (const auto& round : MillDownToTips(MakeBar(-20, length + 20), *tips, outline, options, isFree)) {
      for (const CIntersectionPoint& point : round->points) TakeOut(point, outline, standing);
    }
    EXPECT_EQ(standing.size(), 0);
  }
}

// The chuck holds what is left of the bar beyond the wheel.
TEST(MillDownToTips, StaysAtTheWheelAndOffClamps) {
  const krToolOutline outline{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()))};
  const auto tips = krContour::FromPoints({{50, 0}, {50, 20}, {50, 40}});  // air passes along the axis
  const krRoundsOptions options{.depth = 8,
                                .stepover = 4,
                                .lowest = kLowest,
                                .beyondTrailingEdge = 3,
                                .beyondLeadingEdge = 6,
                                .tolerance = 0.05,
                                .maxTurn = 0.1};
  // Closes the heights from 15 to 25 to every round, as a clamp would.
  const auto isFree = [](const CContour& round) {
    return std::ranges::none_of(
        round.points, [](const CIntersectionPoint& point) { return std::abs(point.position.z - 20) <= 5; });
  };
  double low = 1e308, high = -1e308;
  size_t count = 0;
  for (const auto& round : MillDownToTips(MakeBar(-100, 200), *tips, outline, options, isFree)) {
    for (const CIntersectionPoint& point : round->points) {
      const double z = point.position.z;
      low = std::min(low, z);
      high = std::max(high, z);
      EXPECT_GT(std::abs(z - 20), 5);
      ++count;
    }
  }
  // Refused rounds must not cost the rest: the wheel on both sides of the clamp is still milled.
  EXPECT_GT(count, 1000);
  // The first tip is at the trailing edge, so rounds begin at 0 - 3, and the leading edge allows
  // up to 40 + 6. The bar itself goes on to -100 and 200.
  EXPECT_NEAR(low, -3, 1e-9);
  EXPECT_LE(high, 46);
  EXPECT_GT(high, 41);
}

// Into what stands out below them, such as the lip of a shroud, the tool would sink on its way down.
TEST(MillDownToTips, ComesDownWhereTheWayIsFree) {
  const krToolOutline outline{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()))};
  const auto tips = krContour::FromPoints({{50, 0}, {50, 40}});
  const krRoundsOptions options{
      .depth = 8, .stepover = 4, .lowest = kLowest, .tolerance = 0.05, .maxTurn = 0.1};
  const auto isFree = [](const CContour& round) {
    return std::ranges::none_of(round.points, [](const CIntersectionPoint& point) {
      return std::abs(std::hypot(point.position.x, point.position.y) - 64) < 2;
    });
  };
  const auto rounds = MillDownToTips(MakeBar(-20, 60), *tips, outline, options, isFree);
  EXPECT_FALSE(rounds.empty());
  // Puts the finished rounds to isFree once more: a way down with a point between the radii 62 and
  // 66 would show here.
  for (const auto& round : rounds) EXPECT_TRUE(isFree(*round));
}

// Cuts in channels leave all that stands on the blades. Blanks that were turned to the tips, or nearly so,
// have nothing there that is worth a round, and between the rounds of balls ridges stay that are 2 high here.
TEST(MillDownToTips, TakesPartsOfALayer) {
  constexpr double kTips = 50, kLength = 40;
  const krToolOutline flat{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()))};
  const krToolOutline ball{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions()))};
  const auto tips = krContour::FromPoints({{kTips, 0}, {kTips, kLength}});
  const krRoundsOptions options{
      .depth = 8, .stepover = 8, .lowest = kLowest, .tolerance = 0.05, .maxTurn = 0.1};
  // Each case gives how far the blank stands above the tips and what may stay. With the flat tool
  // 0.5 above the allowance isn't worth a round, but 1.5 is. For the ball 1.5 is less than its
  // ridges, 5 - sqrt(25 - 16) = 2 at a stepover of 8, so 3.5 stays and 5 is cut.
  const struct {
    const krToolOutline& tool;
    double above, left;
  } cases[] = {{flat, 0, 0},        {flat, 2.5, 2.5}, {flat, 3.5, kLowest}, {flat, 9.9, kLowest},
               {flat, 11, kLowest}, {ball, 3.5, 3.5}, {ball, 5, kLowest}};
  for (const auto& [tool, above, left] : cases) {
    SCOPED_TRACE(above);
    std::vector<krContour::Point> standing;
    for (double height = 0; height <= above; height += 0.1)
      standing.emplace_back(kTips + height, kLength / 2);
    const auto isFree = [](const CContour&) { return true; };
    const krTurnedBlank blank = MakeBar(0, kLength, kTips + above);
    for (const auto& round : MillDownToTips(blank, *tips, tool, options, isFree)) {
      for (const CIntersectionPoint& point : round->points) TakeOut(point, tool, standing);
    }
    // Samples were added from the tips upwards and erasing keeps their order, so the last one is
    // the highest left. The margin covers their spacing of 0.1 and the tolerance of 0.05.
    EXPECT_NEAR(standing.back().x - kTips, left, 0.15);
  }
}

}  // namespace
