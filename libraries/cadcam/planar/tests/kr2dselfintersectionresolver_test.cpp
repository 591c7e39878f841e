/*
 * Checks that crossing or touching closed polylines are cut into loops that cover the same
 * even-odd region and, when a shift is given, no longer touch. Fixed cases compare the loops point
 * by point, including their order and start, and random ones test the parity of sample points.
 */
#include "cadcam/planar/kr2dselfintersectionresolver.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/intersect/krpointlocation.h"

namespace {

using namespace cadcam;
using kr2dSelfintersectionResolver::Resolve;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using PolyLines = std::vector<PolyLine>;

PolyLine MakeRectangle(double left, double bottom, double right, double top) {
  return {{left, bottom}, {right, bottom}, {right, top}, {left, top}, {left, bottom}};
}

TEST(SelfintersectionResolver, CutsIntoLoops) {
  const struct {
    const char* name;
    PolyLines polylines;
    std::vector<std::vector<Point>> loops;
  } cases[] = {
      {"nothing to do", {{{0, 0}, {0, 1}, {1, 1}, {0, 0}}}, {{{0, 0}, {0, 1}, {1, 1}, {0, 0}}}},
      {"spike", {{{0, 0}, {1, 0}, {3, 0}, {1, 0}, {1, 1}, {0, 0}}}, {{{0, 0}, {1, 0}, {1, 1}, {0, 0}}}},
      {"no area", {{{0, 0}, {1, 0}, {2, 0}, {0, 0}}}, {}},
      {"eight",
       {{{0, 0}, {2, 2}, {2, 0}, {0, 2}, {0, 0}}},
       {{{0, 0}, {1, 1}, {2, 0}, {2, 2}, {1, 1}, {0, 2}, {0, 0}}}},
      {"neighbours",
       {MakeRectangle(0, 0, 1, 1), MakeRectangle(1, 0, 2, 1)},
       {{{0, 0}, {1, 0}, {2, 0}, {2, 1}, {1, 1}, {0, 1}, {0, 0}}, {{1, 0}, {1, 1}, {1, 0}}}},
  };
  for (const auto& [name, polylines, expected] : cases) {
    std::vector<std::vector<Point>> loops;
    for (const PolyLine& loop : Resolve(polylines, 0)) loops.push_back(loop.GetPoints());
    EXPECT_EQ(loops, expected) << name;
  }
}

TEST(SelfintersectionResolver, PullsCornersApart) {
  const PolyLines loops = Resolve({{{0, 0}, {2, 2}, {2, 0}, {0, 2}, {0, 0}}}, 0.1);
  ASSERT_EQ(loops.size(), 1u);
  // Both visits to the crossing at (1, 1) move by the shift of 0.1, one down and one up, which
  // leaves a neck 0.2 high between the halves.
  EXPECT_EQ(loops[0].GetPoints()[1], Point(1, 0.9));
  EXPECT_EQ(loops[0].GetPoints()[4], Point(1, 1.1));
  // Two equal rectangles coincide along their whole length, the hardest case for keeping loops
  // apart.
  EXPECT_FALSE(kr2dSelfIntersectionChecker::HasSelfIntersections(
      Resolve({MakeRectangle(0, 0, 2, 2), MakeRectangle(0, 0, 2, 2)}, 0.1)));
}

TEST(SelfintersectionResolver, RefusesOpenPolylinesAndWrongPoints) {
  EXPECT_THROW(Resolve({{{0, 0}, {1, 0}, {1, 1}}}, 0), misc::krException);
  EXPECT_THROW(Resolve({PolyLine()}, 0), krcadcamException);
  // The last value is finite, but its square already overflows a double.
  for (const double wrong : {HUGE_VAL, std::nan(""), 1e200}) {
    EXPECT_THROW(Resolve({{{0, 0}, {1, 0}, {1, wrong}, {0, 0}}}, 0), misc::krException) << wrong;
  }
}

// How many loops are round a point stays odd or even, and shifted loops have no point in common.
TEST(SelfintersectionResolver, KeepsTheEvenOddRegion) {
  std::mt19937 random(3);
  std::uniform_int_distribution<int> coordinate(0, 99);
  // Each loop round the point flips the result, so two nested loops count as outside whichever way
  // they run.
  const auto isInside = [](const PolyLines& polylines, const Point& p) {
    bool isOdd = false;
    for (const PolyLine& polyline : polylines) {
      isOdd ^= GetPointLocation(p, polyline, 0) == PointLocation::Inside;
    }
    return isOdd;
  };
  for (int round = 0; round < 300; ++round) {
    PolyLines polylines(1 + round % 3);
    for (PolyLine& polyline : polylines) {
      while (polyline.GetPoints().size() < 8) polyline.AddPoint(coordinate(random), coordinate(random));
      polyline.Close();
    }
    const PolyLines loops = Resolve(polylines, 0);
    for (int i = 0; i < 30; ++i) {
      // The corners have whole coordinates, and the fractions keep the samples away from them.
      const Point p(coordinate(random) + 0.4142, coordinate(random) + 0.7321);
      ASSERT_EQ(isInside(loops, p), isInside(polylines, p)) << round;
    }
    // Without a shift, loops may still meet at former crossings, so this check needs a second call
    // with a small one.
    ASSERT_FALSE(kr2dSelfIntersectionChecker::HasSelfIntersections(Resolve(polylines, 1e-4))) << round;
  }
}

}  // namespace
