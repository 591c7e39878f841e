/*
 * Checks the search for self-intersections on polylines, on contours with arcs and on sets of
 * curves. Small shapes with known answers come first, then random polylines, whose answers follow
 * from their construction or from a plain test of edge pairs. The random generators have fixed
 * seeds, and a failure prints its round, so that it can be found again. The last test pins down
 * which input is refused with an exception.
 */
#include "cadcam/intersect/kr2dselfintersectionchecker.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/measure/krsegmentintersection.h"

namespace cadcam {
namespace {

using namespace kr2dSelfIntersectionChecker;
using misc::MakeAutoPointer;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;

// Each edge cut into so many pieces.
PolyLine Refine(const PolyLine& polyline, int count) {
  // An edge adds its start and the points within it, but not its end, which the next edge adds;
  // the last point follows after the loop. Four edges cut into 64 pieces give 4 * 64 + 1 = 257
  // points. The polyline must not be empty, as back() is read.
  PolyLine result;
  const auto& points = polyline.GetPoints();
  for (size_t i = 1; i < points.size(); ++i) {
    for (int k = 0; k < count; ++k)
      result.AddPoint(points[i - 1] + (points[i] - points[i - 1]) * (1.0 * k / count));
  }
  result.AddPoint(points.back());
  return result;
}

TEST(HasSelfIntersections, OfPolylinesOfAnySize) {
  const struct {
    const char* name;
    PolyLine polyline;
    bool expected;
  } cases[] = {
      {"square", {{0, 0}, {8, 0}, {8, 8}, {0, 8}, {0, 0}}, false},
      {"corner beyond the far side", {{0, 0}, {8, 0}, {3, -2}, {0, 8}, {0, 0}}, true},
      {"ends on itself", {{0, 0}, {8, 0}, {8, 8}, {4, 0}}, true},
      {"touches its own corner", {{0, 0}, {8, 0}, {8, 8}, {0, 0}, {-8, -4}}, true},
      {"runs back on itself", {{0, 0}, {8, 0}, {4, 0}}, true},
      {"straight on", {{0, 0}, {8, 0}, {16, 0}}, false},
      {"two points", {{0, 0}, {8, 0}}, false},
  };
  // The square shows that the joint of a closed polyline is no intersection, while a corner that
  // returns to the start and then leaves it is one. Cutting whole coordinates into 64 parts is
  // exact in binary, so the refined points stay on their edges and the answer must not change.
  for (const auto& test : cases) {
    EXPECT_EQ(HasSelfIntersections(test.polyline), test.expected) << test.name;
    EXPECT_EQ(HasSelfIntersections(Contour(test.polyline)), test.expected) << test.name;
    EXPECT_EQ(HasSelfIntersections(Refine(test.polyline, 64)), test.expected) << test.name << ", refined";
  }
}

TEST(HasSelfIntersections, FindsWaysBackThatRoundingParts) {
  std::mt19937 random(4);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (int round = 0; round < 2000; ++round) {
    const Point a(100 * unit(random), 100 * unit(random)), way(30 * unit(random), 30 * unit(random));
    // Lies between 0.1 and 2.1, so 1 - part is below 0.9 and the third point of the first polyline
    // turns back along its first edge. In the second one the closing edge runs over the first:
    // with part 0.5 over half of it, with part 2 over all of it. Rounding moves these points
    // slightly off the common line, and the overlap must still be found.
    const double part = 1.1 + unit(random);
    EXPECT_TRUE(HasSelfIntersections(PolyLine{a, a + way, a + way * (1 - part)})) << round;
    EXPECT_TRUE(HasSelfIntersections(PolyLine{a, a + way, a + way + Point(way.y, -way.x), a + way * part, a}))
        << round;
  }
}

TEST(HasSelfIntersections, AgreesWithAllPairs) {
  std::mt19937 random(11);
  int simple = 0;
  for (int round = 0; round < 3000; ++round) {
    PolyLine polyline;
    for (size_t count = 3 + random() % 6; count > 0; --count) {
      polyline.AddPoint(random() % 1000 / 100.0, random() % 1000 / 100.0);
    }
    const auto& p = polyline.GetPoints();
    bool expected = false;
    for (size_t i = 1; i < p.size(); ++i) {
      // Starts two edges on, because neighbours share a point and would always count as meeting.
      // Three points have no such pair and are expected to be simple.
      for (size_t j = i + 2; j < p.size(); ++j) {
        expected = expected || krIntersection::SegmentsIntersect(p[i - 1], p[i], p[j - 1], p[j]);
      }
    }
    simple += !expected;
    ASSERT_EQ(HasSelfIntersections(polyline), expected) << round;
  }
  // Makes sure that the comparison has seen enough polylines without an intersection, so that a
  // constant answer of true could not pass.
  EXPECT_GT(simple, 300);
}

TEST(HasSelfIntersections, OfContoursWithArcs) {
  const auto make = [](double sweep) {
    Contour contour;
    contour.AddGeometry(MakeAutoPointer<Line>(Point(0, 0), Point(4, 0)));
    // The arc starts at (4, 0), where the line ends, and returns towards the line. After 170
    // degrees it is still above it; by 190 degrees it has crossed it at (2, 0).
    contour.AddGeometry(MakeAutoPointer<Arc>(Point(3, 0), 1.0, 0.0, sweep));
    return contour;
  };
  EXPECT_FALSE(HasSelfIntersections(make(170)));
  EXPECT_TRUE(HasSelfIntersections(make(190)));
  Contour circle;
  circle.AddGeometry(MakeAutoPointer<Arc>(Point(0, 0), Point(1, 0), Point(-1, 0), false));
  circle.AddGeometry(MakeAutoPointer<Arc>(Point(0, 0), Point(-1, 0), Point(1, 0), false));
  // The two half circles meet at both of their ends, which counts as joints and not as
  // intersections.
  EXPECT_FALSE(HasSelfIntersections(circle));
  EXPECT_TRUE(HasSelfIntersections(std::vector{circle, make(170)}));
}

TEST(HasSelfIntersections, OfSetsCountsTouchingMembers) {
  const PolyLine first{{0, 0}, {1, 0}}, second{{1, 0}, {2, 1}}, apart{{5, 0}, {6, 0}};
  // Both contain (1, 0). Within one polyline that would be a joint, but between members of a set
  // it is an intersection.
  EXPECT_TRUE(HasSelfIntersections(std::vector{first, second}));
  EXPECT_TRUE(HasSelfIntersections(std::vector{Refine(first, 40), Refine(second, 40)}));
  EXPECT_FALSE(HasSelfIntersections(std::vector{first, apart}));
}

TEST(HasSelfIntersections, RefusesWhatItCannotJudge) {
  PolyLine repeated{{0, 0}, {1, 0}, {1, 1}};
  repeated.GetPoints().insert(repeated.GetPoints().begin(), Point(0, 0));
  EXPECT_THROW(HasSelfIntersections(repeated), misc::krException);
  // The same repeated point is accepted here, and the answer comes from the other polyline, which
  // folds back.
  EXPECT_TRUE(HasSelfIntersectionsOrFoldBacks({repeated, PolyLine{{0, 0}, {1, 0}, {0, 0}}}));
  // The edges differ in length by a factor of about 1e13, which is refused rather than answered.
  EXPECT_THROW(HasSelfIntersections(PolyLine{{0, 0}, {1e-3, 0}, {1e10, 1}}), misc::krException);
  Contour contour;
  contour.AddGeometry(MakeAutoPointer<kr2dPoint<double>>(Point(0, 0)));
  EXPECT_THROW(HasSelfIntersections(contour), misc::krException);
}

}  // namespace
}  // namespace cadcam
