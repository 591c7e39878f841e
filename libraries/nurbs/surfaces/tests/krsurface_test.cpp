/*
 * Checks how surfaces are built, trimmed, narrowed, meshed and collected, mostly on a flat square
 * whose points follow from the parameters by a multiplication. The helpers make the control net,
 * the knots and square trim loops, and a loop is recognised later by its lowest u. Several tests
 * go through GetInt or ChangeInt to the inner objects, since trim loops and ranges are handled
 * there. Failures are compared by their code, and for construction also by the first entry of the
 * history, which holds the reason.
 */
#include "nurbs/surfaces/krsurface.h"

#include <gmock/gmock.h>

#include <functional>

#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"
#include "nurbs/curves/krcurvarrayint.h"
#include "nurbs/opencascade/cadmodel.h"
#include "nurbs/surfaces/krsurfarray.h"

namespace {

using cadcam::kr2dControlMatrix;
using cadcam::krUVKnotVectors;
using Point = cadcam::krTPoint3d<double>;

// Knots that fall or are too few get through here, which the construction test needs: the surface
// has to be the one to refuse them.
krUVKnotVectors MakeKnots(const std::vector<double>& u, const std::vector<double>& v) {
  krUVKnotVectors knots(u.size(), v.size());
  for (size_t i = 0; i < u.size(); ++i) knots.SetUKnot(i, u[i]);
  for (size_t i = 0; i < v.size(); ++i) knots.SetVKnot(i, v[i]);
  return knots;
}

const krUVKnotVectors kUnitKnots = MakeKnots({0, 0, 1, 1}, {0, 0, 1, 1});

// u runs along x and v along y, both from 0 to the size.
kr2dControlMatrix MakePlane(double size = 10) {
  // The first index of the net belongs to u and the second to v. With the unit knots (0.5, 0.25)
  // is the point (5, 2.5) for the size 10.
  kr2dControlMatrix net(2, 2);
  for (size_t i = 0; i < 2; ++i) {
    for (size_t j = 0; j < 2; ++j) net[i][j] = {size * double(i), size * double(j), 0, 1};
  }
  return net;
}

// The first corner is repeated to close the loop, and each side takes a parameter length of 1.
// Turning the list round keeps the start at (low, low) and changes just the direction.
krTrimLoop MakeSquare(double low, double high, bool isClockwise = false) {
  std::vector<cadcam::krUVControlPoint> corners = {
      {low, low, 1}, {high, low, 1}, {high, high, 1}, {low, high, 1}, {low, low, 1}};
  if (isClockwise) std::reverse(corners.begin(), corners.end());
  return krTrimLoop(krCurve(corners, 1, {0, 0, 1, 2, 3, 4, 4}));
}

// For loops from MakeSquare this is the low they were made with, which tells them apart.
double GetLowestU(const krTrimLoop& loop) {
  return loop.GetInt().GetCurveBox().min.x;
}

TEST(Surface, UntrimmedSurfaceHasItsRectangle) {
  // The u range is 2 to 5, so 3.5 is its middle and gives x = 5. The inner surface has a rectangle
  // over the whole range as its one loop, even though the surface doesn't count as trimmed.
  const krSurface surface(MakePlane(), 1, 1, MakeKnots({2, 2, 5, 5}, {0, 0, 1, 1}));
  EXPECT_FALSE(surface.IsTrimmed());
  ASSERT_EQ(surface.GetInt().GetTrimLoopCount(), 1);
  EXPECT_EQ(surface.GetInt().GetTrimLoop(0).GetCurveBox(), cadcam::kr2dBoundingBox<double>({2, 0}, {5, 1}));
  // The inner surface hands out its rectangle, but asking the outer one for trim loops raises as
  // long as it is untrimmed.
  EXPECT_EQ(misc::GetException([&] { surface.GetTrimLoops(); }).GetErrorCode(), 2098);
  EXPECT_EQ(misc::GetException([&] { surface.GetInt().GetTrimLoop(1); }).GetErrorCode(), 2012);
  Point point;
  EXPECT_TRUE(surface.EvaluatePoint(3.5, 0.25, point));
  EXPECT_EQ(point, Point(5, 2.5, 0));
}

TEST(Surface, UnclampedSurfaceIsReadBackAsGiven) {
  kr2dControlMatrix net(3, 2);
  for (size_t i = 0; i < 3; ++i) {
    for (size_t j = 0; j < 2; ++j) net[i][j] = {double(i), double(j), 0, 1};
  }
  // Degree 2 with three points leaves just the span between the third and fourth knot, 2 to 3. In
  // its middle the points weigh 1/8, 3/4 and 1/8, which gives x = 0.75 + 2 / 8 = 1.
  const krSurface surface(net, 2, 1, MakeKnots({0, 1, 2, 3, 4, 5}, {0, 0, 1, 1}));
  EXPECT_EQ(surface.GetSurfaceNet(), net);
  EXPECT_EQ(surface.GetKnotVectors().GetUKnots(), (std::vector<double>{0, 1, 2, 3, 4, 5}));
  EXPECT_EQ(surface.GetMinU(), 2);
  EXPECT_EQ(surface.GetMaxU(), 3);
  Point point;
  surface.EvaluatePoint(2.5, 0, point);
  EXPECT_EQ(point, Point(1, 0, 0));
}

TEST(Surface, FailuresOfConstructionKeepTheirReason) {
  const kr2dControlMatrix net = MakePlane();
  kr2dControlMatrix weightless = net;
  // Not zero, but too small to divide by, so it is refused like a missing weight.
  weightless[1][0].weight = 1e-13;
  const std::vector<krTrimLoop> loops = {MakeSquare(0.2, 0.8)}, empty = {krTrimLoop()};
  const cadcam::kr2dPoint3dMatrix points(2, 2);
  // Two points of degree 1 need 2 + 1 + 1 = 4 knots. The first two sets lack one in u or in v, and
  // the third has enough, but its last u knot falls back to 0.
  const krUVKnotVectors short1 = MakeKnots({0, 0, 1}, {0, 0, 1, 1}),
                        short2 = MakeKnots({0, 0, 1, 1}, {0, 0, 1}),
                        falling = MakeKnots({0, 0, 1, 0}, {0, 0, 1, 1});
  // The code tells which way of construction failed, 2059 without loops and 2079 with them. The
  // reason is the first entry of the history, and 0 stands for an empty history, as with the
  // missing loops of the last row.
  const struct {
    unsigned code, reason;
    std::function<void()> make;
  } cases[] = {
      {2059, 2078, [&] { krSurface(net, 1, 1, short1); }},
      {2059, 2058, [&] { krSurface(net, 1, 1, short2); }},
      {2059, 2081, [&] { krSurface(weightless, 1, 1, kUnitKnots); }},
      {2059, 2064, [&] { krSurface(net, 1, 1, falling); }},
      {2059, 2080, [&] { krSurface(points, cadcam::kr2dWeightMatrix(2, 3), 1, 1, kUnitKnots); }},
      {2079, 2064, [&] { krSurface(net, 1, 1, falling, loops, true); }},
      {2079, 0, [&] { krSurface(net, 1, 1, kUnitKnots, {}, true); }},
  };
  for (const auto& row : cases) {
    const misc::krException exception = misc::GetException(row.make);
    EXPECT_EQ(exception.GetErrorCode(), row.code);
    EXPECT_EQ(exception.GetHistory().empty() ? 0 : exception.GetHistory()[0].first, row.reason);
  }
}

TEST(Surface, OuterLoopComesFirst) {
  // The hole is given first, so that the order has to be changed, and the outer loop runs
  // clockwise.
  const std::vector<krTrimLoop> loops = {MakeSquare(0.4, 0.6), MakeSquare(0.1, 0.9, true)};
  // Without an outer loop among them the whole surface is it.
  const krSurface holes(MakePlane(), 1, 1, kUnitKnots, loops, false);
  // The rectangle of the surface is put in front of the two loops given, which keep their order.
  ASSERT_EQ(holes.GetTrimLoops().size(), 3);
  EXPECT_EQ(GetLowestU(holes.GetTrimLoops()[0]), 0);
  EXPECT_EQ(GetLowestU(holes.GetTrimLoops()[1]), 0.4);
  // A clockwise one is as good as any.
  const krSurfaceInt sorted(MakePlane(), 1, 1, kUnitKnots, {loops[0].GetInt(), loops[1].GetInt()}, true,
                            false);
  EXPECT_EQ(GetLowestU(krTrimLoop(sorted.GetTrimLoop(0))), 0.1);
}

TEST(Surface, MeshIsPartOfTheSurface) {
  krSurface surface(MakePlane(), 1, 1, kUnitKnots);
  EXPECT_TRUE(surface.GetMesh().GetPoints().empty());
  EXPECT_FALSE(surface.HasMesh());
  EXPECT_FALSE(surface.GetBoundingBox().IsInitialized());
  // Taken before the mesh is set, to show that the mesh of the original doesn't reach a copy.
  const krSurface copy = surface;
  surface.SetMesh(cadcam::krTMesh<double>({{0, 0, 0}, {1, 0, 0}, {0, 2, 0}}, {{0, 1, 2}},
                                          measures::krUnitsFactory::Metric));
  EXPECT_TRUE(surface.HasMesh());
  // The box is that of the mesh. The plane itself reaches to (10, 10, 0).
  EXPECT_EQ(surface.GetBoundingBox().max, Point(1, 2, 0));
  EXPECT_FALSE(copy.HasMesh());
}

TEST(Surface, RangesOnlyShrink) {
  krSurfaceInt surface(MakePlane(), 1, 1, kUnitKnots);
  // A bound outside the present range is ignored: -3 leaves the lower u at 0, and 7 leaves the
  // upper v at 1.
  surface.NarrowURange(-3, 0.5);
  surface.NarrowVRange(0.25, 7);
  EXPECT_EQ(surface.GetMinU(), 0);
  EXPECT_EQ(surface.GetMaxU(), 0.5);
  EXPECT_EQ(surface.GetMinV(), 0.25);
  Point point;
  // Narrowing doesn't rescale the parameters, so the same pair still gives the same point.
  surface.EvaluatePoint(0.5, 0.25, point);
  EXPECT_EQ(point, Point(5, 2.5, 0));
  // The range now ends at 0.5, and 0.6 to 0.8 has nothing in common with it.
  EXPECT_EQ(misc::GetException([&] { surface.NarrowURange(0.6, 0.8); }).GetErrorCode(), 2064);

  // Right beside a knot, which leaves no piece without a width.
  kr2dControlMatrix net(3, 2);
  for (size_t i = 0; i < 3; ++i) {
    for (size_t j = 0; j < 2; ++j) net[i][j] = {double(i), double(j), 0, 1};
  }
  krSurfaceInt folded(net, 1, 1, MakeKnots({0, 0, 0.5, 1, 1}, {0, 0, 1, 1}));
  // The bound is taken as the knot 0.5 itself. Otherwise a piece 1e-15 wide would remain in front
  // of it.
  folded.NarrowURange(0.5 - 1e-15, 0.8);
  EXPECT_EQ(folded.GetNativeSurface().knotsU, (std::vector{0.5, 0.5, 0.8, 0.8}));
}

TEST(TrimLoop, TakesOnlyCurvesInAParameterPlane) {
  // Points with three coordinates make a curve in space, which can't bound a range of parameters.
  const krCurve curve({{0, 0, 0}, {1, 0, 0}}, {1, 1}, 1, {0, 0, 1, 1});
  EXPECT_EQ(misc::GetException([&] { krTrimLoop{curve}; }).GetErrorCode(), 2096);
  EXPECT_EQ(misc::GetException([] { krTrimLoop().GetParameterSpaceLoop(); }).GetMessage(),
            L"No curve setup yet");
  // This loop already has its curve, and a second one is refused even before it matters what kind
  // it is.
  krTrimLoopInt loop = MakeSquare(0, 1).GetInt();
  EXPECT_EQ(misc::GetException([&] { loop.SetParameterSpaceLoop(curve.GetInt()); }).GetMessage(),
            L"Shouldn't replace parameterspaceloop");
}

TEST(Surface, LoopThatCannotBeFollowedIsLeftInAFile) {
  const ScratchFolder folder;
  // The file is written to the current folder, so that is moved to the scratch folder for the
  // call. It has to be set back before the checks, or the tests that follow would run in the wrong
  // place.
  const std::filesystem::path before = std::filesystem::current_path();
  std::filesystem::current_path(folder.At(""));
  // Runs from (0, 0) to (1, 1) and back on the same line, so it encloses nothing.
  const krTrimLoop line(
      krCurve(std::vector<cadcam::krUVControlPoint>{{0, 0, 1}, {1, 1, 1}, {0, 0, 1}}, 1, {0, 0, 1, 2, 2}));
  krSurfaceInt surface(MakePlane(), 1, 1, kUnitKnots, {line.GetInt()}, true, true);
  const misc::krException exception = misc::GetException([&] { surface.PolygonizeTrimLoops(0.01); });
  std::filesystem::current_path(before);
  EXPECT_EQ(exception.GetErrorCode(), 2150);
  const kit::Result<kit::exchange::CadModel> file =
      kit::exchange::ReadIges(folder.At("N_mytesptc_exception.igs"));
  // The face and its one loop are both in the file, which lets the failing case be looked at
  // later.
  EXPECT_EQ(file.value.faces.size(), 1);
  EXPECT_EQ(file.value.curves.size(), 1);
}

TEST(TrimLoop, IsCutBackToItsSurface) {
  const krSurfaceInt surface(MakePlane(), 1, 1, kUnitKnots);
  // Half of each side lies beyond the surface, which ends at 1, so the square from 0.5 to 1
  // remains. The polygon is made first, to see that it is still valid after the cut.
  krTrimLoopInt loop = MakeSquare(0.5, 1.5).GetInt();
  loop.EnsurePolygon(surface.GetNativeSurface(), 0.01);
  loop.TrimToSurfaceBounds(surface.GetNativeSurface(), 1e-6);
  EXPECT_EQ(loop.GetCurveBox(), cadcam::kr2dBoundingBox<double>({0.5, 0.5}, {1, 1}));
  EXPECT_TRUE(loop.IsPolygonValid());
  // Nothing of this one lies on the surface, so the loop is left without a curve, and asking for
  // it raises.
  krTrimLoopInt outside = MakeSquare(2, 3).GetInt();
  outside.TrimToSurfaceBounds(surface.GetNativeSurface(), 1e-6);
  EXPECT_EQ(misc::GetException([&] { outside.GetCurve(); }).GetMessage(), L"No curve setup yet");
}

TEST(SurfaceArray, CopiesAreIndependent) {
  krSurfArray array;
  array.AddSurface(krSurface(MakePlane(), 1, 1, kUnitKnots));
  const krSurfArray copy = array;
  array.ChangeInt().ChangeAt(0).SetReversed(true);
  EXPECT_TRUE(array.GetSurface(0).IsReversed());
  EXPECT_FALSE(copy.GetSurface(0).IsReversed());
  EXPECT_EQ(misc::GetException([&] { array.GetSurface(1); }).GetErrorCode(), 2012);
}

// Files come in face by face.
TEST(SurfaceArray, GrowsInFewSteps) {
  // Counts how often the first element changes its address, which happens when the array moves to
  // larger storage. Doubling from 1 to 1024 takes 11 steps, while growing by one at a time could
  // take 1000. The array comes by value, so the caller's stays empty.
  const auto countSteps = [](auto whole, const auto& part) {
    int steps = 0;
    // The address is remembered after the comparison, and the null at the start makes the first
    // append count as a step.
    for (const void* first = nullptr; whole.Size() < 1000; first = &whole.GetAt(0)) {
      whole.Append(part);
      steps += &whole.GetAt(0) != first;
    }
    return steps;
  };
  krSurfArrayInt surfaces;
  surfaces.AddUntrimmedSurface(MakePlane(), 1, 1, kUnitKnots);
  krCurvArrayInt curves;
  curves.AddCurve(krCurveInt(kit::MakeLine({}, {1, 0, 0}), krCurveSpace::euclidean3d));
  EXPECT_LE(countSteps(krSurfArrayInt(), surfaces), 12);
  EXPECT_LE(countSteps(krCurvArrayInt(), curves), 12);
}

}  // namespace
