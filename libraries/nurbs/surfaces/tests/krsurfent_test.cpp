/*
 * Checks evaluation, searches, meshing, merging and cutting of trimmed surfaces on shapes with
 * known formulas: a dome, a wave, a roof with a ridge and a square with holes. The surface is made
 * with a tolerance, which later governs its mesh. Triangulations have to be made by Tessellate
 * before they can be read, and made again after the domain has changed. Searches report
 * parameters, and the tests turn these back into points to compare them. Changes are made to a
 * surface while a copy taken before serves as the reference.
 */
#include "nurbs/surfaces/krsurfent.h"

#include <gtest/gtest.h>

#include <cmath>

#include "misc/tests/getexception.h"
#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitfit.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using kit::ParameterPoint;

// Half a ball of radius 10 above z = 0: u from 0 to 1 around it, v from the rim at 0 to the pole at 1. The
// loop leaves out the rim below v = 0.2 and reaches the given v.
krSurfEnt MakeDome(double highV) {
  // The dome is the product of a unit circle and a quarter circle of radius 10. The x of the
  // quarter is the distance from the axis, and its y is the height.
  const kit::Curve round = kit::MakeEllipticArc({}, 1, 1, 0, 360).value,
                   rise = kit::MakeEllipticArc({}, 10, 10, 0, 90).value;
  cadcam::kr2dControlMatrix net(9, 3);
  for (size_t i = 0; i < 9; ++i) {
    for (size_t j = 0; j < 3; ++j) {
      const Point direction = kit::ToPoint(round.points[i]), side = kit::ToPoint(rise.points[j]);
      // Weights are multiplied as well, or the surface wouldn't be round. In the last column
      // side.x is 0, so all nine points fall together in the pole.
      net[i][j] = kit::ToControlPoint({side.x * direction.x, side.x * direction.y, side.y},
                                      round.points[i].weight * rise.points[j].weight);
    }
  }
  cadcam::krUVKnotVectors knots(12, 6);
  for (size_t i = 0; i < 12; ++i) knots.SetUKnot(i, round.knots[i]);
  for (size_t i = 0; i < 6; ++i) knots.SetVKnot(i, rise.knots[i]);
  const krCurveInt loop(
      std::vector<cadcam::krUVControlPoint>{
          {0, 0.2, 1}, {1, 0.2, 1}, {1, highV, 1}, {0, highV, 1}, {0, 0.2, 1}},
      1, {0, 0, 1, 2, 3, 4, 4});
  return krSurfEnt(krSurfaceInt(net, 2, 2, knots, {krTrimLoopInt(loop)}, true, true), 0.01);
}

TEST(SurfEnt, RangeAndPoles) {
  const krSurfEnt dome = MakeDome(1);
  // The range is that of the loop, not of the surface, which starts at v = 0.
  EXPECT_EQ(dome.GetMinV(), 0.2);
  EXPECT_EQ(dome.GetMaxV(), 1);
  // The last flag stands for the border at the highest v. The rim at the other end has its full
  // width and is no pole.
  EXPECT_EQ(dome.FindPoles(), (std::array{false, false, false, true}));
  EXPECT_TRUE(dome.ContainsPoleInsideTrimLoop());
  // The outline has to reach the pole itself. Ending 1e-9 before it doesn't count.
  EXPECT_FALSE(MakeDome(1 - 1e-9).ContainsPoleInsideTrimLoop());
  EXPECT_EQ(dome.GetTrimLoopCurves().size(), 1);
  // At the pole the derivative along u vanishes, so the plain cross product gives no direction
  // here.
  EXPECT_LT((dome.GetNormal(0.3, 1) - Point(0, 0, 1)).Length(), 0.01);
  // The orders 0 to 3 have 1 + 2 + 3 + 4 = 10 derivatives.
  EXPECT_EQ(dome.EvaluateDerivatives(3, 0.3, 0.5).size(), 10);
  EXPECT_EQ(misc::GetExceptionCode([&] { dome.EvaluateDerivatives(4, 0.3, 0.5); }), 2043);
  EXPECT_EQ(misc::GetExceptionCode([] { krSurfEnt(krSurfaceInt(), 1); }), 2072);
}

TEST(SurfEnt, ClosestPointLiesOnTheTrimmedSurface) {
  const krSurfEnt dome = MakeDome(1);
  // Returns the origin when nothing is found. It is 10 away from the dome, so it can't be mistaken
  // for a result.
  const auto find = [&](const Point& p, double distance, bool anywhere = false) {
    ParameterPoint at(0.9, 0.9);
    return dome.GetClosestPoint(p, distance, 1e-3, anywhere, at) ? dome.GetPoint(at.x, at.y) : Point();
  };
  // Has length 1, so 13 times it lies 3 outside the dome, and 8 times it lies 2 inside. That is
  // why a distance of 4 finds both, and a distance of 2 doesn't find the first.
  const Point direction = Point(1, 2, 2) / 3;
  EXPECT_LT((find(13 * direction, 4) - 10 * direction).Length(), 1e-6);
  EXPECT_LT((find(8 * direction, 4) - 10 * direction).Length(), 1e-6);
  EXPECT_EQ(find(13 * direction, 2), Point());
  // Next to the rim, which the loop leaves out.
  EXPECT_EQ(find({12, 0, 0.5}, 4), Point());
  // The foot is at a height of about 0.42, beneath the lower edge of the loop. It counts once
  // places outside the loop are allowed.
  EXPECT_LT((find({12, 0, 0.5}, 4, true) - Point(12, 0, 0.5).Normalized() * 10).Length(), 1e-6);
  EXPECT_EQ(find({-12, 0, -2}, 4, true), Point());  // beside the border
  // The point lies below the rim, so no perpendicular from it meets the surface. The projection
  // takes the nearest place of the border instead, here (-10, 0, 0).
  const ParameterPoint foot = dome.ProjectPoint({-12, 0, -2}, 5);
  EXPECT_LT((dome.GetPoint(foot.x, foot.y) - Point(-10, 0, 0)).Length(), 1e-6);
  // With 90 to go and 5 allowed, the default parameters come back.
  EXPECT_EQ(dome.ProjectPoint({100, 0, 0}, 5), ParameterPoint());
}

TEST(SurfEnt, RaysMeetTheTrimmedSurface) {
  const krSurfEnt dome = MakeDome(0.6);  // open at the top
  ParameterPoint at(0.5, 0.5);
  ASSERT_TRUE(dome.IntersectRay({20, 0, 5}, {-1, 0, 0}, false, at));
  // At the height 5 the radius is sqrt(100 - 25). The ray meets the wall on both sides, and the
  // nearer hit is the one expected.
  EXPECT_LT((dome.GetPoint(at.x, at.y) - Point(std::sqrt(75), 0, 5)).Length(), 1e-7);
  // In through the hole, and out through the wall.
  const Point above(-10, 0, 20), wall(9, 0, std::sqrt(19));
  ASSERT_TRUE(dome.IntersectRay(above, wall - above, false, at));
  EXPECT_LT((dome.GetPoint(at.x, at.y) - wall).Length(), 1e-7);
  // Set to a known value, since a miss has to leave it alone.
  at = {0.5, 0.5};
  EXPECT_FALSE(dome.IntersectRay({20, 0, 5}, {1, 0, 0}, false, at));
  EXPECT_EQ(at, ParameterPoint(0.5, 0.5));
  // The ray points away from the dome, and the flag lets hits behind its start count too.
  EXPECT_TRUE(dome.IntersectRay({20, 0, 5}, {1, 0, 0}, true, at));
}

TEST(SurfEnt, SegmentsCrossTrimLoops) {
  const krSurfEnt dome = MakeDome(0.6);
  const auto crossings = dome.IntersectSegmentWithTrimLoops({0.5, 0}, {0.5, 1});
  ASSERT_EQ(crossings.size(), 2);
  // The crossings are at v = 0.2 and 0.6. Their sum is compared so that the order doesn't matter.
  EXPECT_NEAR(crossings[0].y + crossings[1].y, 0.8, 1e-12);
  // Passes through (0, 0.2), where two sides of the loop meet, and this has to count once.
  EXPECT_EQ(dome.IntersectSegmentWithTrimLoops({-0.2, 0}, {0.2, 0.4}).size(), 1);  // through a corner
  EXPECT_TRUE(dome.IntersectSegmentWithTrimLoops({0.2, 0.3}, {0.8, 0.5}).empty());
}

TEST(SurfEnt, MeshTurnsWithTheSurface) {
  krSurfEnt dome = MakeDome(1);
  // There is no mesh before Tessellate has run.
  EXPECT_EQ(misc::GetExceptionCode([&] { dome.GetTriangulation(0.01); }), 2017);
  dome.Tessellate(measures::krUnitsFactory::Metric);
  // The mesh was made for the tolerance 0.01, so it is too coarse for 0.004, and this is refused.
  EXPECT_EQ(misc::GetExceptionCode([&] { dome.GetTriangulation(0.004); }), 2017);
  const krSurfEnt before = dome;
  // The axis runs through (0, 0, 5). The centre of the dome is 5 below that and goes to (-5, 0,
  // 5), and the pole 5 above it goes to (5, 0, 5).
  dome.Rotate({0, 3, 0}, {0, 0, 5}, 90);
  const auto mesh = dome.GetTriangulation(0.01);
  EXPECT_GT(mesh->GetNumberOfTriangles(), 100);
  for (const Point& p : mesh->GetPoints()) EXPECT_NEAR((p - Point(-5, 0, 5)).Length(), 10, 1e-9);
  EXPECT_LT((dome.GetPoint(0.2, 1) - Point(5, 0, 5)).Length(), 1e-9);
  // The copy still has its mesh around the origin, so turning mustn't change triangles that both
  // might share.
  for (const Point& p : before.GetTriangulation(0.01)->GetPoints()) EXPECT_NEAR(p.Length(), 10, 1e-9);
}

// A wave over the square from (x, 0) to (x + 10, 10), cut at y = 8 on demand. Its normals look up, or down
// where u runs along y.
krSurfEnt MakeWave(double x, bool isTurned = false, bool isTrimmed = false) {
  // Eleven lines along x, one for each y from 0 to 10, with the height sin(0.3 * (x + y)). Waves
  // with neighbouring x ranges therefore meet without a step.
  std::vector<kit::Curve> lines;
  for (int i = 0; i <= 10; ++i) {
    std::vector<Point> points;
    for (int k = 0; k <= 20; ++k) points.push_back({x + 0.5 * k, 1.0 * i, std::sin(0.3 * (x + 0.5 * k + i))});
    lines.push_back(kit::Interpolate(points, 3).value);
  }
  const kit::Surface wave = kit::MakeSkinSurface(lines, 3).value;
  // Transposing swaps u and v, which turns the normals over without moving the surface.
  if (!isTrimmed) return krSurfEnt(krSurfaceInt(isTurned ? kit::Transpose(wave) : wave), 0.01);
  const krCurveInt loop(
      std::vector<cadcam::krUVControlPoint>{{0, 0, 1}, {1, 0, 1}, {1, 0.8, 1}, {0, 0.8, 1}, {0, 0, 1}}, 1,
      {0, 0, 1, 2, 3, 4, 4});
  return krSurfEnt(krSurfaceInt(krSurfaceInt(wave), {krTrimLoopInt(loop)}), 0.01);
}

TEST(SurfEnt, MergedSurfacesCoverAll) {
  const krSurfEnt first = MakeWave(0);
  const struct {
    const char* name;
    krSurfEnt other;
    bool approximate;
  } cases[] = {
      {"joined", MakeWave(10), false},
      {"joined, looking down", MakeWave(10, true), false},
      {"fitted", MakeWave(10), true},
      {"fitted to a trimmed one", MakeWave(10, false, true), true},
  };
  for (const auto& [name, other, approximate] : cases) {
    SCOPED_TRACE(name);
    // The second wave begins at x = 10, where the first one ends. Even with a trimmed partner the
    // result has no loops of its own.
    const krSurfEnt merged = first.MergeWith({other}, 0.01, approximate);
    EXPECT_FALSE(merged.IsTrimmed());
    // The places lie on both sides of the seam at x = 10, and y = 7 is still within the wave that
    // is cut at 8.
    for (double x = 0.5; x < 20; x += 2.7) {
      const Point place(x, 7, std::sin(0.3 * (x + 7)));
      const ParameterPoint foot = merged.ProjectPoint(place, 1);
      EXPECT_LT((merged.GetPoint(foot.x, foot.y) - place).Length(), 0.01);
      const Point normal = merged.GetNormal(foot.x, foot.y);
      // A slope of at most 0.3 along x and y keeps the z of the normal above 0.9. So 0.5 tells up
      // from down, once the direction of the merged surface is taken into account.
      EXPECT_GT(merged.IsReversed() ? -normal.z : normal.z, 0.5);
    }
  }
  // The dome has a pole, so it can't be fitted, and it touches nothing.
  for (const bool approximate : {false, true}) {
    EXPECT_THROW(first.MergeWith({MakeDome(1)}, 0.01, approximate), misc::krException);
  }
}

TEST(SurfEnt, UntrimmedPatchHoldsTheLoops) {
  const krSurfEnt dome = MakeDome(1), patch = dome.GetUntrimmedPatch(0.01);
  EXPECT_FALSE(patch.IsTrimmed());
  // The patch ends before the pole, at v = 0.2 + 0.99 * 0.8 = 0.992, so none of its borders
  // shrinks to a point.
  EXPECT_EQ(patch.FindPoles(), (std::array<bool, 4>()));
  const Point start = patch.GetPoint(0, 0), top = patch.GetPoint(0, patch.GetMaxV());
  EXPECT_LT((start - dome.GetPoint(0, 0.2)).Length(), 1e-9);
  EXPECT_LT((top - dome.GetPoint(0, 0.992)).Length(), 1e-9);
  // Parameters are lengths, in the mean.
  EXPECT_NEAR(patch.GetMaxV(), 10 * std::acos(start.Dot(top) / 100), 0.01);
}

// A roof over x from 0 to 12, cubic along u with its ridge at u = 0.5, and 10 wide.
krSurfEnt MakeRoof() {
  // The heights are 0, 1, 2, 3, 2, 1, 0, with the ridge at the fourth point, x = 6.
  cadcam::kr2dControlMatrix net(7, 3);
  for (size_t i = 0; i < 7; ++i) {
    for (size_t j = 0; j < 3; ++j) net[i][j] = {2.0 * i, 5.0 * j, 3 - std::abs(3.0 - i), 1};
  }
  cadcam::krUVKnotVectors knots(11, 6);
  // The knot 0.5 comes three times, as often as the degree. This makes the surface pass through
  // the fourth point and lets it have a crease there.
  for (size_t i = 0; i < 11; ++i) knots.SetUKnot(i, i < 4 ? 0 : i < 7 ? 0.5 : 1);
  for (size_t i = 0; i < 6; ++i) knots.SetVKnot(i, i < 3 ? 0 : 1);
  return krSurfEnt(krSurfaceInt(net, 3, 2, knots), 0.01);
}

TEST(SurfEnt, TellsOfItsKnots) {
  const krSurfEnt roof = MakeRoof();
  EXPECT_EQ(roof.GetUCreaseKnots(), std::vector{0.5});
  EXPECT_TRUE(roof.GetVCreaseKnots().empty());
  // One parameter for each control point. The values here agree with knot i + 2 for the cubic
  // direction and knot i + 1 for the quadratic one.
  EXPECT_EQ(roof.GetUControlParameters(), (std::vector<double>{0, 0, 0.5, 0.5, 0.5, 1, 1}));
  EXPECT_EQ(roof.GetVControlParameters(), (std::vector<double>{0, 0, 1}));
  EXPECT_TRUE(MakeDome(1).GetVCreaseKnots().empty());  // also where the outline ends before the surface
}

TEST(SurfEnt, DomainsCutTheSurface) {
  krSurfEnt roof = MakeRoof();
  roof.Tessellate(measures::krUnitsFactory::Metric);
  const krSurfEnt whole = roof;
  // The lowest u and v come first, then the highest. The 2 lies beyond the surface and is cut to
  // 1.
  roof.SetDomain(0.5, 0.2, 0.75, 2);
  EXPECT_EQ(roof.GetMinU(), 0.5);
  EXPECT_EQ(roof.GetMaxU(), 0.75);
  EXPECT_EQ(roof.GetMinV(), 0.2);
  EXPECT_EQ(roof.GetMaxV(), 1);
  // The cut keeps the old parameters, so both surfaces can be compared at the same place.
  EXPECT_LT((roof.GetPoint(0.6, 0.3) - whole.GetPoint(0.6, 0.3)).Length(), 1e-12);
  EXPECT_FALSE(roof.IsInside({0.4, 0.3}));
  // What is cut off is met no more, and isn't in the mesh.
  const Point left = whole.GetPoint(0.3, 0.5);
  ParameterPoint at;
  EXPECT_TRUE(whole.IntersectRay(left + Point(0, 0, 5), {0, 0, -1}, false, at));
  EXPECT_FALSE(roof.IntersectRay(left + Point(0, 0, 5), {0, 0, -1}, false, at));
  // The mesh is made anew for the smaller domain. It begins at the ridge, x = 6.
  roof.Tessellate(measures::krUnitsFactory::Metric);
  EXPECT_NEAR(roof.GetTriangulation(0.01)->GetBoundingBox().min.x, 6, 1e-9);
  // The v bounds are the wrong way round. The failure has to leave the domain as it was.
  EXPECT_EQ(misc::GetExceptionCode([&] { roof.SetDomain(0.6, 0.5, 0.7, 0.1); }), 2064);
  EXPECT_EQ(roof.GetMinU(), 0.5);
}

TEST(SurfEnt, DomainsCutTrimLoops) {
  cadcam::kr2dControlMatrix net(2, 2);
  cadcam::krUVKnotVectors knots(4, 4);
  for (size_t i = 0; i < 4; ++i) {
    // i / 2 and i % 2 run through the four corners, so u goes along x and v along y, from 0 to 10.
    net[i / 2][i % 2] = {i < 2 ? 0.0 : 10.0, i % 2 == 0 ? 0.0 : 10.0, 0, 1};
    knots.SetUKnot(i, i < 2 ? 0 : 1);
    knots.SetVKnot(i, i < 2 ? 0 : 1);
  }
  const auto makeSquare = [](double low, double high) {
    return krTrimLoopInt(krCurveInt(
        std::vector<cadcam::krUVControlPoint>{
            {low, low, 1}, {high, low, 1}, {high, high, 1}, {low, high, 1}, {low, low, 1}},
        1, {0, 0, 1, 2, 3, 4, 4}));
  };
  // The border runs through the first hole, and the second one lies beyond it.
  krSurfEnt face(
      krSurfaceInt(net, 1, 1, knots, {makeSquare(0.1, 0.9), makeSquare(0.5, 0.7), makeSquare(0.8, 0.85)},
                   true, true),
      0.01);
  face.SetDomain(0, 0, 0.6, 1);
  // The range is the domain that was set, though the outline begins at u = 0.1.
  EXPECT_EQ(face.GetMinU(), 0);
  // The outline and the hole that was cut through remain, and the hole beyond u = 0.6 is gone.
  EXPECT_EQ(face.GetTrimLoopCount(), 2);
  EXPECT_TRUE(face.IsInside({0.4, 0.6}));
  EXPECT_FALSE(face.IsInside({0.55, 0.6}));
  EXPECT_FALSE(face.IsInside({0.75, 0.6}));
  face.Tessellate(measures::krUnitsFactory::Metric);
  const auto mesh = face.GetTriangulation(0.01);
  double area = 0;
  for (const auto& triangle : mesh->GetTriangles()) {
    const auto& [a, b, c] = triangle.vertices;
    const auto& points = mesh->GetPoints();
    // Half the length of the cross product is the area of the triangle.
    area += (points[b] - points[a]).Cross(points[c] - points[a]).Length() / 2;
  }
  // The outline keeps u from 0.1 to 0.6 and v from 0.1 to 0.9, which is 5 by 8. The hole keeps u
  // from 0.5 to 0.6 and v from 0.5 to 0.7, which is 1 by 2.
  EXPECT_NEAR(area, 5 * 8 - 1 * 2, 1e-9);
  // The outline begins at 0.1, so a domain that ends at 0.05 would leave nothing. The face keeps
  // its last domain.
  EXPECT_EQ(misc::GetExceptionCode([&] { face.SetDomain(0, 0, 0.05, 1); }), 2079);
  EXPECT_EQ(face.GetMaxU(), 0.6);
}

TEST(SurfEnt, SampleDensity) {
  krSurfEnt dome = MakeDome(0.6);
  const auto byPoints = dome.GetSampleDensity(1, false);
  // Nine control points over a u range of 1, and three over the v range from 0.2 to 0.6, which
  // gives 7.5.
  EXPECT_NEAR(byPoints.first, 9, 1e-12);
  EXPECT_NEAR(byPoints.second, 3 / 0.4, 1e-9);
  // This way the density comes from the size of the mesh, so there has to be one.
  EXPECT_EQ(misc::GetExceptionCode([&] { dome.GetSampleDensity(1, true); }), 2017);
  dome.Tessellate(measures::krUnitsFactory::Metric);
  const double diagonal = dome.GetTriangulation(0.01)->GetBoundingBox().GetDiagonalLength();
  // A spacing of 0.5 puts two samples on each unit of the diagonal, rounded up to a whole number.
  // The u range is 1, so the density is that number.
  EXPECT_NEAR(dome.GetSampleDensity(0.5, true).first, std::ceil(2 * diagonal), 1e-9);
}

}  // namespace
