/*
 * Tests whether points lie inside, outside or on the boundary of closed curves, and whether one
 * polygon lies in another. Points are put both to the free function and to a krPointLocator, which
 * is built once for many questions, and the two must agree. Regions with arcs are compared with a
 * formula. The cutting of arcs is tested here too, because the locator depends on pieces that
 * don't turn back along an axis.
 */
#include "cadcam/intersect/krpointlocation.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2dline.h"
#include "cadcam/intersect/krsplitcontour.h"
#include "cadcam/measure/krgeometryutils.h"
#include "mathdef/krangles.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

constexpr auto kOutside = PointLocation::Outside, kInside = PointLocation::Inside,
               kOnBoundary = PointLocation::OnBoundary;

TEST(PointLocation, InPolylines) {
  const PolyLine square{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
  const PolyLine diamond{{0, -1}, {1, 0}, {0, 1}, {-1, 0}, {0, -1}};
  const PolyLine point{{3, 3}};
  // The rows with tolerance 0 are the hard ones for a ray to the right: from (-1, 1) and (-1, 0)
  // it runs along a side of the square, and from (-2, 0) it passes through two corners of the
  // diamond. From (-2, 1) it touches the top corner without entering. The rows refer to the
  // polylines above instead of holding them.
  const struct {
    const PolyLine& polyline;
    Point p;
    double tolerance;
    PointLocation location;
  } cases[] = {
      {square, {0.5, 0.5}, 1e-9, kInside},
      {square, {2, 0.5}, 1e-9, kOutside},
      {square, {1, 0.5}, 1e-9, kOnBoundary},
      {square, {0.5, 0}, 1e-9, kOnBoundary},
      {square, {0.5, 1 + 1e-10}, 1e-9, kOnBoundary},
      {square, {0.5, 1 + 1e-6}, 1e-9, kOutside},
      {square, {-1, 1}, 0, kOutside},
      {square, {-1, 0}, 0, kOutside},
      {square, {0.5, 1}, 0, kOnBoundary},
      {square, {1.0 / 3, 0}, 0, kOnBoundary},
      {diamond, {-0.5, 0}, 0, kInside},
      {diamond, {-2, 0}, 0, kOutside},
      {diamond, {-2, 1}, 0, kOutside},
      {diamond, {-2, -1}, 0, kOutside},
      {point, {3, 3}, 0, kOnBoundary},
      {point, {3, 3.1}, 0, kOutside},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GetPointLocation(c.p, c.polyline, c.tolerance), c.location) << c.p.x << ' ' << c.p.y;
    EXPECT_EQ(krPointLocator(c.polyline).GetPointLocation(c.p, c.tolerance), c.location)
        << c.p.x << ' ' << c.p.y;
  }
  // An open polyline has no inside, and neither has an empty one; both are refused.
  EXPECT_THROW(GetPointLocation({0, 0}, PolyLine{{0, 0}, {1, 0}}, 0), misc::krException);
  EXPECT_THROW(GetPointLocation({0, 0}, PolyLine(), 0), krcadcamException);
}

// A ring between two circles with a bite: the outer one starts nowhere near an axis.
TEST(PointLocation, InARegionOfArcsAgreesWithItsFormula) {
  Contour ring;
  ring.AddGeometry(misc::MakeAutoPointer<Arc>(Point(1, 2), 5, 33, 360));
  // The inner circle and the bite lie wholly within the outer circle and apart from each other, so
  // the formula below can simply exclude both.
  ring.AddGeometry(misc::MakeAutoPointer<Arc>(Point(2, 2), 2, 0, -360));
  ring.AddGeometry(misc::MakeAutoPointer<Arc>(Point(-2, 2), 1, 200, 170));
  // Index 2 is the arc added just before. The line from its end to its start closes the bite.
  const auto& bite = *ring.GetElements()[2];
  ring.AddGeometry(misc::MakeAutoPointer<Line>(bite.GetEndPoint(), bite.GetStartPoint()));
  const krPointLocator locator(ring);
  std::mt19937 random(3);
  std::uniform_real_distribution<double> coordinate(-6, 8);
  int inside = 0;
  for (int i = 0; i < 5000; ++i) {
    const Point p(coordinate(random), coordinate(random));
    // The bite is the part of its circle below the chord, to the right of the way from start to
    // end; a positive cross product picks that side.
    const bool isInBite = Distance(p, {-2, 2}) < 1 &&
                          (p - bite.GetStartPoint()).Cross(bite.GetEndPoint() - bite.GetStartPoint()) > 0;
    const bool isInside = Distance(p, {1, 2}) < 5 && Distance(p, {2, 2}) > 2 && !isInBite;
    inside += isInside;
    ASSERT_EQ(GetPointLocation(p, ring, 0), isInside ? kInside : kOutside) << p.x << ' ' << p.y;
    ASSERT_EQ(locator.GetPointLocation(p, 0), isInside ? kInside : kOutside) << p.x << ' ' << p.y;
  }
  // About a third of the sampled square lies in the region, so some 1600 points are expected
  // inside, and the test can't pass on outside points alone.
  EXPECT_GT(inside, 1000);
  // Here the outer circle reaches furthest right, 1 + 5 = 6, and on the next line the inner one
  // furthest left, 2 - 2 = 0. Both arcs turn back in x at these points.
  EXPECT_EQ(locator.GetPointLocation({6, 2 + 1e-10}, 1e-9), kOnBoundary);
  EXPECT_EQ(locator.GetPointLocation({0, 2 - 1e-10}, 1e-9), kOnBoundary);
}

TEST(PointLocation, CountsCurvesThatPassThePoint) {
  const Contour square(PolyLine{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}});
  const krPointLocator locator(square.GetElements());
  const krRayIntersection corner = locator.CountRightRayIntersection({0, 1}, 1e-9);
  // Two sides meet in the corner, and each of them counts.
  EXPECT_EQ(corner.touches, 2u);
  const krRayIntersection outside = locator.CountRightRayIntersection({-1, 0.5}, 1e-9);
  EXPECT_EQ(outside.crossings, 2u);
  EXPECT_EQ(outside.touches, 0u);
  Contour circle;
  circle.AddGeometry(misc::MakeAutoPointer<Arc>(Point(0, 0), 1, 0, 360));
  // Elements passed as a list must already be cut. The ring above holds full circles and is
  // accepted, since it is passed as a contour.
  EXPECT_THROW(krPointLocator{circle.GetElements()}, misc::krException);
}

TEST(SplitContour, PiecesJoinAndDontTurnBack) {
  for (const double start : {0.0, 33.0, 90.0, 270.0, 359.0}) {
    for (const double sweep : {360.0, 270.0, 91.0, 90.0, 10.0, -10.0, -90.0, -200.0, -360.0}) {
      const Arc arc({10, 20}, 3, start, sweep);
      const std::vector<Arc> pieces = SplitArc(arc, 1e-12);
      double turned = 0;
      Point joint = arc.GetStartPoint();
      for (const Arc& piece : pieces) {
        EXPECT_TRUE(krGeometryUtils::IsExtremumPointsInEndpoints(piece)) << start << ' ' << sweep;
        // Compared exactly, because the pieces share the point itself; the sweeps are sums of
        // rounded angles and get a tolerance.
        EXPECT_EQ(piece.GetStartPoint(), joint);
        joint = piece.GetEndPoint();
        turned += piece.GetSweepAngle();
      }
      EXPECT_EQ(joint, arc.GetEndPoint());
      EXPECT_NEAR(turned, sweep, 1e-10);
      const double first = std::min(start, start + sweep), last = std::max(start, start + sweep);
      // Counts the quadrants that the arc enters. From 33 over 91 degrees it is ceil(124 / 90) -
      // floor(33 / 90) = 2 - 0 = 2.
      EXPECT_EQ(pieces.size(), static_cast<size_t>(std::ceil(last / 90) - std::floor(first / 90)));
    }
  }
  // The cut at 90 leaves a last piece of 10 degrees with this chord. A tolerance just below it
  // still cuts the arc, one just above leaves it whole.
  const double chord = 2 * std::sin(5 * mathdef::kDegToRad);
  EXPECT_EQ(SplitArc(Arc({0, 0}, 1, 0, 100), chord * 0.999).size(), 2u);
  EXPECT_EQ(SplitArc(Arc({0, 0}, 1, 0, 100), chord * 1.001).size(), 1u);
}

TEST(PolygonInsidePolygon, TouchingIsAllowed) {
  // A square with a notch cut from the top down to (2, 1). At y = 2.5 the notch reaches from x = 1
  // to 3, so an edge from 0.5 to 3.5 at that height leaves the polygon although both its ends are
  // inside. Looking at the points alone is therefore not enough.
  const PolyLine outer{{0, 0}, {4, 0}, {4, 4}, {2, 1}, {0, 4}, {0, 0}};
  const struct {
    const char* name;
    PolyLine inner;
    bool isInside;
  } cases[] = {
      {"clear", {{0.5, 0.5}, {1, 0.5}, {1, 1}, {0.5, 0.5}}, true},
      {"along a side", {{1, 0}, {2, 0}, {1, 0.5}, {1, 0}}, true},
      {"equal", outer, true},
      {"crossing", {{0.5, 0.5}, {5, 0.5}, {1, 1}, {0.5, 0.5}}, false},
      {"over the notch, all points inside",
       {{0.5, 2.5}, {0.5, 0.5}, {3.5, 0.5}, {3.5, 2.5}, {0.5, 2.5}},
       false},
      {"over the notch from corner to corner", {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}}, false},
      {"apart", {{5, 5}, {6, 5}, {6, 6}, {5, 5}}, false},
      {"outside, touching", {{4, 1}, {5, 1}, {5, 2}, {4, 1}}, false},
      {"around it", {{-1, -1}, {9, -1}, {9, 9}, {-1, 9}, {-1, -1}}, false},
      {"leaves where its corner touches a side", {{1, 1}, {1, 2.5}, {1, 4}, {0.5, 1}, {1, 1}}, false},
      {"a point", {{1, 1}}, true},
  };
  for (const auto& c : cases) {
    // Rounding blurs all contacts of the turned ones.
    for (const double angle : {0.0, 17.3, 200.1}) {
      // Rotate changes the polygon in place, so every angle starts from fresh copies and rounding
      // does not add up.
      PolyLine turnedOuter = outer, turnedInner = c.inner;
      turnedOuter.Rotate(angle);
      turnedInner.Rotate(angle);
      EXPECT_EQ(IsPolygonInsidePolygon(turnedOuter, turnedInner), c.isInside) << c.name << ' ' << angle;
    }
  }
  // An empty outer polygon contains nothing, whereas an empty inner one or an open outer one is an
  // error.
  EXPECT_FALSE(IsPolygonInsidePolygon(PolyLine(), outer));
  EXPECT_THROW(IsPolygonInsidePolygon(outer, PolyLine()), misc::krException);
  EXPECT_THROW(IsPolygonInsidePolygon(PolyLine{{0, 0}, {1, 0}}, outer), misc::krException);
}

}  // namespace
