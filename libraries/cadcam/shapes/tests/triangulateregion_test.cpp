/*
 * Checks TriangulatePolygonWithHoles, whose first polyline is the outline and whose others are
 * holes. Small regions are checked triangle by triangle, including outlines that touch themselves,
 * and unsound ones by their error code. Large and crowded regions are checked by their total area,
 * which would be off if triangles were missing or lay on top of each other.
 */
#include "cadcam/shapes/triangulateregion.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/intersect/krpointlocation.h"
#include "cadcam/intersect/krpolylineintersection.h"
#include "mathdef/krwmexception.h"

namespace {

using namespace cadcam;
using Point2d = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Region = std::vector<PolyLine>;

PolyLine MakeSquare(const Point2d& corner, double size) {
  const auto [x, y] = corner;
  return {{x, y}, {x + size, y}, {x + size, y + size}, {x, y + size}, {x, y}};
}

// Takes a copy, so the caller's polyline keeps its direction.
PolyLine Reversed(PolyLine polyline) {
  polyline.Reverse();
  return polyline;
}

// The triangles run counter-clockwise and have their middles inside the outline and outside the holes.
double GetCheckedArea(const Region& region) {
  double area = 0;
  for (const auto& [a, b, c] : TriangulatePolygonWithHoles(region)) {
    const double twice = (b - a).Cross(c - a);
    // Triangles without area fail here as well, not just those that run clockwise.
    EXPECT_GT(twice, 0);
    area += twice / 2;
    for (const PolyLine& polyline : region) {
      const bool isInside = GetPointLocation((a + b + c) / 3, polyline, 0) == PointLocation::Inside;
      // The outline is recognised by its address, so the loop has to go over references into the
      // region and not over copies.
      EXPECT_EQ(isInside, &polyline == &region[0]);
    }
  }
  return area;
}

TEST(TriangulateRegion, CoversRegions) {
  // Outlines and holes may run either way. Outlines may also touch themselves in a corner or go
  // along a bridge and back, which adds no area: the hole cut free by a bridge leaves 9 - 1 = 8.
  // Shapes without area, even one 1e-13 high, give no triangles and don't raise.
  const struct {
    const char* name;
    Region region;
    double area;
  } cases[] = {
      {"nothing", {}, 0},
      {"square", {MakeSquare({0, 0}, 1)}, 1},
      {"clockwise square", {Reversed(MakeSquare({0, 0}, 1))}, 1},
      {"hole", {MakeSquare({0, 0}, 3), MakeSquare({1, 1}, 1)}, 8},
      {"clockwise hole", {MakeSquare({0, 0}, 3), Reversed(MakeSquare({1, 1}, 1))}, 8},
      {"there and back", {{{0, 0}, {1, 1}, {0, 0}}}, 0},
      {"flat", {{{0, 0}, {1, 0}, {1, 1e-13}, {0, 0}}}, 0},
      {"repeated points", {{{0, 0}, {0, 0}, {1, 0}, {1, 0}, {1, 1}, {0, 0}, {0, 0}}}, 0.5},
      {"squares that touch in a corner",
       {{{0, 0}, {1, 0}, {1, 1}, {2, 1}, {2, 2}, {1, 2}, {1, 1}, {0, 1}, {0, 0}}},
       2},
      {"squares joined by a bridge",
       {{{0, 0}, {1, 0}, {1, 1}, {2, 1}, {3, 1}, {3, 2}, {2, 2}, {2, 1}, {1, 1}, {0, 1}, {0, 0}}},
       2},
      {"a bridge that runs on into a side",
       {{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}, {3, 0}, {3, 1}, {2, 1}, {2, 0}, {0, 0}}},
       2},
      {"a hole cut free by a bridge",
       {{{0, 0}, {3, 0}, {3, 3}, {0, 3}, {0, 0}, {1, 1}, {1, 2}, {2, 2}, {2, 1}, {1, 1}, {0, 0}}},
       8},
      {"a dead end", {{{0, 0}, {1, 0}, {3, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}}}, 1},
  };
  for (const auto& [name, region, area] : cases) {
    SCOPED_TRACE(name);
    EXPECT_NEAR(GetCheckedArea(region), area, 1e-12);
  }
}

TEST(TriangulateRegion, RefusesUnsoundRegions) {
  // The outline that goes twice round has its inner loop in the same direction as the outer one,
  // unlike the hole on a bridge in the test above, which runs against its outline and is accepted.
  // An outline that is not closed has a code of its own.
  const struct {
    const char* name;
    Region region;
    uint32_t code;
  } cases[] = {
      {"a hole outside", {MakeSquare({0, 0}, 1), MakeSquare({2, 0}, 1)}, 7053},
      {"a hole across the outline", {MakeSquare({0, 0}, 2), MakeSquare({1, 1}, 2)}, 7053},
      {"a hole that touches the outline", {MakeSquare({0, 0}, 3), MakeSquare({0, 1}, 1)}, 7053},
      {"holes in each other", {MakeSquare({0, 0}, 5), MakeSquare({1, 1}, 3), MakeSquare({2, 2}, 1)}, 7053},
      {"an outline that crosses itself", {{{0, 0}, {2, 2}, {2, 0}, {0, 3}, {0, 0}}}, 7053},
      {"twice round", {{{0, 0}, {3, 0}, {0, 3}, {0, 0}, {2, 0.5}, {0.5, 2}, {0, 0}}}, 7053},
      {"no number", {{{0, 0}, {1, 0}, {std::nan(""), 1}, {0, 1}, {0, 0}}}, 7053},
      {"an open outline", {{{0, 0}, {1, 0}, {1, 1}}}, 2192},
  };
  for (const auto& [name, region, code] : cases) {
    try {
      TriangulatePolygonWithHoles(region);
      // A region that is accepted by mistake ends here, since no exception leads to the check of
      // the code.
      ADD_FAILURE() << name;
    } catch (const misc::krException& exception) {
      EXPECT_EQ(exception.GetErrorCode(), code) << name;
    }
  }
}

// Whole rows of corners lie in line. Slow ways through them would take minutes.
TEST(TriangulateRegion, CoversLongCombs) {
  constexpr int kTeeth = 10'000;
  // The back of the comb, one unit high. The teeth follow from x = 0 to the right, and closing
  // leads back to the first point.
  PolyLine comb{{kTeeth, 0}, {kTeeth, -1}, {0, -1}};
  for (int i = 0; i < kTeeth; ++i) {
    for (const Point2d& p : {Point2d(0, 0), Point2d(0, 5), Point2d(0.5, 5), Point2d(0.5, 0)}) {
      comb.AddPoint(p + Point2d(i, 0));
    }
  }
  comb.Close();
  // Turned, so that the rows no longer follow an axis and rounding moves their corners slightly
  // out of line.
  comb.Rotate(30);
  double area = 0;
  for (const auto& [a, b, c] : TriangulatePolygonWithHoles({comb})) area += (b - a).Cross(c - a) / 2;
  // Each unit of length has 1 of the back and 0.5 * 5 = 2.5 of a tooth.
  EXPECT_NEAR(area, 3.5 * kTeeth, 1e-6);
}

TEST(TriangulateRegion, JoinsManyHoles) {
  constexpr int kSide = 200;
  // The outline has side 401 and leaves a margin of 1 around 200 * 200 holes of side 1 that stand
  // 1 apart. The expected area is 401 * 401 - 40000 = 120801.
  Region region{MakeSquare({-1, -1}, 2 * kSide + 1)};
  for (int i = 0; i < kSide * kSide; ++i) region.push_back(MakeSquare(Point2d(i % kSide, i / kSide) * 2, 1));
  double area = 0;
  for (const auto& [a, b, c] : TriangulatePolygonWithHoles(region)) area += (b - a).Cross(c - a) / 2;
  EXPECT_NEAR(area, region[0].Area() - kSide * kSide, 1e-6);
}

// Bridges between close holes must not cross each other.
TEST(TriangulateRegion, JoinsCrowdedHoles) {
  // The fixed seed gives the same sequence of numbers in each run, so a failing round can be
  // repeated.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0.1, 9.9), offset(-1, 1);
  size_t holes = 0;
  for (int round = 0; round < 100; ++round) {
    Region region{MakeSquare({0, 0}, 10)};
    for (int i = 0; i < 100; ++i) {
      const Point2d p(place(random), place(random));
      // The first corner lies inside the outline, but the others may be up to 1 away and reach
      // beyond it.
      PolyLine hole{p, p + Point2d(offset(random), offset(random)),
                    p + Point2d(offset(random), offset(random))};
      hole.Close();
      // A hole is kept if it crosses no polyline so far and overlaps no other hole. The outline is
      // left out of the overlap test because a hole within it overlaps it by nature.
      const bool isFree = std::none_of(region.begin(), region.end(), [&](const PolyLine& other) {
        return krIntersection::PolyLinesIntersect(hole, other) ||
               (&other != &region[0] && krIntersection::ClosedPolyLinesOverlap(hole, other));
      });
      if (isFree) region.push_back(hole);
    }
    // The holes are apart from each other, so their areas can be taken off one by one.
    double area = region[0].Area();
    for (size_t i = 1; i < region.size(); ++i) area -= region[i].Area();
    ASSERT_NEAR(GetCheckedArea(region), area, 1e-9) << round;
    holes += region.size() - 1;
  }
  // Guards the test itself: with too few holes accepted, the rounds would not be crowded. It asks
  // for more than 20 per round on average.
  EXPECT_GT(holes, 2000u);
}

}  // namespace
