/*
 * Tests where a line meets a box in space and where two lines in the plane meet, on ordinary,
 * degenerate and overflowing input. The box cases come from a table and share one loop.
 */
#include "cadcam/geometry/krlineintersectors.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr2dline.h"

namespace {

using Line2d = cadcam::kr2dLine<double>;
using Point2d = cadcam::krTPoint2d<double>;
using Point3d = cadcam::krTPoint3d<double>;

TEST(IntersectLineWithBox, GivesEntryAndExit) {
  const cadcam::kr3dBoundingBox<double> unit({0, 0, 0}, {1, 1, 1});
  const struct {
    const char* name;
    Point3d start, end;
    // False lets the line run on beyond both ends, so the one from x = -2 to -1 still meets the
    // box at 0 and 1.
    bool isSegment;
    // In the order from start to end, since they are compared by index.
    std::vector<Point3d> points;
  } cases[] = {
      {"through two faces", {-1, 0.5, 0.5}, {2, 0.5, 0.5}, true, {{0, 0.5, 0.5}, {1, 0.5, 0.5}}},
      {"ends inside", {0.5, -1, 0.5}, {0.5, 0.25, 0.5}, true, {{0.5, 0, 0.5}, {0.5, 0.25, 0.5}}},
      {"wholly inside", {0.25, 0.5, 0.5}, {0.75, 0.5, 0.5}, true, {{0.25, 0.5, 0.5}, {0.75, 0.5, 0.5}}},
      {"stops before", {-2, 0.5, 0.5}, {-1, 0.5, 0.5}, true, {}},
      {"infinite reaches it", {-2, 0.5, 0.5}, {-1, 0.5, 0.5}, false, {{0, 0.5, 0.5}, {1, 0.5, 0.5}}},
      {"misses", {0, 0, 2}, {1, 1, 2}, false, {}},
      {"corner", {2, 0, 1}, {0, 2, 1}, false, {{1, 1, 1}}},
      {"no length", {0.5, 0.5, 0.5}, {0.5, 0.5, 0.5}, true, {{0.5, 0.5, 0.5}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto points = cadcam::IntersectLineWithBox({c.start, c.end}, unit, c.isSegment);
    // Has to end the test on a mismatch, or the loop could read past the shorter vector.
    ASSERT_EQ(points.size(), c.points.size());
    for (size_t i = 0; i < points.size(); ++i) EXPECT_LT(Distance(points[i], c.points[i]), 1e-15);
  }
  EXPECT_THROW(cadcam::IntersectLineWithBox({}, unit, false), krcadcamException);
  EXPECT_THROW(cadcam::IntersectLineWithBox({}, {}, true), misc::krException);
}

TEST(IntersectLines2d, TellsCrossingFromOverlap) {
  const Line2d first({0, 0}, {2, 2});
  std::vector<Point2d> points;
  EXPECT_TRUE(IntersectLines2d(first, Line2d({0, 2}, {2, 0}), points));
  ASSERT_EQ(points.size(), 1u);
  EXPECT_LT(Distance(points[0], Point2d(1, 1)), 1e-15);

  // Lines on top of each other give false, yet the points hold the ends of the first. Parallel
  // ones apart from each other give false and clear what the last call left.
  EXPECT_FALSE(IntersectLines2d(first, Line2d({1, 1}, {3, 3}), points));
  EXPECT_EQ(points, (std::vector<Point2d>{{0, 0}, {2, 2}}));
  EXPECT_FALSE(IntersectLines2d(first, Line2d({1, 0}, {3, 2}), points));
  EXPECT_TRUE(points.empty());
}

// The process would end otherwise.
TEST(LineIntersectors, RefuseEndsThatOverflow) {
  // 1e200 is finite, but its square exceeds the range of double, so it is refused like the other
  // two.
  for (const double wrong : {double{NAN}, double{INFINITY}, 1e200}) {
    std::vector<Point2d> points;
    EXPECT_THROW(IntersectLines2d(Line2d({0, 0}, {wrong, 1}), Line2d({0, 2}, {2, 0}), points),
                 misc::krException);
    for (const bool isSegment : {false, true}) {
      EXPECT_THROW(
          cadcam::IntersectLineWithBox({{0, 0, 0}, {1, wrong, 1}}, {{0, 0, 0}, {1, 1, 1}}, isSegment),
          misc::krException);
    }
  }
}

}  // namespace
