/*
 * Takes geometries from parameter to point and back, and checks projections and refusals. A
 * parameter is the share of the length travelled from the start, so polylines and contours divide
 * it among their elements by length. The same test geometries run through GetPointFromParameter
 * and then GetParameterFromPoint, which must give the parameter back. Points off the geometry and
 * parameters too far outside a contour throw.
 */
#include "cadcam/measure/krgeometryevaluator.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr2dpoint.h"
#include "mathdef/krangles.h"

namespace {

using namespace cadcam;
using namespace cadcam::krGeometryEvaluator;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

// A line of length 1, a half circle of length pi, a point, a line of no length and a line of length 3.
Contour MakeContour() {
  Contour contour;
  contour.AddGeometry(misc::MakeAutoPointer<Line>(Point(-1, 0), Point(0, 0)));
  contour.AddGeometry(misc::MakeAutoPointer<Arc>(Point(1, 0), 1, 180, -180));
  contour.AddGeometry(misc::MakeAutoPointer<kr2dPoint<double>>(2, 0));
  contour.AddGeometry(misc::MakeAutoPointer<Line>(Point(2, 0), Point(2, 0)));
  contour.AddGeometry(misc::MakeAutoPointer<Line>(Point(2, 0), Point(5, 0)));
  return contour;
}

TEST(GeometryEvaluator, PointsAtParameters) {
  const Contour contour = MakeContour();
  // Its length is 4, so 0.75 means 3 along the line: 1 on the first segment and 2 on the second,
  // at (1, 2).
  const PolyLine polyline{{0, 0}, {1, 0}, {1, 3}};
  const double length = contour.GetLength(), root = std::sqrt(0.5);
  const struct {
    const char* name;
    // Temporaries bound to this reference live as long as the array, because braces initialize the
    // aggregate directly; a constructor would end that.
    const kr2dGeometry<double>& geometry;
    double t;
    Point point;
  } cases[] = {
      {"line", Line({1, 1}, {3, 5}), 0.25, {1.5, 2}},
      {"line, far beyond", Line({1, 1}, {3, 5}), 1.5, {4, 7}},
      {"clockwise arc", Arc({1, 1}, 1, 90, -180), 0.25, {1 + root, 1 + root}},
      {"arc from its end", Arc({1, 1}, 1, 90, -180), 0.75, {1 + root, 1 - root}},
      {"first segment", polyline, 0.125, {0.5, 0}},
      {"joint", polyline, 0.25, {1, 0}},
      {"second segment", polyline, 0.75, {1, 2}},
      {"rounding error beyond a polyline", polyline, 1 + 5e-13, {1, 3}},
      {"rounding error beyond a contour", contour, 1 + 5e-13, {5, 0}},
      {"rounding error before a contour", contour, -5e-13, {-1, 0}},
      {"arc in a contour", contour, (1 + mathdef::kPi / 2) / length, {1, 1}},
      {"at elements of no length", contour, (1 + mathdef::kPi) / length, {2, 0}},
      {"last element", contour, (length - 1) / length, {4, 0}},
  };
  for (const auto& c : cases) {
    EXPECT_LE(Distance(GetPointFromParameter(c.geometry, c.t), c.point), 1e-12) << c.name;
  }
}

TEST(GeometryEvaluator, ParametersOfPointsRoundTrip) {
  const Contour contour = MakeContour();
  const Line line({1e3, 7}, {-5, 2});
  const Arc full({2, 3}, 4, 45, 360), large({2, 3}, 4, 20, -340);
  const PolyLine polyline{{0, 0}, {1, 0}, {1, 3}, {9, 3}};
  for (const kr2dGeometry<double>* geometry :
       std::initializer_list<const kr2dGeometry<double>*>{&contour, &line, &full, &large, &polyline}) {
    // t stops at 63 / 64: at 1 the full circle is back at its start, where the parameter is
    // ambiguous.
    for (int i = 0; i < 64; ++i) {
      const double t = i / 64.0;
      EXPECT_NEAR(GetParameterFromPoint(*geometry, GetPointFromParameter(*geometry, t)), t, 1e-12);
    }
  }
}

TEST(GeometryEvaluator, PointsOfFlatArcsLieOnThem) {
  // The arc is just about 7 long (4e5 times 0.001 degrees in radians), so rounding of its large
  // coordinates shifts the parameter more than in the test above.
  const Arc flat({-3e5, 1e5}, 4e5, 340, 1e-3);
  for (int i = 0; i < 64; ++i) {
    const double t = i / 64.0;
    EXPECT_NEAR(GetParameterFromPoint(flat, GetPointFromParameter(flat, t)), t, 1e-8);
  }
}

TEST(GeometryEvaluator, PointsBeyondTheEndsOfArcsGetTheNearerEnd) {
  for (const double sweep : {10.0, 90.0, 250.0, 350.0, -10.0, -90.0, -250.0, -350.0}) {
    const Arc arc({0, 0}, 1, 30, sweep);
    // With the sign of the sweep, 30 - beyond lies before the start and 30 + sweep + beyond after
    // the end in both directions.
    const double beyond = std::copysign(2e-11, sweep);
    EXPECT_EQ(GetParameterFromPoint(arc, arc.GetPointAtAngle(30 - beyond)), 0) << sweep;
    EXPECT_EQ(GetParameterFromPoint(arc, arc.GetPointAtAngle(30 + sweep + beyond)), 1) << sweep;
  }
}

TEST(GeometryEvaluator, PassedTwice) {
  // The origin is passed after 2 and after 6 of 15; the pass on the shorter segment is expected.
  EXPECT_NEAR(GetParameterFromPoint(PolyLine{{-2, 0}, {1, 0}, {1, 1}, {0, 1}, {0, -9}}, {0, 0}), 2 / 15.0,
              1e-15);
  // Here the passes are after 9 and 13 of 14, and the shorter segment is the later one.
  EXPECT_NEAR(GetParameterFromPoint(PolyLine{{-9, 0}, {1, 0}, {1, 1}, {0, 1}, {0, -1}}, {0, 0}), 13 / 14.0,
              1e-15);
  const PolyLine closed{{0, 0}, {1, 0}, {0, 1}, {0, 0}};
  EXPECT_EQ(GetParameterFromPoint(closed, {0, 0}), 0);
}

TEST(GeometryEvaluator, Projections) {
  const Line line({1, 1}, {3, 1}), point({1, 1}, {1, 1});
  EXPECT_EQ(GetProjectionPoint(line, {9, 5}), Point(9, 1));
  EXPECT_EQ(GetProjectionPoint(point, {9, 5}), Point(1, 1));
  // Angles are measured along the sweep and may exceed it: 180 / 90 = 2, and clockwise from 0 to
  // the top 270 / 90 = 3.
  EXPECT_NEAR(GetProjectionPointParameter(Arc({0, 0}, 1, 0, 90), {-3, 0}), 2, 1e-12);
  EXPECT_NEAR(GetProjectionPointParameter(Arc({0, 0}, 1, 0, -90), {0, 7}), 3, 1e-12);
}

TEST(GeometryEvaluator, RefusesWhatHasNoAnswer) {
  const Contour contour = MakeContour(), empty;
  const Line point({1, 1}, {1, 1});
  const kr2dGeometry<double>& geometry = point;
  EXPECT_EQ(GetPointFromParameter(point, 0.5), Point(1, 1));
  EXPECT_THROW(GetPointFromParameter(point, 2), misc::krException);
  // The same line throws when passed as its base class, even at parameter 0, so the overload
  // matters.
  EXPECT_THROW(GetPointFromParameter(geometry, 0), misc::krException);
  EXPECT_THROW(GetPointFromParameter(empty, 0.5), misc::krException);
  EXPECT_THROW(GetPointFromParameter(contour, 1.001), misc::krException);
  EXPECT_THROW(GetParameterFromPoint(contour, {0, 1}), misc::krException);
  EXPECT_THROW(GetParameterFromPoint(Line({0, 0}, {1, 0}), {0.5, 1e-9}), misc::krException);
  EXPECT_THROW(GetParameterFromPoint(kr2dPoint<double>(1, 1), {1, 1}), misc::krException);
}

}  // namespace
