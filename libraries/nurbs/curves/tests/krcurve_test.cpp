/*
 * Checks how curves are built, read back, cut, extended and joined, and how arrays of curves are
 * chained into outlines. Most inputs are lines and polygons of degree 1, whose control points are
 * also their corners, so results can be compared with plain lists of points. MakeLine builds such
 * input and GetCorners reads it back after a change. Refused calls are compared by their error
 * code.
 */
#include "nurbs/curves/krcurve.h"

#include <gmock/gmock.h>

#include <cmath>
#include <ctime>
#include <functional>
#include <limits>
#include <numbers>
#include <random>

#include "cadcam/geometry/kr2dline.h"
#include "misc/tests/getexception.h"
#include "nurbs/curves/krcurvarray.h"
#include "nurbs/curves/tests/getpoint.h"

namespace {

using cadcam::krControlPoint;
using cadcam::krUVControlPoint;
using Point = cadcam::krTPoint3d<double>;

constexpr double kNone = std::numeric_limits<double>::max();

krCurve MakeLine(const Point& a, const Point& b) {
  // The doubled end knots make the curve start at a for 0 and end at b for 1, so a parameter is
  // the share of the way: 0.25 on a line from 0 to 10 gives 2.5.
  return krCurve({a, b}, {1, 1}, 1, {0, 0, 1, 1});
}

std::vector<Point> GetCorners(const krCurve& curve) {
  std::vector<Point> corners;
  // Coordinates are stored multiplied by the weight and aren't divided here, so these are places
  // only where the weight is 1.
  for (const krControlPoint& p : curve.GetCurveNet()) corners.push_back({p.x, p.y, p.z});
  return corners;
}

TEST(Curve, FailuresOfConstruction) {
  const std::vector<Point> points = {{0, 0, 0}, {1, 0, 0}};
  const std::vector<krControlPoint> net = {{0, 0, 0, 1}, {1, 0, 0, 1}};
  // A curve needs as many knots as points plus degree plus 1, so three are too few for two points
  // of degree 1. The rows with 2092 have the right number, such as five for degree 2, which leaves
  // the degree or the order of the knots to fail.
  const struct {
    const char* name;
    unsigned code;
    std::function<void()> make;
  } cases[] = {
      {"no points", 2090, [] { krCurve(std::vector<Point>(), {}, 1, {}); }},
      {"no knots before the weights", 2091, [&] { krCurve(points, {1}, 1, {}); }},
      {"too few knots", 2062, [&] { krCurve(points, {1, 1}, 1, {0, 0, 1}); }},
      {"too few weights", 2082, [&] { krCurve(points, {1}, 1, {0, 0, 1, 1}); }},
      {"weight of nearly 0", 2081, [] { krCurve({{0, 0, 0, 1e-13}, krControlPoint()}, 1, {0, 0, 1, 1}); }},
      {"degree 0", 2092, [&] { krCurve(net, 0, {0, 1, 2}); }},
      {"too few points for the degree", 2092, [&] { krCurve(net, 2, {0, 0, 0, 1, 1}); }},
      {"falling knots", 2092, [&] { krCurve(net, 1, {0, 1, 0.5, 1}); }},
      {"knots that are no numbers", 2092, [&] { krCurve(net, 1, {0, 0, NAN, NAN}); }},
  };
  for (const auto& row : cases) EXPECT_EQ(misc::GetExceptionCode(row.make), row.code) << row.name;
}

TEST(Curve, ControlPointsComeBackAsGiven) {
  const std::vector<krControlPoint> net = {{1, 2, 3, 1}, {0.1, 0.7, 0.3, 0.3}, {7, 5, 1, 2}};
  const krCurve curve(net, 2, {0, 0, 0, 1, 1, 1});
  // Compared with ==, because dividing by the weight and multiplying again could turn the 0.1 with
  // weight 0.3 into a neighbouring number.
  EXPECT_EQ(curve.GetCurveNet(), net);
  EXPECT_TRUE(curve.IsRational());
  EXPECT_EQ(misc::GetExceptionCode([&] { curve.GetCurveUVNet(); }), 2097);

  const std::vector<krUVControlPoint> uv = {{1, 2, 1}, {3, 4, 0.5}};
  EXPECT_EQ(krCurve(uv, 1, {0, 1, 2, 3}).GetCurveUVNet(), uv);
}

TEST(Curve, MarkersOfStoredCurves) {
  // No z at all: kept, and 0 for whoever evaluates.
  const std::vector<krControlPoint> flat = {{0, 0, kNone, 1}, {4, 2, kNone, 2}};
  const krCurve curve(flat, 1, {0, 0, 1, 1});
  EXPECT_EQ(curve.GetCurveNet(), flat);
  // The stored 4 and 2 are divided by the weight 2.
  EXPECT_EQ(GetPoint(curve, 1), Point(2, 1, 0));
  // A weight that doesn't count leaves the coordinates alone.
  const krCurve light({{1, 2, 3, -kNone}, {4, 5, 6, 1e-9}}, 1, {0, 0, 1, 1});
  EXPECT_EQ(GetPoint(light, 0), Point(1, 2, 3));
  EXPECT_NEAR((GetPoint(light, 1) - Point(4, 5, 6)).Length(), 0, 1e-14);
  EXPECT_EQ(light.GetCurveNet()[1].weight, 1e-6);
}

TEST(Curve, UnclampedCurveRunsOverItsDomain) {
  // With degree 1 the domain runs from the second knot to the last but one, here 1 to 3. The
  // parameter 0 lies before it and gives the start; 2.5 is half-way between the second point at 2
  // and the third at 3.
  const krCurve curve({{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}}, 1, {0, 1, 2, 3, 4});
  EXPECT_EQ(GetPoint(curve, 0), Point(0, 0, 0));
  EXPECT_EQ(GetPoint(curve, 2.5), Point(1, 0.5, 0));
  EXPECT_NEAR(curve.Length(), 2, 1e-12);
  EXPECT_EQ(curve.GetKnotVector(), (std::vector<double>{0, 1, 2, 3, 4}));
}

TEST(Curve, ChangingACopyLeavesTheOtherAlone) {
  const krCurve curve = MakeLine({0, 0, 0}, {10, 0, 0});
  krCurve copy = curve;
  copy.Reverse();
  // Reversed, the line runs from 10 to 0, so 0.25 is at 7.5. The 7 lies beyond the domain and
  // counts as its end.
  copy.Trim(0.25, 7);
  EXPECT_THAT(GetCorners(copy), testing::ElementsAre(Point(7.5, 0, 0), Point(0, 0, 0)));
  EXPECT_THAT(GetCorners(curve), testing::ElementsAre(Point(0, 0, 0), Point(10, 0, 0)));
  // Too close to the ends to cut anything.
  copy = curve;
  copy.Trim(1e-7, 1 - 1e-7);
  EXPECT_EQ(GetCorners(copy), GetCorners(curve));
  // What can't be cut stays whole.
  const double noNumber = std::nan("");
  for (const auto& [first, last] :
       {std::pair(0.6, 0.4), std::pair(noNumber, 0.4), std::pair(0.4, noNumber)}) {
    EXPECT_THROW(copy.Trim(first, last), misc::krException);
    EXPECT_EQ(copy.GetKnotVector(), curve.GetKnotVector());
  }
  // Near 1e9 neighbouring doubles are about 1.2e-7 apart, so this domain is only some eight of
  // them wide, and a cut inside it is refused.
  krCurve tiny({{0, 0, 0}, {10, 0, 0}}, {1, 1}, 1, {1e9, 1e9, 1e9 + 1e-6, 1e9 + 1e-6});
  EXPECT_THROW(tiny.Trim(1e9 + 3e-7, 1e9 + 1e-6), misc::krException);
}

TEST(Curve, Extending) {
  krCurveInt curve = MakeLine({0, 0, 0}, {10, 0, 0}).GetInt();
  // Both ends grow by 2, so 10 becomes 14. Old parameters keep their points, as 0.5 shows, and one
  // far before the new start gives that start.
  curve.Extend(2);
  EXPECT_NEAR(curve.Length(), 14, 1e-12);
  EXPECT_EQ(GetPoint(krCurve(curve), -99), Point(-2, 0, 0));
  EXPECT_EQ(GetPoint(krCurve(curve), 0.5), Point(5, 0, 0));
  const krCurve triangle({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 0}}, {1, 1, 1, 1}, 1, {0, 0, 1, 2, 3, 3});
  krCurveInt closed = triangle.GetInt();
  closed.Extend(2);
  EXPECT_EQ(closed.Length(), triangle.Length());
}

TEST(Curve, ChangesDropThePlanarGeometry) {
  const auto line = misc::MakeAutoPointer<const cadcam::kr2dLine<double>>(cadcam::krTPoint2d<double>(0, 0),
                                                                          cadcam::krTPoint2d<double>(1, 0));
  krCurveInt curve({{0, 0, 0, 1}, {1, 0, 0, 1}}, 1, {0, 0, 1, 1}, krCurveSpace::euclidean3d, line);
  // A copy keeps the planar line, but after Reverse it would describe the curve in the wrong
  // direction.
  EXPECT_TRUE(krCurveInt(curve).GetCadCamGeo());
  curve.Reverse();
  EXPECT_FALSE(curve.GetCadCamGeo());
}

TEST(Curve, Joining) {
  krCurve curve = MakeLine({0, 0, 0}, {1, 0, 0});
  // Adding a curve to itself in place leaves it as it is, unlike operator+ below.
  curve += curve;
  EXPECT_EQ(curve.GetCurveNet().size(), 2);
  // The way back to its start is part of the curve that runs twice.
  EXPECT_THAT(GetCorners(curve + curve),
              testing::ElementsAre(Point(0, 0, 0), Point(1, 0, 0), Point(0, 0, 0), Point(1, 0, 0)));
  const krCurve uv(std::vector<krUVControlPoint>{{0, 0, 1}, {1, 0, 1}}, 1, {0, 0, 1, 1});
  EXPECT_EQ(misc::GetExceptionCode([&] { curve += uv; }), 2094);
  EXPECT_EQ(curve.GetCurveNet().size(), 2);
}

TEST(Curve, ClosedAndPeriodic) {
  // The ends meet, but the curve leaves along x and comes back along y, so it has a corner there
  // and isn't periodic.
  const krCurve triangle({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 0}}, {1, 1, 1, 1}, 1, {0, 0, 1, 2, 3, 3});
  EXPECT_TRUE(triangle.IsClosed());
  EXPECT_FALSE(triangle.IsPeriodic());
  // It starts towards (1, 0, 0) and arrives from (-1, 0, 0), so both end tangents point along x
  // and the seam is smooth.
  const krCurve drop({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, 0, 0}}, {1, 1, 1, 1, 1}, 2,
                     {0, 0, 0, 1, 2, 3, 3, 3});
  EXPECT_TRUE(drop.IsPeriodic());
  EXPECT_FALSE(MakeLine({0, 0, 0}, {1, 0, 0}).IsClosed());
}

TEST(CurveArray, CopiesAreIndependent) {
  krCurvArray array;
  array.AddCurve(MakeLine({0, 0, 0}, {1, 0, 0}));
  const krCurvArray copy = array;
  array.AddCurves(array);
  // GetCurve gives a copy, so this Reverse doesn't reach the array.
  array.GetCurve(0).Reverse();
  EXPECT_EQ(array.Size(), 2);
  EXPECT_EQ(copy.Size(), 1);
  EXPECT_EQ(GetCorners(array[0]).front(), Point(0, 0, 0));
  EXPECT_EQ(misc::GetExceptionCode([&] { array.GetCurve(2); }), 2012);
  EXPECT_EQ(misc::GetExceptionCode([&] { array.SetCurve(copy[0], 2); }), 2012);
}

// One row: lines in the order they are added, and the corners of the expected chains, with their
// order and direction. The tolerance is the largest gap still bridged, itself included: a gap of 1
// is closed with 1 but not with 0.999.
struct ChainCase {
  const char* name;
  std::vector<std::pair<Point, Point>> lines;
  double tolerance;
  std::vector<std::vector<Point>> chains;
};

TEST(CurveArray, Concatenation) {
  const Point a(0, 0, 0), b(1, 0, 0), c(2, 0, 0), d(2, 1, 0), e(0, 1, 0);
  // Both lie within 0.01 of their corner but are closed differently: nearA, 0.004 away, gets a
  // short line to a as one more corner, while nearB, 0.0004 away, is replaced by b.
  const Point nearA(0, 0.004, 0), nearB(1, 0.0004, 0);
  const ChainCase cases[] = {
      {"one turned round", {{a, b}, {c, b}, {c, d}}, 1e-6, {{a, b, c, d}}},
      {"put in front", {{b, c}, {a, b}}, 1e-6, {{a, b, c}}},
      {"turned round and put in front", {{b, c}, {b, a}}, 1e-6, {{a, b, c}}},
      {"the first one wins", {{a, b}, {b, d}, {b, c}}, 1e-6, {{a, b, d}, {b, c}}},
      {"a closed chain takes no more", {{a, b}, {b, e}, {e, a}, {a, d}}, 1e-6, {{a, b, e, a}, {a, d}}},
      {"exactly as far apart as allowed", {{a, b}, {c, d}}, 1, {{a, b, c, d}}},
      {"too far apart", {{a, b}, {c, d}}, 0.999, {{a, b}, {c, d}}},
      {"a ring whose ends don't quite meet takes no more",
       {{a, b}, {b, d}, {d, nearA}, {a, e}},
       0.01,
       {{a, b, d, nearA, a}, {a, e}}},
      {"ends that are nearly at one place meet", {{b, d}, {d, e}, {e, nearB}}, 0.01, {{b, d, e, b}}},
      {"a short piece is no ring", {{a, nearA}, {nearA, e}}, 0.01, {{a, nearA, e}}},
      {"none", {}, 1, {}},
  };
  for (const ChainCase& row : cases) {
    SCOPED_TRACE(row.name);
    krCurvArray array;
    for (const auto& [start, end] : row.lines) array.AddCurve(MakeLine(start, end));
    krCurveArrayUtils::ConcatenateCurves(array, row.tolerance);
    std::vector<std::vector<Point>> chains;
    for (size_t i = 0; i < array.Size(); ++i) chains.push_back(GetCorners(array[i]));
    EXPECT_EQ(chains, row.chains);
  }
}

// Of a polygon with short lines, or a rounded square: in any order and direction, and with the gaps of 4
// decimals.
TEST(CurveArray, LinesShorterThanTheToleranceLeaveNothingBesideTheirOutline) {
  constexpr double kTolerance = 0.01;
  std::mt19937 random(3);
  for (const double step : {0.0012, 0.0035, 0.008, 0.013}) {
    for (int row = 0; row < 32; ++row) {
      // The four low bits of the row choose the variant, so 32 rows run through the 16
      // combinations twice, with other counts. Row 5 is rounded and turned.
      const bool isRounded = row & 1, isShuffled = row & 2, isTurned = row & 4, hasGaps = row & 8;
      const int count = 4 * (10 + row);
      const double radius = step * count / (2 * std::numbers::pi);
      std::vector<Point> corners;
      for (int i = 0; i < count; ++i) {
        // Half a step keeps cosine and sine away from 0: with 40 corners the angles next to the y
        // axis are 85.5 and 94.5 degrees. So copysign below splits the corners evenly over the
        // quadrants.
        const double angle = (i + 0.5) * 2 * std::numbers::pi / count, c = std::cos(angle),
                     s = std::sin(angle);
        const double side = isRounded ? 1 : 0;
        corners.push_back({radius * c + std::copysign(side, c), radius * s + std::copysign(side, s), 0});
      }
      std::rotate(corners.begin(), corners.begin() + static_cast<int>(random() % corners.size()),
                  corners.end());
      // Called anew for both lines at a corner, so their ends can be 1e-4 apart.
      const auto round = [&](double x) { return hasGaps ? x + 1e-4 * (random() % 2) : x; };
      std::vector<krCurve> lines;
      double length = 0;
      for (size_t i = 0; i < corners.size(); ++i) {
        const Point& a = corners[i];
        const Point& b = corners[(i + 1) % corners.size()];
        lines.push_back(MakeLine({round(a.x), a.y, 0}, {round(b.x), b.y, 0}));
        length += (b - a).Length();
        if (isTurned && random() % 2) lines.back().Reverse();
      }
      if (isShuffled) std::shuffle(lines.begin(), lines.end(), random);
      krCurvArray array;
      for (const krCurve& line : lines) array.AddCurve(line);
      krCurveArrayUtils::ConcatenateCurves(array, kTolerance);
      ASSERT_EQ(array.Size(), 1) << step << " " << row;
      EXPECT_TRUE(array[0].IsClosed()) << step << " " << row;
      // With gaps a line can change its length by 1e-4, and the bridge to the next one adds up to
      // 1e-4 more.
      EXPECT_NEAR(array[0].Length(), length, hasGaps ? 2e-4 * count : 1e-6) << step << " " << row;
    }
  }
}

TEST(CurveArray, OutlinesWithGapsAtTheSameCornerStayApart) {
  krCurvArray array;
  for (const double side : {1.0, -1.0}) {
    // The ends are at y = 0.0003 and -0.0003 for one outline, 0.0001 and -0.0001 for the other.
    // The end nearest to 0.0003 thus belongs to the other outline, and joining nearest ends would
    // mix the two.
    const double gap = 0.0002 + 0.0001 * side;
    const Point corners[] = {{0, gap, 0}, {side, 0, 0}, {side, 1, 0}, {0, -gap, 0}};
    for (int i = 0; i < 3; ++i) array.AddCurve(MakeLine(corners[i], corners[i + 1]));
  }
  // The first pass joins only ends that agree and leaves two open chains; the second starts from
  // these and closes each on itself.
  for (const double tolerance : {1e-10, 0.01}) {
    krCurveArrayUtils::ConcatenateCurves(array, tolerance);
    ASSERT_EQ(array.Size(), 2);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(array[i].IsClosed(), tolerance == 0.01);
  }
}

// As in drawings of hatches and gears. Looking at each line again and again would take 20 seconds, also where
// their ends were rounded.
TEST(CurveArray, ManyLinesEndInOnePoint) {
  constexpr int kCount = 80000;
  krCurvArray star, same, rounded;
  for (int i = 0; i < kCount; ++i) {
    const double angle = 2 * std::numbers::pi * i / kCount, c = std::cos(angle), s = std::sin(angle);
    // The inner ends lie on a circle of radius 0.004, at most 0.008 apart and so within the
    // tolerance of 0.01. The growing z keeps the outer ends at least 1 apart.
    rounded.AddCurve(MakeLine({0.004 * c, 0.004 * s, 0}, {100 * c, 100 * s, 1.0 * i}));
    star.AddCurve(MakeLine({0, 0, 0}, {std::cos(1e-4 * i), std::sin(1e-4 * i), 1.0 * i}));
    same.AddCurve(MakeLine({0, 0, 0}, {1, 0, 0}));
  }
  const std::clock_t start = std::clock();
  krCurveArrayUtils::ConcatenateCurves(star, 1e-10);
  krCurveArrayUtils::ConcatenateCurves(same, 1e-10);
  krCurveArrayUtils::ConcatenateCurves(rounded, 0.01);
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
  EXPECT_EQ(star.Size(), kCount / 2);
  // Two equal lines make a closed ring, which takes no more.
  EXPECT_EQ(same.Size(), kCount / 2);
  EXPECT_EQ(rounded.Size(), kCount / 2);
}

TEST(CurveArray, FailedConcatenationChangesNothing) {
  krCurvArray array;
  array.AddCurve(MakeLine({5, 0, 0}, {6, 0, 0}));
  array.AddCurve(MakeLine({6, 0, 0}, {7, 0, 0}));
  array.AddCurve(MakeLine({0, 0, 0}, {1, 0, 0}));
  // Starts where the third line ends, so joining these two fails, although the first two lines
  // could be joined.
  array.AddCurve(krCurve(std::vector<krUVControlPoint>{{1, 0, 1}, {2, 0, 1}}, 1, {0, 0, 1, 1}));
  EXPECT_EQ(misc::GetExceptionCode([&] { krCurveArrayUtils::ConcatenateCurves(array, 1e-6); }), 2094);
  EXPECT_EQ(array.Size(), 4);
}

}  // namespace
