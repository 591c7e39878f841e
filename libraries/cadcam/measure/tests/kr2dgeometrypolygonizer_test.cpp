/*
 * Checks how arcs and nested contours turn into polylines, and the chord angles and counts for
 * arcs. The arc tests measure the result against the arc itself, the contour tests compare points,
 * and the last one tries the limits of GetArcChordAngle and GetArcChordCount directly.
 */
#include "cadcam/measure/kr2dgeometrypolygonizer.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/measure/krarcchords.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using Polygonizer = kr2dGeometryPolygonizer<double>;

TEST(kr2dGeometryPolygonizer, KeepsChordsWithinTheToleranceOfTheArc) {
  // The expected number of points is one more than that of the chords. Radius 10 and tolerance
  // 0.01 allow about sqrt(8 * 0.001) = 0.0894 radians a chord, so a full circle takes 70.2,
  // rounded up to 71 chords and 72 points.
  const struct {
    double radius, start, sweep, tolerance;
    size_t points;
  } cases[] = {
      {10, 0, 360, 0.01, 72},  {1, 0, 90, 1, 2},         {5, 0, 90, 0.001, 41},
      {5, 30, -90, 0.001, 41}, {2e5, 10, 0.1, 1e-5, 89},  // nearly straight
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.radius);
    const Arc arc({3, -2}, c.radius, c.start, c.sweep);
    const auto points = Polygonizer::Polygonize(arc, c.tolerance).GetPoints();
    EXPECT_EQ(points.size(), c.points);
    EXPECT_EQ(points.front(), arc.GetStartPoint());
    EXPECT_EQ(points.back(), arc.GetEndPoint());
    // The height below is a small difference of large numbers, so its error grows with the radius.
    // For 2e5 the allowance is 4e-5, more than the tolerance itself.
    const double rounding = 1e-15 * c.radius * c.radius;
    double length = 0;
    for (size_t i = 1; i < points.size(); ++i) {
      // An arc is farthest from its chord at the middle.
      const double height = c.radius - Distance((points[i - 1] + points[i]) / 2, arc.GetCenter());
      EXPECT_LE(height, c.tolerance + rounding);
      length += Distance(points[i - 1], points[i]);
    }
    EXPECT_LE(length, arc.GetLength() * (1 + 1e-9));
  }
}

TEST(kr2dGeometryPolygonizer, RefusesArcsOfTooManyChords) {
  const Arc arc({0, 0}, 1, 0, 90);
  // At tolerance 0 the smallest angle, 1e-12, would ask for some 1.6e12 chords on this quarter
  // circle.
  EXPECT_THROW(Polygonizer::Polygonize(arc, 0), misc::krException);
  EXPECT_THROW(Polygonizer::Polygonize(arc, -1), misc::krException);
}

TEST(kr2dGeometryPolygonizer, JoinsTheElementsOfNestedContours) {
  using misc::MakeAutoPointer;
  kr2dContour<double> inner;
  // Runs from (1,0) to (2,1). The tolerance of 1 equals the radius, so a single chord is enough
  // and the arc adds no points in between.
  inner.AddGeometry(MakeAutoPointer<Arc>(krTPoint2d<double>(1, 1), 1.0, 270.0, 90.0));
  inner.AddGeometry(MakeAutoPointer<kr2dPolyLine<double>>(kr2dPolyLine<double>{{2, 1}, {2, 2}, {0, 2}}));
  kr2dContour<double> contour;
  contour.AddGeometry(MakeAutoPointer<Line>(krTPoint2d<double>(0, 0), krTPoint2d<double>(1, 0)));
  contour.AddGeometry(MakeAutoPointer<kr2dContour<double>>(inner));
  const std::vector<krTPoint2d<double>> open{{0, 0}, {1, 0}, {2, 1}, {2, 2}, {0, 2}};
  EXPECT_EQ(Polygonizer::Polygonize(contour, 1).GetPoints(), open);

  contour.AddGeometry(MakeAutoPointer<Line>(krTPoint2d<double>(0, 2), krTPoint2d<double>(0, 0)));
  const auto closed = Polygonizer::Polygonize(contour, 1);
  EXPECT_TRUE(closed.IsClosed());
  // The square of side 2 less the triangle of 0.5 that the chord cuts off.
  EXPECT_EQ(closed.SignedArea(), 3.5);
}

TEST(kr2dGeometryPolygonizer, GivesOnePointForAContourWithoutLength) {
  using misc::MakeAutoPointer;
  const krTPoint2d<double> p(4, 5);
  kr2dContour<double> dot, line;
  dot.AddGeometry(MakeAutoPointer<Line>(p, p));
  dot.AddGeometry(MakeAutoPointer<kr2dPoint<double>>(p));
  line.AddGeometry(MakeAutoPointer<Line>(p, krTPoint2d<double>(6, 5)));
  EXPECT_EQ(Polygonizer::Polygonize(dot, 0.1).GetPoints(), std::vector{p});
  // A dot after other elements adds its point, and takes nothing away.
  line.AddGeometry(MakeAutoPointer<Line>(krTPoint2d<double>(6, 5), krTPoint2d<double>(6, 7)));
  line.AddGeometry(MakeAutoPointer<kr2dContour<double>>(dot));
  // Three corners of the two lines and the point of the dot, which is kept although it lies away
  // from the end.
  EXPECT_EQ(Polygonizer::Polygonize(line, 0.1).GetPoints().size(), 4);
  // Neither the dot nor the empty contour yields a polyline here.
  EXPECT_EQ(Polygonizer::PolygonizeContours({dot, line, {}}, 0.1).size(), 1);
}

TEST(krArcChords, CoverTheWholeRangeOfTolerances) {
  // A tolerance beyond the radius does not widen a chord past half a turn; a tolerance of 0 ends
  // at a smallest angle that depends on the number type.
  EXPECT_DOUBLE_EQ(GetArcChordAngle(2.0, 1.0), mathdef::kPi);
  EXPECT_EQ(GetArcChordAngle(0.0, 1.0), 1e-12);
  EXPECT_EQ(GetArcChordAngle(0.0f, 1.0f), 1e-6f);
  EXPECT_EQ(GetArcChordCount(0.1, 360, 1, 0), 1);
  // The tolerance alone would allow a single chord; the limit of 10 degrees makes it 90 / 10 = 9,
  // whatever the sign of the sweep.
  EXPECT_EQ(GetArcChordCount(1, 10, 1, -90), 9);
  // The height of a flat chord is r angle^2 / 8, on both sides of where the arc cosine gives out.
  for (const double ratio : {1e-14, 0.99e-10, 1.01e-10, 1e-8}) {
    EXPECT_NEAR(GetArcChordAngle(ratio, 1.0) / std::sqrt(8 * ratio), 1, 1e-6);
  }
}

}  // namespace
}  // namespace cadcam
