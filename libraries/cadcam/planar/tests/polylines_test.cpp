/*
 * Tests the thinning of flat polylines and the addressing of places on spatial ones. Thinning is
 * checked by exact point lists and, for a long random walk, by the distance of every original
 * point to the result. A place on a spatial polyline is a number whose whole part selects the
 * segment and whose fraction is the way along it. Lookup, splitting and moving the start are all
 * tested with this number.
 */
#include <gtest/gtest.h>

#include <random>

#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/planar/kr3dpolylineutils.h"

namespace cadcam {
namespace {

using PolyLine = kr2dPolyLine<double>;
using Points = std::vector<krTPoint2d<double>>;

// The limit is 0.5, and a segment of exactly that length stays. In the first case 1 is far enough
// from 0, but the end at 1.05 is too close to it and must survive, so 1 gives way. A polyline that
// is short as a whole keeps both ends.
TEST(RemoveShortSegments, KeepsTheEnds) {
  const struct {
    PolyLine input;
    Points expected;
  } cases[] = {
      {{{0, 0}, {0.1, 0}, {1, 0}, {1.05, 0}}, {{0, 0}, {1.05, 0}}},
      {{{0, 0}, {0.1, 0}}, {{0, 0}, {0.1, 0}}},
      {{{0, 0}, {0.1, 0}, {0.2, 0}}, {{0, 0}, {0.2, 0}}},
      {{{0, 0}, {0.5, 0}, {0.6, 0}, {1, 0}, {2, 0}}, {{0, 0}, {0.5, 0}, {1, 0}, {2, 0}}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(kr2dPolyLineUtils::RemoveShortSegments(c.input, 0.5).GetPoints(), c.expected);
}

TEST(RemoveShortSegments, ClosesAndDropsPolylines) {
  // The version for lists also drops and closes: the empty polyline and the one of length 0.05
  // vanish, and the end at (0, 0.01) moves onto the start because it is within 0.1.
  std::vector<PolyLine> polylines{
      {}, {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0.01}}, {{5, 5}, {5, 5.05}}, {{0, 0}, {3, 0}}};
  kr2dPolyLineUtils::RemoveShortSegments(polylines, 0.1);
  ASSERT_EQ(polylines.size(), 2);
  EXPECT_EQ(polylines[0].GetPoints(), Points({{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}}));
  EXPECT_EQ(polylines[1].GetPoints().size(), 2);
}

// A point exactly at the tolerance of 0.5 stays. Closed shapes may lose their start too: (2, 0)
// lies amid an edge, so the square begins at (0, 0) instead. A closed shape thinner than the
// tolerance collapses to an open line of two points.
TEST(Simplify, FollowsTheShape) {
  const struct {
    PolyLine input;
    Points expected;
  } cases[] = {
      {{{0, 0}, {1, 0}, {2, 0}, {3, 0}}, {{0, 0}, {3, 0}}},
      {{{0, 0}, {1, 0.5}, {2, 0}}, {{0, 0}, {1, 0.5}, {2, 0}}},  // exactly at the tolerance
      {{{0, 0}, {4, 0}, {4, 2}, {4, 4}, {0, 4}, {0, 0}}, {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}}},
      {{{2, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}, {2, 0}}, {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}}},
      {{{0, 0}, {4, 0.1}, {0, 0}}, {{0, 0}, {4, 0.1}}},
  };
  for (const auto& c : cases) EXPECT_EQ(kr2dPolyLineUtils::Simplify(c.input, 0.5).GetPoints(), c.expected);
}

TEST(Simplify, StaysWithinTheTolerance) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> step(-1, 1);
  // The steps drift to the right by 0.5 on average, so the walk has a direction but may still turn
  // back.
  PolyLine walk;
  krTPoint2d<double> p;
  for (int i = 0; i < 2000; ++i) walk.AddPoint(p += {step(random) + 0.5, step(random)});
  const Points reduced = kr2dPolyLineUtils::Simplify(walk, 2).GetPoints();
  EXPECT_LT(reduced.size(), 800);
  size_t segment = 0;
  for (const auto& point : walk.GetPoints()) {
    // The reduced points are a subset of the walk in the same order, so meeting the next one means
    // that its segment is done. The bound keeps segment + 1 valid for the last segment.
    if (segment + 2 < reduced.size() && point == reduced[segment + 1]) ++segment;
    EXPECT_LT(kr2dPolyLineUtils::DistanceToSegment(point, reduced[segment], reduced[segment + 1]), 2);
  }
}

using PolyLine3d = kr3dPolyLine<double>;
using Point3d = krTPoint3d<double>;

TEST(kr3dPolyLineUtils, AddressesPointsByParameter) {
  // The segments are 4 and 2 long. Parameter 1.5 is therefore half way up the second one, at (4,
  // 1, 0), after a length of 4 + 1 = 5.
  const PolyLine3d line{{0, 0, 0}, {4, 0, 0}, {4, 2, 0}};
  const struct {
    double t;
    Point3d point;
    double length;
  } cases[] = {
      {-1, {0, 0, 0}, 0},  {0, {0, 0, 0}, 0}, {0.25, {1, 0, 0}, 1}, {1, {4, 0, 0}, 4},
      {1.5, {4, 1, 0}, 5}, {2, {4, 2, 0}, 6}, {2.5, {4, 2, 0}, 6},  {9, {4, 2, 0}, 6},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(kr3dPolyLineUtils::GetPointAtParameter(line, c.t), c.point) << c.t;
    EXPECT_EQ(kr3dPolyLineUtils::GetLengthAtParameter(line, c.t), c.length) << c.t;
    // Parameters outside 0 to 2 are clamped to the ends, so the way back from the length gives the
    // clamped value.
    EXPECT_EQ(kr3dPolyLineUtils::GetParameterAtLength(line, c.length), std::clamp(c.t, 0.0, 2.0)) << c.t;
  }
  // The nearest point is (1, 0, 0), a quarter of the first segment.
  EXPECT_EQ(kr3dPolyLineUtils::GetClosestParameter(line, {1, -3, 7}), 0.25);
  EXPECT_EQ(kr3dPolyLineUtils::GetClosestParameter(line, {9, 9, 9}), 2);
  EXPECT_EQ(kr3dPolyLineUtils::GetClosestParameter({{5, 5, 5}}, {9, 9, 9}), 0);
}

TEST(kr3dPolyLineUtils, SplitsWithoutDoublingVertices) {
  const PolyLine3d line{{0, 0, 0}, {4, 0, 0}, {4, 2, 0}};
  // A cut inside a segment adds its point to both parts; a cut at the vertex 1 uses that vertex
  // for both, giving 2 and 2 points. At 0 the first part is empty, but at 2 the second still holds
  // the end point, and it becomes empty at 3.
  const struct {
    double t;
    size_t first, second;
  } cases[] = {{0, 0, 3}, {0.5, 2, 3}, {1, 2, 2}, {1.5, 3, 2}, {2, 3, 1}, {2.5, 3, 1}, {3, 3, 0}};
  for (const auto& c : cases) {
    const auto [first, second] = kr3dPolyLineUtils::SplitAtParameter(line, c.t);
    EXPECT_EQ(first.GetPoints().size(), c.first) << c.t;
    EXPECT_EQ(second.GetPoints().size(), c.second) << c.t;
    EXPECT_EQ(first.GetLength() + second.GetLength(), 6) << c.t;
  }
}

TEST(kr3dPolyLineUtils, StartsClosedPolylinesAnywhere) {
  const PolyLine3d triangle{{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {0, 0, 0}};
  // A start inside a segment adds a point, as the old start stays as a vertex: 4 points become 5.
  // At an existing vertex the number stays. Values past the last parameter, 3, mean the old start.
  const struct {
    double t;
    Point3d start;
    size_t size;
  } cases[] = {
      {0, {0, 0, 0}, 4}, {0.5, {2, 0, 0}, 5}, {2, {4, 3, 0}, 4}, {3.5, {0, 0, 0}, 4}, {4, {0, 0, 0}, 4}};
  for (const auto& c : cases) {
    PolyLine3d line = triangle;
    kr3dPolyLineUtils::SetBeginAtParameter(c.t, line);
    EXPECT_EQ(line.GetStartPoint(), c.start) << c.t;
    EXPECT_EQ(line.GetPoints().size(), c.size) << c.t;
    EXPECT_TRUE(line.IsClosed());
    // The sides are 4, 3 and 5, and turning the polyline must not change their sum.
    EXPECT_EQ(line.GetLength(), 12);
  }
  PolyLine3d open{{0, 0, 0}, {4, 0, 0}};
  // An open polyline has no other place to begin, so it is refused and left as it was.
  EXPECT_THROW(kr3dPolyLineUtils::SetBeginAtParameter(0.5, open), misc::krException);
  EXPECT_EQ(open.GetPoints().size(), 2);
}

}  // namespace
}  // namespace cadcam
