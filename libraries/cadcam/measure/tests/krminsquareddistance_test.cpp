/*
 * Measures squared distances from points to curves and between segments, and checks them against
 * dense samples, hand-worked cases and ties. The functions return the square and, where asked,
 * also hand back the nearest point, its parameter and, for polylines, the segment number. The
 * parameter has the scale of GetPointFromParameter, so the two can be checked against each other.
 * Segment intersection and the building of planes from normals are covered at the end.
 */
#include "cadcam/measure/krminsquareddistance.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krsegmentintersection.h"
#include "mathdef/krtplane.h"

namespace {

using namespace cadcam;
using namespace cadcam::krMinSquaredDistance;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Geometry = misc::krAutoPointer<kr2dGeometry<double>>;

// Joins a line, a half circle, a nested contour and a polyline end to end. The nested one begins
// with a segment of no length, which mustn't disturb the search.
Contour MakeMixedContour() {
  Contour tail(PolyLine{{0, 2}, {0, 2}, {-3, 2}}), contour;
  contour.AddGeometry(misc::MakeAutoPointer<Line>(Point2d(-2, 0), Point2d(0, 0)));
  contour.AddGeometry(misc::MakeAutoPointer<Arc>(Point2d(0, 1), 1, 270, 180));
  contour.AddGeometry(misc::MakeAutoPointer<Contour>(tail));
  contour.AddGeometry(misc::MakeAutoPointer<PolyLine>(PolyLine{{-3, 2}, {-3, 5}, {4, 5}}));
  return contour;
}

// Every nearest point must beat a dense sample of the curve, lie at its distance and at its parameter.
TEST(MinSquaredDistance, AgreesWithDenseSamples) {
  const Geometry curves[] = {
      misc::MakeAutoPointer<Line>(Point2d(-1, 2), Point2d(3, -1)),
      misc::MakeAutoPointer<Arc>(Point2d(0.5, 0.2), 2, 30, 200),
      misc::MakeAutoPointer<Arc>(Point2d(0.5, 0.2), 2, 30, -300),
      misc::MakeAutoPointer<Arc>(Point2d(0.5, 0.2), 2, 90, 360),
      misc::MakeAutoPointer<PolyLine>(PolyLine{{0, 0}, {3, 0}, {3, 4}, {-2, 3}}),
      misc::MakeAutoPointer<Contour>(MakeMixedContour()),
  };
  std::mt19937 random(1);
  std::uniform_real_distribution<double> coordinate(-5, 6);
  for (const Geometry& curve : curves) {
    std::vector<Point2d> samples;
    // The longest curve measures about 18.1, so neighbouring samples are less than 0.005 apart and
    // the best one is well within 0.01 of the true distance.
    for (int i = 0; i <= 4000; ++i) {
      samples.push_back(krGeometryEvaluator::GetPointFromParameter(*curve, i / 4000.0));
    }
    for (int i = 0; i < 100; ++i) {
      const Point2d p(coordinate(random), coordinate(random));
      double best = 1e308;
      for (const Point2d& sample : samples) best = std::min(best, Distance(p, sample));
      double t;
      Point2d nearest;
      const double distance = std::sqrt(CalculateToGeometry(p, *curve, t, nearest));
      // A sample is a point of the curve, so the nearest point can't be farther away.
      EXPECT_LE(distance, best + 1e-12);
      EXPECT_GE(distance, best - 0.01);
      EXPECT_NEAR(Distance(p, nearest), distance, 1e-12);
      EXPECT_LE(Distance(krGeometryEvaluator::GetPointFromParameter(*curve, t), nearest), 1e-12);
      EXPECT_NEAR(CalculateToGeometry(p, *curve), distance * distance, 1e-12);
    }
  }
}

TEST(MinSquaredDistance, TiesAndDegenerateCurves) {
  double t;
  size_t segment;
  Point2d nearest;
  // The ends (0, 1) and (0, -1) both have 1 + 9 = 10; the tie goes to the end of the arc, so t is
  // 1.
  EXPECT_EQ(CalculateToArc({-3, 0}, Arc({0, 0}, 1, 90, -180), t, nearest), 10);  // as far from both ends
  EXPECT_EQ(t, 1);
  EXPECT_NEAR(CalculateToArc({0, 0}, Arc({0, 0}, 3, 350, 20)), 9, 1e-12);
  EXPECT_EQ(CalculateToArc({0, 0}, Arc({1, 0}, 1, 180, 0), t, nearest), 0);
  EXPECT_EQ(t, 0);
  // Without length there is nothing to divide by; t becomes 0 and the start is the nearest point.
  EXPECT_EQ(CalculateToLine({3, 4}, Line({0, 0}, {0, 0}), t, nearest), 25);
  EXPECT_EQ(t, 0);
  // Both segments are 1 away, and the first one is kept.
  EXPECT_EQ(CalculateToGeometry({1, 1}, PolyLine{{0, 0}, {2, 0}, {2, 2}}, segment, t, nearest), 1);
  EXPECT_EQ(segment, 0u);
  EXPECT_EQ(CalculateToGeometry({3, 4}, PolyLine{{0, 0}}, segment, t, nearest), 25);
  EXPECT_EQ(CalculateToGeometry({3, 4}, kr2dPoint<double>(0, 0)), 25);

  const Contour empty;
  EXPECT_THROW(CalculateToGeometry({0, 0}, empty), misc::krException);
  // Passed as its base class, the empty contour must throw krcadcamException.
  EXPECT_THROW(CalculateToGeometry({0, 0}, static_cast<const kr2dGeometry<double>&>(empty)),
               krcadcamException);
  EXPECT_THROW(CalculateToGeometry({0, 0}, PolyLine()), misc::krException);
}

TEST(MinSquaredDistance, BetweenSegmentsInSpace) {
  const struct {
    const char* name;
    Point3d p0, p1, q0, q1;
    double distance;
    // Parallel segments have many nearest pairs; the one with the start of the first segment is
    // expected.
    Point3d onFirst, onSecond;
  } cases[] = {
      {"skew", {-1, 0, 0}, {1, 0, 0}, {0, -1, 2}, {0, 1, 2}, 2, {0, 0, 0}, {0, 0, 2}},
      {"end to inside", {2, 0, 0}, {5, 0, 0}, {0, -1, 0}, {0, 1, 0}, 2, {2, 0, 0}, {0, 0, 0}},
      {"parallel, the first start wins", {0, 0, 0}, {4, 0, 0}, {0, 3, 0}, {4, 3, 0}, 3, {0, 0, 0}, {0, 3, 0}},
      {"tiny crossing", {-1e-4, 0, 0}, {1e-4, 0, 0}, {0, -1e-4, 0}, {0, 1e-4, 0}, 0, {}, {}},
      {"no length", {1, 1, 1}, {1, 1, 1}, {0, 0, 0}, {0, 0, 5}, std::sqrt(2), {1, 1, 1}, {0, 0, 1}},
  };
  for (const auto& c : cases) {
    Point3d onFirst, onSecond;
    const double distance = Calculate3dLineTo3dLine({c.p0, c.p1}, {c.q0, c.q1}, onFirst, onSecond);
    // The root is compared, since an error of 1e-12 in a square near 0 would hide a distance of
    // 1e-6.
    EXPECT_NEAR(std::sqrt(distance), c.distance, 1e-12) << c.name;
    EXPECT_LE(Distance(onFirst, c.onFirst), 1e-12) << c.name;
    EXPECT_LE(Distance(onSecond, c.onSecond), 1e-12) << c.name;
  }
}

TEST(MinSquaredDistance, BetweenLongParallelSegments) {
  std::mt19937 random(4);
  std::uniform_real_distribution<double> coordinate(-100, 100);
  for (int i = 0; i < 1000; ++i) {
    const Point3d start(coordinate(random), coordinate(random), coordinate(random)),
        along(coordinate(random), coordinate(random), coordinate(random));
    // The cross product makes gap perpendicular to both segments, with length 0.5. The shift by a
    // quarter of the length leaves them overlapping, so the squared distance is 0.25.
    const Point3d gap = along.Cross(start).Normalized() * 0.5, from = start + along * 0.25 + gap;
    EXPECT_NEAR(Calculate3dLineTo3dLine({start, start + along}, {from, from + along}), 0.25, 1e-12);
  }
}

TEST(MinSquaredDistance, BetweenSegmentsOfThePlane) {
  EXPECT_EQ(CalculateLineToLine({{0, 0}, {2, 2}}, {{0, 2}, {2, 0}}), 0);
  EXPECT_EQ(CalculateLineToLine({{0, 0}, {1, 0}}, {{3, -5}, {3, 5}}), 4);
  EXPECT_EQ(CalculateLineToLine({{3, -5}, {3, 5}}, {{0, 0}, {1, 0}}), 4);
}

TEST(MinSquaredDistance, PointOnGeometryAllowsForRounding) {
  const Line line({0, 0}, {2e6, 0});
  // Even with tolerance 0 there is slack for rounding, between 0.9e-6 and 1.1e-6 at this place.
  EXPECT_TRUE(IsPointOnGeometry(line, {1e6, 0.9e-6}, 0));
  EXPECT_FALSE(IsPointOnGeometry(line, {1e6, 1.1e-6}, 0));
  EXPECT_TRUE(IsPointOnGeometry(line, {1e6, 1}, 1));
}

TEST(SegmentIntersection, FindsMeetingSegments) {
  const struct {
    const char* name;
    Point2d p0, p1, q0, q1;
    double t;  // less than 0 where they don't meet
  } cases[] = {
      {"cross", {0, 0}, {4, 0}, {1, -1}, {1, 1}, 0.25},
      {"end to end", {0, 0}, {1, 0}, {1, 0}, {1, 1}, 1},
      {"end on the inside", {0, 0}, {3, 3}, {1, 1}, {5, 0}, 1 / 3.0},
      {"overlap", {0, 0}, {4, 0}, {1, 0}, {9, 0}, 0.625},
      {"in line, apart", {0, 0}, {1, 0}, {2, 0}, {3, 0}, -1},
      {"parallel", {0, 0}, {4, 4}, {0, 1}, {4, 5}, -1},
      {"boxes overlap", {0, 0}, {4, 4}, {3, 0}, {4, 1}, -1},
      {"a point on the other", {0, 0}, {4, 4}, {1, 1}, {1, 1}, 0.25},
      {"a point off the other", {0, 0}, {4, 4}, {1, 1.001}, {1, 1.001}, -1},
      {"equal points", {1, 1}, {1, 1}, {1, 1}, {1, 1}, 0},
  };
  // Overlapping segments get the middle of their common part: from 1 to 4 that is 2.5, and 2.5 / 4
  // = 0.625.
  for (const auto& c : cases) {
    EXPECT_EQ(krIntersection::SegmentsIntersect(c.p0, c.p1, c.q0, c.q1), c.t >= 0) << c.name;
    // Swapping the segments and reversing one mustn't change the verdict.
    EXPECT_EQ(krIntersection::SegmentsIntersect(c.q1, c.q0, c.p0, c.p1), c.t >= 0) << c.name;
    if (c.t < 0) continue;
    EXPECT_NEAR(krIntersection::GetSegmentParameter(c.p0, c.p1, c.q0, c.q1), c.t, 1e-15) << c.name;
  }
}

TEST(Plane, FromNormalAndPoint) {
  const krTPlane<float> plane = BuildPlane<float>({0, 0, 2}, {1, 2, 3});
  EXPECT_EQ(plane.normal, krTPoint3d<float>(0, 0, 1));
  // The normal is brought to length 1 first, so the offset is (0, 0, 1) times (1, 2, 3) = 3 rather
  // than 6.
  EXPECT_EQ(plane.offset, 3);
  // A normal this short is refused instead of being scaled up to length 1.
  EXPECT_THROW(BuildPlane<float>({0, 1e-7f, 0}, {}), misc::krException);
}

}  // namespace
