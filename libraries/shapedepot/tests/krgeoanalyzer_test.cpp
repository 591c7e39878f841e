/*
 * Passes meshes, curves and trimmed surfaces to krGeoAnalyzer::Analyze and compares the hints it
 * returns, mostly by type number and in a few cases by the whole message. GetTypes keeps the order
 * of the hints, and an empty list means that there was nothing to report. Many shapes lie close to
 * a limit, such as the tolerance of 0.000001 or the edge of the parameter square, so small changes
 * to their coordinates can change the result.
 */
#include "shapedepot/krgeoanalyzer.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/mesh/tests/testmeshes.h"
#include "mathdef/tests/units.h"

namespace {

using Types = std::vector<int>;
using measures::kInch;

template <class Geometry>
Types GetTypes(const Geometry& geometry) {
  Types types;
  for (const krGeoAnalyzer::Hint& hint : krGeoAnalyzer::Analyze(geometry, {})) types.push_back(hint.type);
  return types;
}

template <class Point>
krCurve MakePolyline(const std::vector<Point>& points) {
  // Degree 1 needs two knots more than points, with the first and the last doubled: three points
  // give 0, 0, 1, 2, 2.
  std::vector<double> knots{0};
  for (size_t i = 0; i < points.size(); ++i) knots.push_back(double(i));
  knots.push_back(knots.back());
  return krCurve(points, std::vector<double>(points.size(), 1), 1, knots);
}

TEST(krGeoAnalyzer, MeshesAreCheckedForTrianglesAndUnits) {
  // A mesh without triangles and in inches gets both hints, as the reference units are metric by
  // default.
  EXPECT_EQ((Types{8, 9}), GetTypes(cadcam::krTMesh<double>(kInch)));
  EXPECT_EQ(Types(), GetTypes(cadcam::test::MakeTorus(4, 4)));
  krMeshArray meshes;
  meshes.AddMesh(cadcam::test::MakeTorus(4, 4));
  meshes.AddMesh(cadcam::krTMesh<double>(kInch));
  // The torus gives no hints, so both come from the second mesh, and the one about units is the
  // second of them.
  EXPECT_EQ(
      L"Mesh 2 of 2 -> Mesh measurement units is different from reference units.Mesh units is INCH."
      L"Reference units is METRIC.",
      krGeoAnalyzer::Analyze(meshes, {}).at(1).message);
}

TEST(krGeoAnalyzer, CurvesAreCheckedForTheirEnds) {
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  EXPECT_EQ(Types{5}, GetTypes(krCurve(krCurveInt())));
  EXPECT_EQ(Types(), GetTypes(MakePolyline(Points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 0}})));
  // The second and third points are 5e-7 apart, which is below the tolerance. The ends are a whole
  // unit apart, so the open curve itself gives no hint.
  EXPECT_EQ(Types{7}, GetTypes(MakePolyline(Points{{0, 0, 0}, {1, 0, 0}, {1, 5e-7, 0}, {0, 1, 0}})));
  // The ends miss each other by 5e-7: too far to be the same point, but near enough to suggest
  // that a closed curve was meant.
  const krCurve nearlyClosed = MakePolyline(Points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 5e-7, 0}});
  const auto hints = krGeoAnalyzer::Analyze(nearlyClosed, {});
  ASSERT_EQ(1u, hints.size());
  EXPECT_EQ(
      L"Curve is not closed but distance between curve start/end 3d control points is 0.0000005.This is "
      L"smaller than closing tolerance (0.000001).Maybe you should provide a closed curve.",
      hints[0].message);
}

TEST(krGeoAnalyzer, TrimLoopsAreCheckedInTheParameterPlane) {
  using Points = std::vector<cadcam::krPointUV>;
  const auto trimBy = [](const krCurve& loop) {
    cadcam::kr2dControlMatrix net(2, 2);
    net[0][0] = {0, 0, 0, 1}, net[0][1] = {0, 9, 0, 1}, net[1][0] = {9, 0, 0, 1}, net[1][1] = {9, 9, 0, 1};
    cadcam::krUVKnotVectors knots(4, 4);
    // Integer division gives the knots 0, 0, 1, 1, so the parameters run from 0 to 1 in both
    // directions although the square has sides of 9.
    for (size_t i = 0; i < 4; ++i) knots.SetUKnot(i, i / 2), knots.SetVKnot(i, i / 2);
    return krSurface(net, 1, 1, knots, {krTrimLoop(loop)}, false);
  };
  const auto trim = [&](const Points& loop) { return trimBy(MakePolyline(loop)); };
  // The outline of the whole surface comes first.
  EXPECT_EQ(Types(), GetTypes(trim({{0.2, 0.2}, {0.8, 0.2}, {0.8, 0.8}, {0.2, 0.2}})));
  // The loop passes through its own starting point halfway, at the fourth of seven points, and so
  // encloses two triangles.
  const krSurface eight =
      trim({{0.5, 0.5}, {0.8, 0.2}, {0.8, 0.8}, {0.5, 0.5}, {0.2, 0.2}, {0.2, 0.8}, {0.5, 0.5}});
  const auto hints = krGeoAnalyzer::Analyze(eight, {});
  ASSERT_EQ(1u, hints.size());
  EXPECT_EQ(
      L"Surface's trimming loop 2 of 2 (Inner loop) uv control points define multiple loops in uv domain."
      L"This may cause problems with surface.",
      hints[0].message);
  // Two corners have u = 1.2, beyond the end of the surface at 1.
  EXPECT_EQ(Types{4}, GetTypes(trim({{0.2, 0.2}, {1.2, 0.2}, {1.2, 0.8}, {0.2, 0.2}})));
  // The loop ends at (0.8, 0.8) and doesn't return to its start.
  EXPECT_EQ(Types{2}, GetTypes(trim({{0.2, 0.2}, {0.8, 0.2}, {0.8, 0.8}})));
  // Round ones stay inside, though their control points don't.
  const auto makeRound = [](double height) {
    // Two arcs of degree 2, whose middle control points have weight 0.5. The middle of an arc is
    // then the average of its three points, at a distance of height / 3 from v = 0.5. A height of
    // 1.4 reaches down to about 0.033 and stays inside, while 1.6 reaches about -0.033 and leaves
    // the surface.
    const Points points = {{0.1, 0.5}, {0.5, 0.5 - height}, {0.9, 0.5}, {0.5, 0.5 + height}, {0.1, 0.5}};
    return krCurve(points, {1, 0.5, 1, 0.5, 1}, 2, {0, 0, 0, 1, 1, 2, 2, 2});
  };
  EXPECT_EQ(Types(), GetTypes(trimBy(makeRound(1.4))));
  EXPECT_EQ(Types{4}, GetTypes(trimBy(makeRound(1.6))));
  // What a fillet leaves of a corner: the loop starts where the arc's control point lies.
  const double weight = std::sqrt(0.5);
  // The arc runs from (0.8, 0.2) to (0.2, 0.8), and its control point (0.2, 0.2) equals the start
  // of the loop. The curve only bends towards that point and doesn't pass through it, so this must
  // not count as a second loop.
  const Points corner = {{0.2, 0.2}, {0.5, 0.2}, {0.8, 0.2}, {0.2, 0.2}, {0.2, 0.8}, {0.2, 0.5}, {0.2, 0.2}};
  const std::vector<double> weights{1, 1, 1, weight, 1, 1, 1}, knots{0, 0, 0, 1, 1, 2, 2, 3, 3, 3};
  EXPECT_EQ(Types(), GetTypes(trimBy(krCurve(corner, weights, 2, knots))));
  // Knots that go on beyond the ends, as those of smooth closed curves do.
  const Points smooth = {{0.3, 0.3}, {0.7, 0.3}, {0.7, 0.7}, {0.3, 0.7}, {0.3, 0.3}, {0.7, 0.3}};
  // For degree 2 and six points the curve runs from knot 2 to knot 6. It starts and ends halfway
  // between (0.3, 0.3) and (0.7, 0.3), at (0.5, 0.3), so it is closed although its first and last
  // control points differ.
  const std::vector<double> even{0, 1, 2, 3, 4, 5, 6, 7, 8};
  EXPECT_EQ(Types(), GetTypes(trimBy(krCurve(smooth, std::vector<double>(6, 1), 2, even))));
}

}  // namespace
