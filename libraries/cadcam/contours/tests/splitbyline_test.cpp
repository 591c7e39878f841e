#include "cadcam/contours/splitbyline.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/intersect/intersectarcandsegment.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;

TEST(IntersectArcAndSegment, FindsCrossingsWithinBoth) {
  const double x = std::sqrt(0.75);
  const struct {
    const char* name;
    Arc arc;
    Line line;
    std::vector<Point> points;
  } cases[] = {
      {"two", {{0, 0}, 1, 0, 180}, {{-2, 0.5}, {2, 0.5}}, {{x, 0.5}, {-x, 0.5}}},
      {"below the arc", {{0, 0}, 1, 0, 180}, {{-2, -0.5}, {2, -0.5}}, {}},
      {"tangent", {{0, 0}, 1, 0, 180}, {{-2, 1}, {2, 1}}, {{0, 1}}},
      {"ends inside", {{0, 0}, 1, 0, 360}, {{0, 0}, {3, 0}}, {{1, 0}}},
      {"ends on the circle", {{0, 0}, 1, 0, 360}, {{0, 0}, {1 - 1e-13, 0}}, {{1, 0}}},
      {"stops short", {{0, 0}, 1, 0, 360}, {{0, 0}, {0.999, 0}}, {}},
      {"clockwise over the right side", {{0, 0}, 1, 90, -180}, {{0, 0.5}, {2, 0.5}}, {{x, 0.5}}},
      {"clockwise, left side", {{0, 0}, 1, 90, -180}, {{-2, 0.5}, {0, 0.5}}, {}},
      {"no length, on the arc", {{0, 0}, 1, 0, 180}, {{0, 1}, {0, 1}}, {{0, 1}}},
      {"no length, off the arc", {{0, 0}, 1, 0, 180}, {{0, 1.1}, {0, 1.1}}, {}},
      {"far away", {{1e4, 0}, 1e3, 0, 360}, {{0, 0}, {2e4, 0}}, {{1.1e4, 0}, {9e3, 0}}},
  };
  for (const auto& c : cases) {
    const auto points = IntersectArcAndSegment(c.arc, c.line);
    ASSERT_EQ(points.size(), c.points.size()) << c.name;
    for (size_t i = 0; i < points.size(); ++i) EXPECT_LE(Distance(points[i], c.points[i]), 1e-9) << c.name;
  }
}

double GetTotalLength(const kr2dPieces& pieces) {
  double length = 0;
  for (const auto& piece : pieces) length += piece->GetLength();
  return length;
}

TEST(SplitByLine, CutsLines) {
  const Line x({0, 0}, {1, 0});
  kr2dPieces left, right;
  EXPECT_TRUE(SplitLineByLine({{0.5, -1}, {0.5, 1}}, x, left, right));
  EXPECT_EQ(left.at(0)->GetStartPoint(), Point(0.5, 0));
  EXPECT_EQ(left.at(0)->GetEndPoint(), Point(0.5, 1));
  EXPECT_EQ(right.at(0)->GetStartPoint(), Point(0.5, -1));
  // Touching, and missing the segment: whole.
  EXPECT_TRUE(SplitLineByLine({{0.5, 0}, {0.5, 3}}, x, left, right));
  EXPECT_TRUE(SplitLineByLine({{5, -3}, {5, 1}}, x, left, right));
  EXPECT_EQ(GetTotalLength(left), 4);
  EXPECT_EQ(GetTotalLength(right), 5);
  EXPECT_FALSE(SplitLineByLine({{0.2, 0}, {3, 0}}, x, left, right));
  EXPECT_EQ(left.size() + right.size(), 4);
}

TEST(SplitByLine, CutsArcs) {
  const Line up({0, -2}, {0, 2}), high({-2, 0.5}, {2, 0.5});
  const double degree = M_PI / 180;
  const struct {
    const char* name;
    Arc arc;
    Line cut;
    size_t leftCount, rightCount;
    double leftLength, rightLength;
  } cases[] = {
      {"half circle", {{0, 0}, 1, 0, 180}, high, 1, 2, 120 * degree, 60 * degree},
      {"half circle, clockwise", {{0, 0}, 1, 180, -180}, high, 1, 2, 120 * degree, 60 * degree},
      {"circle", {{0, 0}, 1, 0, 360}, up, 1, 1, M_PI, M_PI},
      {"clockwise circle", {{0, 0}, 1, 45, -360}, up, 1, 1, M_PI, M_PI},
      {"circle that starts on the line", {{0, 0}, 1, 90, 360}, up, 1, 1, M_PI, M_PI},
      {"arc that starts on the line", {{0, 0}, 1, 90, 270}, up, 1, 1, M_PI, M_PI / 2},
      {"one crossing", {{0, 0}, 1, 0, 135}, up, 1, 1, M_PI / 4, M_PI / 2},
      {"touches", {{1, 0}, 1, 90, 180}, up, 0, 1, 0, M_PI},
      {"misses", {{-5, 0}, 1, 0, 360}, up, 1, 0, 2 * M_PI, 0},
  };
  for (const auto& c : cases) {
    kr2dPieces left, right;
    SplitArcByLine(c.arc, c.cut, left, right);
    EXPECT_EQ(left.size(), c.leftCount) << c.name;
    EXPECT_EQ(right.size(), c.rightCount) << c.name;
    EXPECT_NEAR(GetTotalLength(left), c.leftLength, 1e-12) << c.name;
    EXPECT_NEAR(GetTotalLength(right), c.rightLength, 1e-12) << c.name;
    for (const auto& piece : left) {
      EXPECT_EQ(piece.DynamicCast<Arc>()->IsClockwise(), c.arc.IsClockwise()) << c.name;
    }
  }
}

TEST(SplitByLine, JoinsTheArcsExactly) {
  for (const double sweep : {350.0, -350.0, 360.0, -360.0, 20.0}) {
    const Arc arc({1, 2}, 100, 355, sweep);
    for (const double part : {0.001, 0.3, 0.5, 0.999}) {
      const Point p = arc.GetPointAtAngle(355 + part * sweep);
      misc::krAutoPointer<Arc> first, second;
      SplitArcAtPoint(arc, p, first, second);
      EXPECT_EQ(first->GetStartPoint(), arc.GetStartPoint());
      EXPECT_EQ(first->GetEndPoint(), second->GetStartPoint());
      EXPECT_EQ(second->GetEndPoint(), arc.GetEndPoint());
      EXPECT_LE(Distance(first->GetEndPoint(), p), 1e-12);
      EXPECT_NEAR(first->GetSweepAngle(), part * sweep, 1e-10);
      EXPECT_NEAR(second->GetSweepAngle(), (1 - part) * sweep, 1e-10);
    }
    misc::krAutoPointer<Arc> first, second;
    EXPECT_THROW(SplitArcAtPoint(arc, arc.GetEndPoint(), first, second), misc::krException);
  }
}

}  // namespace
