/*
 * Checks how loose border curves become closed trim loops on surfaces that are periodic or run
 * into a tip. Curves in parameter space go through krTrimLoopFix, where Gaps joins one loop and
 * All also adapts the surface's range and places inner loops; curves in space go through
 * krTrimLoopService or the surface array. Success is judged mostly by the area a loop encloses in
 * parameter space, failure by messages and error codes.
 */
#include "nurbs/surfaces/krtrimloopfix.h"

#include <gtest/gtest.h>

#include <cmath>

#include "misc/tests/getexception.h"
#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/surfaces/krsurfarrayint.h"
#include "nurbs/surfaces/krtrimloopservice.h"

namespace {

using kit::Point;
using Place = cadcam::krTPoint2d<double>;

// Both turn round the z axis; u runs round it from 0 to 1, and v from 0 to 1.
krSurface Revolve(const kit::Curve& profile) {
  return krSurface(krSurfaceInt(kit::MakeRevolvedSurface({}, {0, 0, 1}, profile, 0, 360).value));
}
const krSurface kCylinder = Revolve(kit::MakeLine({10, 0, 0}, {10, 0, 30}));
const krSurface kCone = Revolve(kit::MakeLine({10, 0, 0}, {0, 0, 20}));

krCurvArray MakeLines(const std::vector<std::pair<Place, Place>>& lines) {
  krCurvArray curves;
  for (const auto& [a, b] : lines) {
    curves.AddCurve(
        krCurve(krCurveInt(kit::MakeLine({a.x, a.y, 0}, {b.x, b.y, 0}), krCurveSpace::parameterUV)));
  }
  return curves;
}

// Sums cross products along the curve, 50 steps to a span, which is exact for straight spans. The
// sign is dropped, so the loop may run either way.
double GetArea(const krTrimLoop& loop) {
  double area = 0;
  const kit::Curve& curve = *loop.GetInt().GetCurve().GetCurve();
  Point last = kit::GetStart(curve);
  for (const kit::Interval& span : kit::GetSpans(curve)) {
    for (int i = 1; i <= 50; ++i) {
      const Point next = kit::Evaluate(curve, span.low + span.GetLength() * i / 50);
      area += 0.5 * (last.x * next.y - last.y * next.x);
      last = next;
    }
  }
  return std::abs(area);
}

// Ends are joined when they meet in space, not in parameters. The slice of a cone has no line from
// (0.4, 1) to (0.1, 1), yet closes with an area of 0.3 * 1, because both are the tip. The gap from
// v = 0.1 to 0.2 is 3 long on the cylinder and stays open. A single rim bounds nothing on a
// cylinder, but on the cone it does, up to the tip: 1 - 0.25 = 0.75.
TEST(TrimLoopFix, JoinsWhatMeetsOnTheSurface) {
  const struct {
    const char* name;
    const krSurface& surface;
    std::vector<std::pair<Place, Place>> lines;
    double area;  // 0 where the loop stays open
  } cases[] = {
      {"in order", kCylinder, {{{.1, .1}, {.5, .1}}, {{.5, .1}, {.5, .6}}, {{.5, .6}, {.1, .1}}}, 0.1},
      {"some reversed", kCylinder, {{{.5, .1}, {.1, .1}}, {{.5, .1}, {.5, .6}}, {{.1, .1}, {.5, .6}}}, 0.1},
      {"in another period",
       kCylinder,
       {{{.8, .1}, {1, .1}}, {{0, .1}, {.2, .1}}, {{.2, .1}, {.2, .6}}, {{1.2, .6}, {.8, .1}}},
       0.1},
      {"two rims", kCylinder, {{{0, .2}, {1, .2}}, {{1, .7}, {0, .7}}}, 0.5},
      {"over the tip of a cone", kCone, {{{0, .25}, {1, .25}}}, 0.75},
      {"a slice of a cone", kCone, {{{.1, 0}, {.4, 0}}, {{.4, 0}, {.4, 1}}, {{.1, 1}, {.1, 0}}}, 0.3},
      {"a gap", kCylinder, {{{.1, .1}, {.5, .1}}, {{.5, .2}, {.5, .6}}, {{.5, .6}, {.1, .1}}}, 0},
      {"round a cylinder", kCylinder, {{{0, .25}, {1, .25}}}, 0},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    const krCurvArray lines = MakeLines(row.lines);
    if (row.area == 0) {
      EXPECT_EQ(misc::GetException([&] { krTrimLoopFix::Gaps(row.surface, lines, 1e-3); }).GetMessage(),
                L"Curves of the loop are not properly connected because of gaps.");
      continue;
    }
    EXPECT_NEAR(GetArea(krTrimLoopFix::Gaps(row.surface, lines, 1e-3)), row.area, 1e-9);
  }
}

TEST(TrimLoopFix, SurfaceRunsOnAcrossItsSeam) {
  // A copy, because All changes the range of the surface it is given.
  krSurface surface = kCylinder;
  const krCurvArray outer =
      MakeLines({{{-.3, .2}, {.2, .2}}, {{.2, .2}, {.2, .8}}, {{.2, .8}, {-.3, .8}}, {{-.3, .8}, {-.3, .2}}});
  const krCurvArray inner = MakeLines({{{.8, .4}, {.9, .4}}, {{.9, .4}, {.9, .5}}, {{.9, .5}, {.8, .4}}});
  const std::vector<krTrimLoop> loops = krTrimLoopFix::All(surface, outer, {inner}, 1e-3);
  ASSERT_EQ(loops.size(), 2);
  // The inner loop was given at u = 0.8, outside the outline's range from -0.3 to 0.2, and has to
  // move by a whole period, -1, to lie within it.
  EXPECT_NEAR(loops[1].GetInt().GetCurveBox().min.x, -0.2, 1e-12);
  EXPECT_NEAR(surface.GetMinU(), -0.3, 1e-12);
  EXPECT_NEAR(surface.GetMaxU(), 0.2, 1e-12);
  EXPECT_NEAR(surface.GetMinV(), 0.2, 1e-12);
  // Where it was before, seen from the seam.
  for (const double u : {-0.25, -0.01, 0.1}) {
    Point before, now;
    kCylinder.EvaluatePoint(u < 0 ? u + 1 : u, 0.5, before);
    surface.EvaluatePoint(u, 0.5, now);
    EXPECT_LT((before - now).Length(), 1e-9);
  }
}

TEST(TrimLoopFix, LoopIsCutBackWhereTheSurfaceEnds) {
  krSurface surface = kCylinder;
  const krTrimLoop loop = krTrimLoopFix::All(
      surface,
      MakeLines({{{.2, .5}, {.4, .5}}, {{.4, .5}, {.4, 1.5}}, {{.4, 1.5}, {.2, 1.5}}, {{.2, 1.5}, {.2, .5}}}),
      1e-3);
  // The outline asks for v up to 1.5, but the cylinder ends at 1, so 0.2 * 0.5 is left of 0.2 * 1.
  EXPECT_NEAR(GetArea(loop), 0.1, 1e-9);
  EXPECT_EQ(misc::GetException([&] { krTrimLoopFix::Gaps(surface, {}, 1e-3); }).GetMessage(),
            L"At least one curve is needed to creat a triming loop");
}

krCurve MakeCircle(const Point& centre, const Point& x, const Point& y, double radius) {
  return krCurve(krCurveInt(kit::MakeEllipticArc({centre, x, y}, radius, radius, 0, 360).value,
                            krCurveSpace::euclidean3d));
}

TEST(TrimLoopService, CurvesAcrossTheSeam) {
  double largest, mean;
  bool endsOnSeams = false;
  const krCurve rim = MakeCircle({0, 0, 15}, {0, 1, 0}, {-1, 0, 0}, 10);  // starts a quarter from the seam
  krTrimLoop loop;
  EXPECT_EQ(misc::GetExceptionCode(
                [&] { krTrimLoopService::kr3dTo2dConvert(kCylinder, rim, 1e-3, largest, mean, loop); }),
            2722);
  // One loop is there beforehand. The rim starts at u = 0.25 and crosses the seam once, so the 3
  // fits two pieces added behind it, 0.25 to 1 and 0 to 0.25.
  std::vector<krTrimLoop> loops(1);
  krTrimLoopService::kr3dTo2dConvert(kCylinder, rim, 1e-3, largest, mean, endsOnSeams, loops);
  EXPECT_EQ(loops.size(), 3);
  EXPECT_FALSE(endsOnSeams);
  const krCurve elsewhere = MakeCircle({0, 0, 15}, {1, 0, 0}, {0, 1, 0}, 5);
  EXPECT_EQ(misc::GetExceptionCode(
                [&] { krTrimLoopService::kr3dTo2dConvert(kCylinder, elsewhere, 1e-3, largest, mean, loop); }),
            2739);
}

TEST(SurfaceArray, BordersInSpaceTrimASurface) {
  const krSurfaceInt& cylinder = kCylinder.GetInt();
  const krCurveInt low = MakeCircle({0, 0, 6}, {1, 0, 0}, {0, 1, 0}, 10).GetInt(),
                   high = MakeCircle({0, 0, 24}, {0, 1, 0}, {1, 0, 0}, 10).GetInt();
  krSurfArrayInt surfaces;
  const auto add = [&](const std::vector<std::vector<krCurveInt>>& loops) {
    surfaces.AddTrimmedSurfaceFromPieces(cylinder, loops, {true, true, true}, 1e-3);
  };
  // Heights 6 and 24 on a cylinder of 30 are v = 0.2 and 0.8. The circles start at different
  // places and run in opposite directions, and still form one loop of area 1 * 0.6.
  add({{low}, {high}});
  ASSERT_EQ(surfaces.Size(), 1);
  EXPECT_NEAR(GetArea(krTrimLoop(surfaces.GetAt(0).GetTrimLoop(0))), 0.6, 1e-6);
  EXPECT_EQ(
      misc::GetExceptionCode([&] { add({{MakeCircle({0, 0, 15}, {1, 0, 0}, {0, 1, 0}, 5).GetInt()}}); }),
      2730);
  EXPECT_EQ(surfaces.Size(), 1);

  surfaces.ChangeAt(0).SetReversed(true);
  // With a factor of 1 even an index out of range raises nothing; the end of the test shows that
  // another factor gives error 2012 for it.
  surfaces.ScaleSurface(7, 1);
  surfaces.ScaleSurface(0, 25.4);
  EXPECT_TRUE(surfaces.GetAt(0).IsReversed());
  EXPECT_NEAR(GetArea(krTrimLoop(surfaces.GetAt(0).GetTrimLoop(0))), 0.6, 1e-6);
  Point point;
  surfaces.GetAt(0).EvaluatePoint(0, 1, point);
  // 10 * 25.4 and 30 * 25.4: scaling moves the points but leaves the parameters alone, so the loop
  // keeps its area.
  EXPECT_LT((point - Point(254, 0, 762)).Length(), 1e-9);
  EXPECT_EQ(misc::GetExceptionCode([&] { surfaces.ScaleSurface(1, 2); }), 2012);
}

}  // namespace
