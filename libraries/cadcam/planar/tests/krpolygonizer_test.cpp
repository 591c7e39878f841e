/*
 * Checks how contours of arcs and lines become closed polylines, with fixed shapes and seeded
 * random slivers as input. Most checks turn on the last two arguments of the polygonizer: the
 * first of them drops points on straight runs, the second permits crossings that the input already
 * has. The results then go to the self-intersection checker, or have their areas and points
 * measured.
 */
#include "cadcam/planar/krpolygonizer.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"

namespace {

using namespace cadcam;
using krPolygonizer::PolygonizeIntersectionFree;
using misc::MakeAutoPointer;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

Contour MakeCircle(const Point& center, double radius, double start = 0) {
  Contour contour;
  // Two half circles make the full turn. The start angle moves the seam, and so the chord ends,
  // without changing the circle.
  contour.AddGeometry(MakeAutoPointer<kr2dArc<double>>(center, radius, start, 180.0));
  contour.AddGeometry(MakeAutoPointer<kr2dArc<double>>(center, radius, start + 180, 180.0));
  return contour;
}

TEST(Polygonizer, ClosesAndThins) {
  Contour point;
  point.AddGeometry(MakeAutoPointer<kr2dLine<double>>(Point(1, 1), Point(1, 1)));
  // The zero-length line and the empty contour leave no polyline behind, so one of the three
  // inputs remains.
  const auto polylines =
      PolygonizeIntersectionFree({point, Contour(), MakeCircle({0, 0}, 1)}, 0.01, false, false);
  ASSERT_EQ(polylines.size(), 1u);
  EXPECT_TRUE(polylines[0].IsClosed());
  EXPECT_NEAR(polylines[0].Area(), 3.14159, 0.03);

  // (1, 0) lies on the straight way from (0, 0) to (2, 0), so the reducing call returns 4 points
  // instead of 5.
  const Contour straight(PolyLine{{0, 0}, {1, 0}, {2, 0}, {2, 2}, {0, 0}});
  EXPECT_EQ(PolygonizeIntersectionFree({straight}, 0.01, false, false)[0].GetPoints().size(), 5u);
  EXPECT_EQ(PolygonizeIntersectionFree({straight}, 0.01, true, false)[0].GetPoints().size(), 4u);
}

TEST(Polygonizer, CutsCrossingContoursOnlyWhenTheyMustNotCross) {
  const std::vector<Contour> circles{MakeCircle({0, 0}, 1), MakeCircle({1.1, 0.2}, 1)};
  const auto crossing = PolygonizeIntersectionFree(circles, 0.01, false, true);
  EXPECT_TRUE(kr2dSelfIntersectionChecker::HasSelfIntersections(crossing));
  EXPECT_NEAR(crossing[0].Area(), crossing[1].Area(), 0.01);
  const auto apart = PolygonizeIntersectionFree(circles, 0.01, false, false);
  EXPECT_FALSE(kr2dSelfIntersectionChecker::HasSelfIntersections(apart));
  // One circle has an area of about 3.14 and both united about 5.26, so more than 4.5 shows that
  // the outlines were joined.
  EXPECT_GT(apart[0].Area(), 4.5);
}

TEST(Polygonizer, DropsThinSliversThatCrossThemselves) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> unit(-1, 1);
  const Contour square(PolyLine{{20, 0}, {21, 0}, {21, 1}, {20, 1}, {20, 0}});
  for (int round = 0; round < 2000; ++round) {
    // The exponent runs from -13 to -5, so the slivers are far thinner than the tolerance of 0.01.
    // Their x values go out to 10 and back, with random offsets that can make the two sides cross.
    const double width = std::pow(10, -9 + 4 * unit(random)), slope = unit(random);
    PolyLine sliver;
    for (const double x : {0, 3, 6, 10, 7, 2}) sliver.AddPoint(x, x * slope + width * unit(random));
    sliver.Close();
    for (const bool reduce : {false, true}) {
      const auto polylines = PolygonizeIntersectionFree({Contour(sliver), square}, 0.01, reduce, false);
      EXPECT_FALSE(kr2dSelfIntersectionChecker::HasSelfIntersections(polylines));
      EXPECT_GE(polylines.size(), 1u);
      // Without the square nothing may be left of the sliver, so this call merely has to return.
      EXPECT_NO_THROW(PolygonizeIntersectionFree({Contour(sliver)}, 0.01, reduce, false)) << width;
    }
  }
}

// Chords of close arcs cross where the arcs don't.
TEST(Polygonizer, RepairsWhatChordsBreak) {
  // The radii differ by 0.01, less than the chord tolerance, and the turn by 5 degrees sets the
  // chord ends of one ring off from those of the other.
  const std::vector<Contour> rings{MakeCircle({0, 0}, 10), MakeCircle({0, 0}, 9.99, 5)};
  EXPECT_TRUE(kr2dSelfIntersectionChecker::HasSelfIntersections(
      kr2dGeometryPolygonizer<double>::PolygonizeContours(rings, 0.05)));
  // Crossings are permitted here, yet none may appear, as the arcs themselves have none.
  const auto polylines = PolygonizeIntersectionFree(rings, 0.1, false, true);
  EXPECT_FALSE(kr2dSelfIntersectionChecker::HasSelfIntersections(polylines));
  for (const PolyLine& polyline : polylines) {
    for (const Point& p : polyline.GetPoints()) EXPECT_NEAR(p.Length(), 10, 0.1);
  }
}

}  // namespace
