/*
 * Draws borders on surfaces of revolution and a plane, drops them back into the parameter plane
 * and checks the loops that come out. The table gives corners in parameters; these are turned into
 * curves in space, so that seams and poles are lost on the way and DropLoops has to find them
 * again. The result must then close, have the areas that were drawn and keep holes within the
 * outline. The last two tests look at edges that do not quite meet and at single circles on very
 * thin rings.
 */
#include "nurbs/kit/kitdroploops.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "cadcam/intersect/krpointlocation.h"
#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitfit.h"
#include "nurbs/kit/kitpolyline.h"
#include "nurbs/kit/tests/getarea.h"

namespace {

using namespace kit;
using Place = cadcam::krTPoint2d<double>;
using Places = std::vector<Place>;

// All turn round the z axis; u runs round it from 0 to 1, and v from 0 to 1.
Surface Revolve(const Curve& profile, double start = 0, double end = 360) {
  return MakeRevolvedSurface({}, {0, 0, 1}, profile, start, end).value;
}
const Frame kUpright{{}, {1, 0, 0}, {0, 0, 1}};
const Surface kCylinder = Revolve(MakeLine({10, 0, 0}, {10, 0, 30}));
// The line ends on the axis, so v = 1 is a single point, the tip.
const Surface kCone = Revolve(MakeLine({10, 0, 0}, {0, 0, 20}));
const Surface kSphere = Revolve(MakeEllipticArc(kUpright, 10, 10, -90, 90).value);
const Surface kRing = Revolve(MakeEllipticArc({{30, 0, 0}, {1, 0, 0}, {0, 0, 1}}, 10, 10, 0, 360).value);

// Draws a line between places on the surface; parameters beyond a seam are those behind it.
Curve Draw(const Surface& surface, const Places& corners) {
  // One curve is fitted for each straight run between corners and joined afterwards, since a
  // single fit would round the corners.
  std::vector<Curve> sides;
  for (size_t i = 1; i < corners.size(); ++i) {
    std::vector<Point> points;
    constexpr int kSteps = 200;
    for (int k = 0; k <= kSteps; ++k) {
      Place p = corners[i - 1] + (double(k) / kSteps) * (corners[i] - corners[i - 1]);
      // Only what lies beyond is brought back: 1.2 becomes 0.2 and -0.2 becomes 0.8, but 1 stays
      // 1. On the cylinder v = 1 is the upper rim, and 0 would put it on the lower one.
      if (p.x < 0 || p.x > 1) p.x -= std::floor(p.x);
      if (p.y < 0 || p.y > 1) p.y -= std::floor(p.y);
      points.push_back(Evaluate(surface, p.x, p.y));
    }
    sides.push_back(Interpolate(points, 3).value);
  }
  return Join(sides).value;
}
Places MakeRectangle(double lowU, double highU, double lowV, double highV) {
  return {{lowU, lowV}, {highU, lowV}, {highU, highV}, {lowU, highV}, {lowU, lowV}};
}

bool CrossesItself(const cadcam::kr2dPolyLine<double>& polygon) {
  const auto& points = polygon.GetPoints();
  // Tells whether the ends of side j lie on different sides of the line through side i. Two sides
  // cross only if this holds both ways round. Neighbours share a corner, which makes one factor
  // and so the product zero, and the small bound keeps rounding from counting.
  const auto areParted = [&](size_t i, size_t j) {
    const Place side = points[i] - points[i - 1];
    return side.Cross(points[j - 1] - points[i]) * side.Cross(points[j] - points[i]) < -1e-15;
  };
  for (size_t i = 1; i < points.size(); ++i) {
    for (size_t j = 1; j < i; ++j) {
      if (areParted(i, j) && areParted(j, i)) return true;
    }
  }
  return false;
}

struct LoopCase {
  const char* name;
  const Surface& surface;
  std::vector<std::vector<Places>> loops;  // the sides of each one, every side a curve of its own
  // Without an outline the loops are holes, and the whole domain, of area 1, is taken as the
  // outline.
  bool hasOutline;
  // Whether the result reaches beyond 0 to 1 in u or v, as a rectangle drawn from 0.8 to 1.2 does
  // to stay in one piece.
  bool leavesDomain;
  std::vector<double> areas;  // the largest first
};

TEST(KitDropLoops, EncloseTheAreaThatWasDrawn) {
  const double v = 0.25, w = 0.75;
  // Areas are in parameters, where the whole surface is 1. The direction tells which side is kept:
  // on the cone, the circle at v = 0.25 gives 0.75 up to the tip, and turned round 0.25 down to
  // the foot. The notch in the rim is 0.1 wide at its mouth, 0.2 inside and 0.3 high, so 0.3 *
  // 0.15 is missing. Where six holes leave no straight way to the tip, two of them are taken into
  // the outline: 0.75 - 2 * 0.03 remains, along with four holes.
  const LoopCase cases[] = {
      {"inside", kCylinder, {{MakeRectangle(0.1, 0.4, v, w)}}, true, false, {0.15}},
      {"across the seam", kCylinder, {{MakeRectangle(0.8, 1.2, v, w)}}, true, true, {0.2}},
      {"outline and hole on other sides of the seam",
       kCylinder,
       {{MakeRectangle(0.8, 1.3, v, w)}, {MakeRectangle(0.1, 0.2, 0.4, 0.6)}},
       true,
       true,
       {0.25, 0.02}},
      {"two rims", kCylinder, {{{{0, v}, {1, v}}}, {{{1, w}, {0, w}}}}, true, false, {0.5}},
      {"rims that start anywhere",
       kCylinder,
       {{{{0.3, v}, {1.3, v}}}, {{{0.8, w}, {-0.2, w}}}},
       true,
       false,
       {0.5}},
      {"rims with a hole across the seam",
       kCylinder,
       {{{{0, 0}, {1, 0}}}, {{{1, 1}, {0, 1}}}, {MakeRectangle(0.9, 1.1, v, w)}},
       true,
       true,
       {1, 0.1}},
      {"only a hole across the seam", kCylinder, {{MakeRectangle(0.9, 1.1, v, w)}}, false, true, {1, 0.1}},
      {"edges along the seam",
       kCylinder,
       {{{{0, 0}, {1, 0}}, {{1, 0}, {1, 1}}, {{1, 1}, {0, 1}}, {{0, 1}, {0, 0}}}},
       true,
       false,
       {1}},
      {"tip of a cone", kCone, {{{{0, v}, {1, v}}}}, true, false, {0.75}},
      {"foot of a cone", kCone, {{{{1, v}, {0, v}}}}, true, false, {0.25}},
      {"tip of a cone with its seam",
       kCone,
       {{{{0, v}, {1, v}}, {{0, v}, {0, 1}}, {{0, 1}, {0, v}}}},
       true,
       false,
       {0.75}},
      {"a quarter of a cone",
       kCone,
       {{{{0.1, v}, {0.35, v}}, {{0.35, v}, {0.35, 1}}, {{0.1, 1}, {0.1, v}}}},
       true,
       false,
       {0.25 * 0.75}},
      {"a quarter of a sphere",
       kSphere,
       {{{{0.5, 0}, {0.5, 1}}, {{0.25, 1}, {0.25, 0}}}},
       true,
       false,
       {0.25}},
      {"half of a sphere", kSphere, {{{{0.7, 0}, {0.7, 1}}, {{0.2, 1}, {0.2, 0}}}}, true, false, {0.5}},
      {"a sphere with its seam", kSphere, {{{{0, 0}, {0, 1}}, {{0, 1}, {0, 0}}}}, true, false, {1}},
      {"a sphere with a hole on its seam",
       kSphere,
       {{{{0, 0.6}, {0, 1}},
         {{0, 1}, {0, 0.6}},
         {{0, 0.6}, {0.1, 0.6}, {0.1, 0.4}, {0, 0.4}},
         {{0, 0.4}, {0, 0}},
         {{0, 0}, {0, 0.4}},
         {{0, 0.4}, {-0.1, 0.4}, {-0.1, 0.6}, {0, 0.6}}}},
       true,
       false,
       {0.96}},
      {"the outer half of a ring",
       kRing,
       {{{{0, 0.25}, {1, 0.25}}}, {{{1, 0.75}, {0, 0.75}}}},
       true,
       false,
       {0.5}},
      {"the inner half of a ring",
       kRing,
       {{{{1, 0.25}, {0, 0.25}}}, {{{0, 0.75}, {1, 0.75}}}},
       true,
       true,
       {0.5}},
      {"a hole beyond the seam of a ring",
       kRing,
       {{{{1, 0.25}, {0, 0.25}}}, {{{0, 0.75}, {1, 0.75}}}, {MakeRectangle(0.4, 0.6, 0.05, 0.15)}},
       true,
       true,
       {0.5, 0.02}},
      {"a lower rim with a notch that is wider inside",
       kCylinder,
       {{{{0.5, 0}, {1.0213, 0}, {0.9713, 0.3}, {1.1713, 0.3}, {1.1213, 0}, {1.5, 0}}}, {{{1, 1}, {0, 1}}}},
       true,
       true,
       {1 - 0.3 * 0.15}},
      {"an upper rim with one",
       kCylinder,
       {{{{0, 0}, {1, 0}}}, {{{1.5, 1}, {0.9787, 1}, {1.0287, 0.7}, {0.8287, 0.7}, {0.8787, 1}, {0.5, 1}}}},
       true,
       true,
       {1 - 0.3 * 0.15}},
      {"a cone with a slot that leads round it",
       kCone,
       {{{{0, 0.1}, {0.9, 0.1}, {2.1, 0.6}, {2.2, 0.6}, {1, 0.1}}}},
       true,
       true,
       {0.9 - 0.5 * 0.1}},
      {"no way between the holes",
       kCone,
       {{{{0, v}, {1, v}}},
        {MakeRectangle(0, 0.3, 0.3, 0.4)},
        {MakeRectangle(0.33, 0.63, 0.3, 0.4)},
        {MakeRectangle(0.66, 0.96, 0.3, 0.4)},
        {MakeRectangle(0.15, 0.45, 0.5, 0.6)},
        {MakeRectangle(0.48, 0.78, 0.5, 0.6)},
        {MakeRectangle(0.81, 1.11, 0.5, 0.6)}},
       true,
       true,
       {0.75 - 2 * 0.03, 0.03, 0.03, 0.03, 0.03}},
      {"a strip that winds round, with a hole near its end",
       kCylinder,
       {{{{0, 0}, {1.8, 0.7}, {1.8, 0.9}, {0, 0.2}, {0, 0}}}, {MakeRectangle(0.6, 0.7, 0.7, 0.75)}},
       true,
       true,
       {1.8 * 0.2, 0.005}},
      {"a ring with openings across all its circles",
       kRing,
       {{MakeRectangle(0, 0.6, 0.1, 0.2)},
        {MakeRectangle(0.5, 1.05, -0.03, 0.05)},
        {MakeRectangle(0.7, 0.8, 0.07, 0.95)},
        {MakeRectangle(0.2, 0.3, 0.9, 1.08)}},
       false,
       true,
       {1 - 0.088 - 0.06, 0.018, 0.044}},
      {"a piece of a pipe bend", kRing, {{{{0.2, 0}, {0.2, 1}}}, {{{0.1, 1}, {0.1, 0}}}}, true, false, {0.1}},
  };
  for (const LoopCase& row : cases) {
    SCOPED_TRACE(row.name);
    std::vector<std::vector<Curve>> loops;
    for (const auto& sides : row.loops) {
      loops.emplace_back();
      for (const Places& side : sides) loops.back().push_back(Draw(row.surface, side));
    }
    const Result<DroppedLoops> dropped = DropLoops(row.surface, loops, row.hasOutline, 1e-3);
    ASSERT_EQ(dropped.status, Status::Success);
    EXPECT_EQ(dropped.value.leavesDomain, row.leavesDomain);
    // The borders were drawn on the surface, so only the small error of the fit in Draw should be
    // left, less than a tenth of the tolerance.
    EXPECT_LT(dropped.value.distances.largest, 1e-4);
    EXPECT_EQ(dropped.value.loops.size(), row.areas.size());
    const auto outline = MakePolygon(dropped.value.loops[0], 1e-4);
    EXPECT_FALSE(CrossesItself(outline));
    for (size_t i = 0; i < std::min(row.areas.size(), dropped.value.loops.size()); ++i) {
      const Curve& loop = dropped.value.loops[i];
      const Point start = GetStart(loop);
      EXPECT_EQ(start, GetEnd(loop));
      EXPECT_NEAR(std::abs(GetArea(loop)), row.areas[i], 2e-3);
      if (i > 0) {
        // A hole has to land on the same turn as its outline: drawn at 0.1 to 0.2, it belongs at
        // 1.1 to 1.2 if the outline runs from 0.8 to 1.3.
        EXPECT_EQ(cadcam::GetPointLocation({start.x, start.y}, outline, 0), cadcam::PointLocation::Inside);
      }
    }
    EXPECT_GT(GetArea(dropped.value.loops[0]), 0);
  }
}

// On large faces edges may end a tenth of a millimetre beside each other. The next face follows them all
// along.
TEST(KitDropLoops, GapsBetweenEdgesBendNone) {
  constexpr double kSize = 300, kGap = 0.1, kTolerance = 1e-3;
  const Curve rows[] = {MakeLine({0, 0, 0}, {kSize, 0, 0}), MakeLine({0, kSize, 0}, {kSize, kSize, 0})};
  const Surface plane = MakeSkinSurface(rows, 1).value;
  // The ends miss each other by a hundred times the tolerance: the first side ends at (250, 50, 0)
  // and the next starts at (250, 50.1, 0).
  const Curve sides[] = {MakeLine({50, 50, 0}, {250, 50, 0}), MakeLine({250, 50 + kGap, 0}, {250, 250, 0}),
                         MakeLine({250, 250 + kGap, 0}, {50, 250 + kGap, 0}),
                         MakeLine({50, 250, 0}, {50, 50 + kGap, 0})};
  const std::vector<Curve> border(std::begin(sides), std::end(sides));
  const Result<DroppedLoops> dropped = DropLoops(plane, {&border, 1}, true, kTolerance);
  ASSERT_EQ(dropped.status, Status::Success);
  ASSERT_EQ(dropped.value.loops.size(), 1);
  const Curve& loop = dropped.value.loops[0];
  const Interval domain = loop.GetDomain();
  for (int i = 0; i <= 1000; ++i) {
    const Point place = Evaluate(loop, std::lerp(domain.low, domain.high, i / 1000.0));
    const Point p = Evaluate(plane, place.x, place.y);
    // The bridges across the gaps and the two upright sides lie in what is skipped. In between,
    // the long sides must keep y = 50 and y = 250.1, so no gap may be spread along them.
    if (p.x < 51 || p.x > 249) continue;
    EXPECT_NEAR(p.y, p.y < 150 ? 50 : 250 + kGap, kTolerance) << p.x;
  }
}

// Behind the near side of a thin ring there is another one, hardly farther away.
TEST(KitDropLoops, CirclesOnThinRings) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> share(0, 1);
  // Radii run from 4 down to about 0.013, so the far side can be as near as 0.025. Some values are
  // drawn only in certain runs, so a change to one draw changes the cases that follow.
  for (int run = 0; run < 1000; ++run) {
    // Sides and seams often lie at the same quarter.
    const double radius = 40 * std::pow(10, -1 - 2.5 * share(random)),
                 seam = run % 2 == 0 ? 0 : 360 * share(random), start = 360 * share(random),
                 side = run % 3 == 0 ? 90 * (run % 4) : 360 * share(random),
                 angle = side * std::numbers::pi / 180, distance = 40 + radius * std::cos(angle);
    const Surface ring =
        Revolve(MakeEllipticArc({{40, 0, 0}, {1, 0, 0}, {0, 0, 1}}, radius, radius, seam, seam + 360).value);
    // The circle lies exactly on the ring: at an angle of 90 degrees its own radius is 40 and its
    // height that of the tube's radius.
    const Frame level{{0, 0, radius * std::sin(angle)}, {1, 0, 0}, {0, 1, 0}};
    const Curve circle = MakeEllipticArc(level, distance, distance, start, start + 360).value;
    const Result<DroppedCurve> dropped = CurveDropper(ring).Drop(circle, 1e-3);
    ASSERT_EQ(dropped.status, Status::Success);
    // This bound is far below the tolerance passed to Drop, so a piece on the wrong side cannot
    // pass as close enough.
    EXPECT_LT(dropped.value.distances.largest, 1e-9) << radius << " " << seam << " " << side << " " << start;
  }
}

}  // namespace
