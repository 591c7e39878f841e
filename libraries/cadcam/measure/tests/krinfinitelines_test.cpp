/*
 * Checks where lines extended beyond their ends meet in the plane, and whether a line in space
 * passes through a triangle. Parameters count from 0 at the start of a line to 1 at its end and
 * may lie outside. Lines of no length act as points.
 */
#include "cadcam/measure/krinfinitelines.h"

#include <gtest/gtest.h>

namespace {

using namespace cadcam;
using namespace cadcam::krIntersection;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;

TEST(InfiniteLines, MeetAtParameters) {
  const struct {
    const char* name;
    Line first, second;
    bool meet;
    // For {4, 1} to {4, 3} the height 0 lies half a length before the start, hence -0.5. Lines
    // that coincide give 0 and 0.
    double t1, t2;
  } cases[] = {
      {"crossing", {{0, 0}, {2, 0}}, {{1, -1}, {1, 1}}, true, 0.5, 0.5},
      {"beyond both", {{0, 0}, {2, 0}}, {{4, 1}, {4, 3}}, true, 2, -0.5},
      {"parallel", {{0, 0}, {1, 0}}, {{0, 1}, {1, 1}}, false, 7, 7},
      {"equal lines", {{0, 0}, {1, 0}}, {{2, 0}, {3, 0}}, true, 0, 0},
      {"almost parallel", {{0, 0}, {1, 0}}, {{0, 1e-12}, {1, 2e-12}}, true, -1, -1},
      {"short", {{0, 0}, {0, 1e-6}}, {{-1e-6, 5e-7}, {1e-6, 5e-7}}, true, 0.5, 0.5},
      {"point on the second", {{2, 2}, {2, 2}}, {{0, 0}, {1, 1}}, true, 0, 2},
      {"point off the second", {{2, 1}, {2, 1}}, {{0, 0}, {1, 1}}, false, 7, 7},
      {"point on the first", {{0, 0}, {1, 1}}, {{2, 2}, {2, 2}}, true, 2, 0},
      {"equal points", {{2, 2}, {2, 2}}, {{2, 2}, {2, 2}}, true, 0, 0},
      {"two points", {{2, 2}, {2, 2}}, {{1, 2}, {1, 2}}, false, 7, 7},
  };
  for (const auto& c : cases) {
    // Values that no answer has: they must survive when the lines don't meet.
    double t1 = 7, t2 = 7;
    Point point(9, 9);
    EXPECT_EQ(GetLinesIntersectionParameters(c.first, c.second, t1, t2), c.meet) << c.name;
    EXPECT_NEAR(t1, c.t1, 1e-12) << c.name;
    EXPECT_NEAR(t2, c.t2, 1e-12) << c.name;
    EXPECT_EQ(GetLinesIntersectionPoint(c.first, c.second, point), c.meet) << c.name;
    EXPECT_EQ(point == Point(9, 9), !c.meet) << c.name;
  }
  Point point;
  EXPECT_TRUE(GetLinesIntersectionPoint({{0, 0}, {2, 0}}, {{4, 1}, {4, 3}}, point));
  EXPECT_EQ(point, Point(4, 0));
}

TEST(InfiniteLines, PassThroughTriangles) {
  const auto meets = [](const krTPoint3d<double>& origin, const krTPoint3d<double>& direction) {
    return LineIntersectsTriangle(origin, direction, {0, 0, 0}, {1, 0, 0}, {0, 1, 0});
  };
  EXPECT_TRUE(meets({0.2, 0.2, 1}, {0, 0, 1}));
  EXPECT_TRUE(meets({0.2, 0.2, 1}, {0, 0, -3}));
  EXPECT_TRUE(meets({0.5, 0.5, 1}, {0, 0, 1}));  // on a side
  EXPECT_TRUE(meets({0, 0, 1}, {0, 0, 1}));      // at a corner
  EXPECT_FALSE(meets({0.6, 0.6, 1}, {0, 0, 1}));
  EXPECT_FALSE(meets({-0.1, 0.2, 1}, {0, 0, 1}));
  EXPECT_FALSE(meets({0.2, 0.2, 0}, {1, 0, 0}));  // in the plane
  // The verdict mustn't depend on the size of the triangle or the length of the direction: 0.2 +
  // 0.2 is inside, 0.6 + 0.6 beyond the slanted side.
  for (const double size : {1e-6, 1e6}) {
    for (const double part : {0.2, 0.6}) {
      EXPECT_EQ(LineIntersectsTriangle({part * size, part * size, 1}, {0, 0, 1e-3}, {0, 0, 0}, {size, 0, 0},
                                       {0, size, 0}),
                part < 0.5);
    }
  }
}

}  // namespace
