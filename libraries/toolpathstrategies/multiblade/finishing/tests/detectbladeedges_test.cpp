/*
 * Checks the four places where a blade's flanks pass into its round edges, on sections whose shape
 * is known. The sections differ in bend and in the point they begin at, neither of which may move
 * the places found. The second test asks for single places by index, along with a bad index and an
 * empty section.
 */
#include "toolpathstrategies/multiblade/finishing/detectbladeedges.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <set>

#include "cadcam/planar/kr3dpolylineutils.h"
#include "misc/krexception.h"

namespace {

using namespace RotConfSpace;
using Point = cadcam::krTPoint3d<double>;

constexpr double kEdgeRadius = 1.5, kHalfLength = 20;  // of the straight flanks

// A thin blade with round edges, bent into an arc. It's passed counter-clockwise seen from above, from some
// place on.
cadcam::kr3dPolyLine<double> MakeSection(double bendRadius, int start) {
  std::vector<Point> points;
  // Bends a straight outline round a centre at (0, bendRadius). At along 0 the point is (0,
  // -sideways), so the first flank lies below and is passed towards growing x.
  const auto add = [&](double along, double sideways) {
    const double angle = along / bendRadius;
    points.push_back({(bendRadius + sideways) * std::sin(angle),
                      bendRadius - (bendRadius + sideways) * std::cos(angle), 5});
  };
  // Each side adds a flank of 200 points from one end to the other and the half circle of 60 that
  // follows it, 520 in all before the section is closed.
  for (const int side : {1, -1}) {
    for (int i = 0; i < 200; ++i) add(side * kHalfLength * (i / 100.0 - 1), side * kEdgeRadius);
    for (int i = 0; i < 60; ++i) {
      const double a = std::numbers::pi * i / 60;
      add(side * (kHalfLength + kEdgeRadius * std::sin(a)), side * kEdgeRadius * std::cos(a));
    }
  }
  std::rotate(points.begin(), points.begin() + start, points.end());
  points.push_back(points.front());
  cadcam::kr3dPolyLine<double> section;
  section.GetPoints() = points;
  return section;
}

TEST(FindBladeSystemPoints, FlanksEndWhereTheEdgesBeginToRound) {
  for (const double bendRadius : {60.0, 1e6}) {
    for (const int start : {0, 130, 230, 400}) {
      const auto section = MakeSection(bendRadius, start);
      const std::vector<double> found = FindBladeSystemPoints(section, true);
      ASSERT_EQ(found.size(), 4);
      for (const double parameter : found) {
        const Point p = cadcam::kr3dPolyLineUtils::GetPointAtParameter(section, parameter);
        // Undoes the bend, which gives the length along the blade again. The 0.2 allowed is the
        // distance between two points of a flank.
        const double along = std::atan2(p.x, bendRadius - p.y) * bendRadius;
        EXPECT_NEAR(std::abs(along), kHalfLength, 0.2);
      }
      // All four are different places, in the order of the section.
      const auto count = static_cast<double>(section.GetPoints().size() - 1);
      for (int i = 0; i < 4; ++i) {
        // Counts points forward, also across the section's beginning: from 500 to 40 of 520 it is
        // 60. Even steps are flanks, odd ones edges.
        const double step = std::fmod(found[(i + 1) % 4] - found[i] + count, count);
        EXPECT_NEAR(step, i % 2 == 0 ? 200 : 60, 5) << start;
      }
      const std::vector<double> turned = FindBladeSystemPoints(section, false);
      EXPECT_EQ(turned, (std::vector<double>{found[3], found[2], found[1], found[0]}));
    }
  }
}

TEST(FindBladeSystemPoints, PointsOfASectionKeepTheirPlaces) {
  const auto section = MakeSection(60, 0);
  const Point atStart = section.GetPoints()[330];
  std::set<std::pair<int, int>> places;
  for (int index = 0; index < 4; ++index) {
    const Point p = BladeEdgePoint{atStart, true, index}(section);
    const Point again = BladeEdgePoint{atStart, true, index}(MakeSection(60, 77));
    EXPECT_LT(cadcam::Distance(p, again), 0.1);
    // Rounding to whole numbers still tells the four corners apart, so a place found twice would
    // leave fewer than four.
    places.emplace(std::lround(p.x), std::lround(p.y));
  }
  EXPECT_EQ(places.size(), 4);
  EXPECT_THROW((BladeEdgePoint{atStart, true, 4}(section)), misc::krException);
  // An empty section gives a default point, whereas an index past 3 throws.
  EXPECT_EQ((BladeEdgePoint{atStart, true, 0}({})), Point());
}

}  // namespace
