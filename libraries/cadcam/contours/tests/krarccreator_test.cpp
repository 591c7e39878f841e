/*
 * Tests of arcs made through three points and of arcs that join two lines tangentially. Describe
 * turns a result into text, so that a null pointer, a line and an arc with its signed sweep can be
 * compared in the same way. Input for which no arc fits gives null, a line or an exception,
 * depending on the function and the case.
 */
#include "cadcam/contours/krarccreator.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/contours/tests/contourtext.h"
#include "cadcam/measure/krgeometryevaluator.h"

namespace {

using namespace cadcam;
using namespace cadcam::krArcCreator;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Contour = kr2dContour<double>;

std::string Describe(const misc::krAutoPointer<kr2dGeometry<double>>& geometry) {
  if (!geometry) return "nothing";
  Contour contour;
  contour.AddGeometry(geometry);
  return ToText(contour);
}

TEST(ArcCreator, ThreePoints) {
  // The middle point picks the direction: through (0, 1) the sweep is 180, through (0, -1) it is
  // -180. Equal start and end give a full circle with the middle opposite, and it starts at that
  // middle. Points in line give a line only if the middle lies between the ends. A middle 1e-4 off
  // a chord of 2 counts as in line.
  const struct {
    Point start, middle, end;
    const char* expected;
  } cases[] = {
      {{1, 0}, {0, 1}, {-1, 0}, "1,0 (180) -1,0"}, {{1, 0}, {0, -1}, {-1, 0}, "1,0 (-180) -1,0"},
      {{0, 1}, {-1, 0}, {1, 0}, "0,1 (270) 1,0"},  {{0, 0}, {2, 0}, {0, 0}, "2,0 (360) 2,0"},
      {{3, 3}, {3, 3}, {3, 3}, "nothing"},         {{0, 0}, {1, 1}, {2, 2}, "0,0 - 2,2"},
      {{0, 0}, {3, 3}, {2, 2}, "nothing"},         {{0, 0}, {1, 1e-4}, {2, 0}, "0,0 - 2,0"},
  };
  for (const auto& [start, middle, end, expected] : cases) {
    EXPECT_EQ(Describe(CreateThroughThreePoints(start, middle, end)), expected);
  }
  // This function has to return an arc, so it throws where the one above falls back to a line or
  // nothing.
  EXPECT_THROW(CreateArcThroughThreePoints({0, 0}, {0, 0}, {1, 0}), misc::krException);
  EXPECT_THROW(CreateArcThroughThreePoints({0, 0}, {1, 1}, {2, 2}), misc::krException);
}

TEST(ArcCreator, FlatArcsFarFromTheOriginPassTheirPoints) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> coordinate(-1000, 1000), height(-1, 1);
  for (int round = 0; round < 2000; ++round) {
    const Point start(coordinate(random), coordinate(random)),
        end = start + Point(height(random), height(random));
    // The exponent runs from -1 to -4, so the arcs range from clearly bent to nearly straight.
    const double bulge = std::pow(10, -1 - round % 4) * height(random);
    // The middle lies on the perpendicular bisector of the chord, so it must be the point at
    // parameter 0.5 of the arc.
    const Point chord = end - start, middle = (start + end) * 0.5 + Point(-chord.y, chord.x) * bulge;
    const misc::krAutoPointer<Arc> arc = CreateArcThroughThreePoints(start, middle, end);
    const double miss = Distance(krGeometryEvaluator::GetPointFromParameter(*arc, 0.5), middle);
    // The allowance grows with the radius, because a flat arc has a far centre and loses digits
    // there. A chord of 1 with bulge 1e-4 already has a radius of about 1250.
    ASSERT_LE(miss, 1e-14 * (1000 + arc->GetRadius())) << round;
  }
}

TEST(ArcCreator, BetweenLines) {
  // The first line ends at the origin heading right. A circle of radius 1 around (0, 1) touches it
  // there and touches the second line at (1, 1), which makes a quarter turn.
  const Line right({-1, 0}, {0, 0}), up({1, 1}, {1, 2}), back({0, 2}, {-1, 2});
  const auto create = [](const Line& a, const Line& b, double radius, bool keep,
                         std::optional<Point> center = {}) {
    return Describe(CreateArcBetweenLines(a, b, radius, 1e-9, center, keep));
  };
  EXPECT_EQ(create(right, up, 1, true), "0,0 (90) 1,1");
  EXPECT_EQ(create(right, back, 1, true), "0,0 (180) 0,2");
  EXPECT_EQ(create(right, Line({1, -1}, {1, -2}), 1, true), "0,0 (-90) 1,-1");
  // Without keep the clockwise arc comes back with its ends swapped, so that its sweep is
  // positive.
  EXPECT_EQ(create(right, Line({1, -1}, {1, -2}), 1, false), "1,-1 (90) 0,0");
  // The lines already meet, so there is nothing to round, whatever the radius.
  EXPECT_EQ(create(right, Line({0, 0}, {0, 1}), 5, true, Point(0, 0)), "nothing");
  // The arc must meet the given ends of the lines. Radius 1.1 would touch them elsewhere, and so
  // would radius 1 with a line that starts at (1, 1.5).
  EXPECT_THROW(create(right, up, 1.1, true), misc::krException);
  EXPECT_THROW(create(right, Line({1, 1.5}, {1, 2}), 1, true), misc::krException);
  EXPECT_THROW(create(right, Line({3, 2}, {4, 2}), 1, true), misc::krException);
}

}  // namespace
