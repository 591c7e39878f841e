/*
 * Tests the merging of nearby points and the cutting of lines and arcs into pieces that share such
 * points. The points set is used in two phases: points go in with a number, Finalize sorts and
 * merges them, and lookups work from then on. The splitting tests compare which curve each piece
 * came from, first on small fixed cases. Random heaps of curves then check properties that hold
 * for any input, such as kept length and pieces that meet at their ends.
 */
#include "cadcam/planar/krsplitgeometries.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/intersect/krintersection.h"
#include "cadcam/planar/kruniquepointsset.h"

namespace cadcam {
namespace {

using krSplitGeometries::krSplitResult;
using krSplitGeometries::SplitGeometries;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Curves = std::vector<krLineOrArc>;

// Some cases below use offsets of 1e-7, which is under this distance and so has to count as the
// same place.
constexpr double kMergeDistance = 1e-6;

TEST(krUniquePointsSet, MergesEachAxisForItself) {
  // With a merge distance of 1, the x values 0, 0.5 and 0.8 become 0, while 1.6 starts a group of
  // its own. Groups are measured from their lowest value, so a chain of close values can't grow
  // without end.
  krUniquePointsSet set(1);
  set.Insert({0, 0}, 1);
  set.Insert({0.8, 0.5}, 3);  // joins the first
  set.Insert({1.6, 0}, 3);    // too far from the lowest of that group
  set.Insert({0.5, 10}, 3);   // far away, but its x is merged too
  set.Insert({0, 0}, 3);
  // Lookups before Finalize are refused.
  EXPECT_THROW(set.Find({0, 0}), misc::krException);
  set.Finalize();
  // The order is by y first and then by x, and the indices below refer to it.
  EXPECT_EQ(set.GetUniquePoints(), (std::vector<Point>{{0, 0}, {1.6, 0}, {0, 10}}));
  EXPECT_TRUE(std::ranges::equal(set.GetPoints(1), std::vector<uint32_t>{0}));
  EXPECT_TRUE(set.GetPoints(2).empty());
  // Number 3 was inserted four times, but two of its points merged, so three indices come back
  // without a duplicate.
  EXPECT_TRUE(std::ranges::equal(set.GetPoints(3), std::vector<uint32_t>{0, 1, 2}));
  // x = 1 is within 1 of the group at 0 and also near 1.6; the lower group wins. y = 10.5 joins
  // 10, which gives the point (0, 10).
  EXPECT_EQ(set.Find({1, 10.5}), 2u);
  EXPECT_THROW(set.Find({1.6, 10}), misc::krException);  // no such pair
  EXPECT_THROW(set.Find({5, 0}), misc::krException);
  // Finalize ends the first phase, so later inserts are refused.
  EXPECT_THROW(set.Insert({0, 0}, 0), misc::krException);
}

TEST(krUniquePointsSet, SortsManyPoints) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> coordinate(-100, 100);
  krUniquePointsSet set(0);
  std::vector<Point> points(5000);
  for (Point& point : points) set.Insert(point = {coordinate(random), coordinate(random)}, 0);
  set.Finalize();
  // Comparing y alone gives the expected order as long as no two points share a y.
  std::ranges::sort(points, [](const Point& a, const Point& b) { return a.y < b.y; });
  EXPECT_EQ(set.GetUniquePoints(), points);
}

// Files have both zeros where a contour lies on an axis.
TEST(krUniquePointsSet, TakesBothZerosForOne) {
  krUniquePointsSet set(1e-8);
  for (int i = 0; i < 5000; ++i) {
    // Both zeros compare equal but differ in their bits, so an order taken from the bits would
    // tear one row apart.
    const double zero = i % 3 == 1 ? -0.0 : 0.0;
    set.Insert({i % 100 * 1.0, i % 7 == 6 ? 5 : zero}, 0);
  }
  set.Finalize();
  // 100 values of x and 2 of y pair up in all combinations, since 100 and 7 have no common factor
  // and 5000 exceeds 700. The row at y = 0 comes first, then the one at y = 5.
  ASSERT_EQ(set.GetUniquePoints().size(), 200);
  for (int i = 0; i < 200; ++i) EXPECT_EQ(set.GetUniquePoints()[i], Point(i % 100, i / 100 * 5));
  EXPECT_EQ(set.Find({7, -0.0}), 7);
}

std::vector<size_t> GetSources(const krSplitResult& split) {
  std::vector<size_t> sources;
  for (const kr2dGeometryWithIndex& piece : split.pieces) sources.push_back(piece.sourceIndex);
  return sources;
}

// Each case lists the source curve of every expected piece. Arcs are cut at quadrant angles even
// when alone: from 30 degrees a full backward turn passes 0, -90, -180 and -270, which makes five
// pieces. A line along another cuts it at both ends but stays as a piece itself, whereas a single
// point cuts nothing.
TEST(SplitGeometries, CutsWhereCurvesMeet) {
  const struct {
    const char* name;
    Curves curves;
    std::vector<size_t> sources;
  } cases[] = {
      {"nothing", {}, {}},
      {"apart", {Line({0, 0}, {1, 0}), Line({0, 1}, {1, 2})}, {0, 1}},
      {"crossing", {Line({0, 0}, {2, 2}), Line({0, 2}, {2, 0})}, {0, 0, 1, 1}},
      {"T", {Line({1, 0}, {1, 1}), Line({0, 1}, {2, 1})}, {0, 1, 1}},
      {"corner", {Line({0, 0}, {1, 0}), Line({1, 0}, {1, 1})}, {0, 1}},
      {"half circle", {Arc({0, 0}, 1, 0, 180)}, {0, 0}},
      {"circle", {Arc({0, 0}, 1, 30, -360)}, {0, 0, 0, 0, 0}},
      {"point on a line", {Line({0, 0}, {2, 0}), Line({1, 0}, {1, 0})}, {0}},
      {"line along a line", {Line({0, 0}, {3, 0}), Line({1, 0}, {2, 0})}, {0, 0, 0, 1}},
      {"touching a crossing",
       {Line({0, 0}, {2, 2}), Line({0, 2}, {2, 0}), Line({0, 1 + 1e-7}, {2, 1 + 1e-7})},
       {0, 0, 1, 1, 2, 2}},
      {"too short", {Line({0, 0}, {1e-7, 0})}, {}},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    EXPECT_EQ(GetSources(SplitGeometries(row.curves, kMergeDistance)), row.sources);
  }
}

// Lines, arcs and circles that cross, touch and run along each other.
Curves MakeHeap(std::mt19937& random) {
  const auto pick = [&](int count) { return static_cast<int>(random() % count); };
  Curves curves;
  for (int i = 0; i < 12; ++i) {
    // Coarse grids for points, radii and angles make shared ends, tangents and overlaps frequent,
    // which free random numbers would hardly ever hit.
    const Point p(pick(7), pick(7)), q(pick(7) + 0.25 * pick(4), pick(7));
    if (pick(2) == 0 && p != q) {
      curves.emplace_back(Line(p, q));
    } else {
      // Equal points would give a line without length, so they lead to an arc too. Its sweep is 15
      // to 360 degrees in either direction.
      curves.emplace_back(Arc(p, 0.5 + pick(5), 15 * pick(24), (pick(24) + 1) * (pick(2) ? 15 : -15)));
    }
  }
  return curves;
}

TEST(SplitGeometries, PiecesMeetOnlyInTheirEnds) {
  std::mt19937 random(3);
  for (int round = 0; round < 400; ++round) {
    SCOPED_TRACE(round);
    const Curves curves = MakeHeap(random);
    const krSplitResult split = SplitGeometries(curves, kMergeDistance);
    double before = 0, after = 0;
    for (const krLineOrArc& curve : curves) before += AsGeometry(curve).GetLength();
    Curves pieces;
    for (const kr2dGeometryWithIndex& piece : split.pieces) {
      // The reference holds until the next emplace_back, which may move the pieces, so it is taken
      // anew in each pass.
      const kr2dGeometry<double>& geometry = AsGeometry(pieces.emplace_back(piece.geometry.ToLineOrArc()));
      after += geometry.GetLength();
      // Exact equality is meant: neighbours share a point by its index, and converted pieces must
      // not drift off it.
      ASSERT_EQ(geometry.GetStartPoint(), split.points[piece.start]);
      ASSERT_EQ(geometry.GetEndPoint(), split.points[piece.end]);
      for (const krLineOrArc& other : pieces) {
        // Stopping at the piece itself compares each pair once, as the later pieces make up for
        // the rest.
        if (&AsGeometry(other) == &geometry) break;
        for (const auto& record : krIntersection::Intersect(geometry, AsGeometry(other))) {
          const double toEnd = std::min(Distance(record.point, geometry.GetStartPoint()),
                                        Distance(record.point, geometry.GetEndPoint()));
          ASSERT_LT(toEnd, 1e-4) << record.point.x << " " << record.point.y;
        }
      }
    }
    // Cutting must neither lose nor double any length, apart from what merging moves.
    ASSERT_NEAR(before, after, 1e-3);
  }
}

TEST(SplitGeometries, PiecesRunWithTheirCurve) {
  std::mt19937 random(4);
  for (int round = 0; round < 100; ++round) {
    Curves curves = MakeHeap(random);
    const krSplitResult split = SplitGeometries(curves, kMergeDistance);
    AsGeometry(curves[0]).Reverse();
    const krSplitResult turned = SplitGeometries(curves, kMergeDistance);
    ASSERT_EQ(GetSources(split), GetSources(turned)) << round;
    // Pieces are ordered by source, so those of curve 0 are the first ones. Reversing the curve
    // reverses them: of three pieces, the start of piece 0 must be the end of piece 2.
    const auto count = static_cast<size_t>(std::ranges::count(GetSources(split), 0u));
    for (size_t i = 0; i < count; ++i) {
      const Point start = split.points[split.pieces[i].start];
      ASSERT_LT(Distance(start, turned.points[turned.pieces[count - 1 - i].end]), 1e-12) << round;
    }
  }
}

TEST(SplitGeometries, RefusesOtherCurves) {
  EXPECT_THROW(ToLineOrArc(kr2dPolyLine<double>{{0, 0}, {1, 0}}), misc::krException);
}

}  // namespace
}  // namespace cadcam
