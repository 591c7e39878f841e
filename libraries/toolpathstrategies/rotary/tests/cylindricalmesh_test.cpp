/*
 * Checks how meshes of round parts are refined and selected, and how a layer on a cone places the
 * tool. A cylinder or taper that stands on kBase is built coarsely, refined around its own axis
 * and measured by how deep the middles of its edges lie inside the true body. Two single triangles
 * made by hand cover sides that must stay straight and splitting that must end. The remaining
 * tests compare triangles and tool frames with a cone given by an angle and a radius.
 */
#include "toolpathstrategies/rotary/cylindricalmesh.h"

#include <gtest/gtest.h>

#include "mathdef/tests/units.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"

namespace {

using Point3d = cadcam::krTPoint3d<double>;
using measures::kMetric;

const Point3d kBase(1, 2, 3), kUp(0, 0, 1);

// Thinner at its upper end by so much.
cadcam::krTMesh<double> MakeCylinder(double taper = 0) {
  return *meshtools::RevolveProfileAroundAxis({{0, 20}, {50, 20 - taper}}, kUp, kBase, 0.05, kMetric);
}

// How far the middles of the side's edges lie inside the round body.
double GetDepth(const cadcam::krTMesh<double>& mesh, double taper = 0) {
  double depth = 0;
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    // End faces have normals along z, and their edges may run through the inside of the body. Even
    // with a taper of 5 over 50, a side's normal has a z of only about 0.1, so 0.5 tells them
    // apart.
    if (std::abs(mesh.GetTriangles()[i].normal.Normalized().z) > 0.5) continue;
    for (uint32_t k = 0; k < 3; ++k) {
      const Point3d middle =
          (mesh.GetTrianglePoint(i, k) + mesh.GetTrianglePoint(i, (k + 1) % 3)) * 0.5 - kBase;
      depth = std::max(depth, 20 - taper * middle.z / 50 - std::hypot(middle.x, middle.y));
    }
  }
  return depth;
}

TEST(CylindricalMesh, CoarseCylindersBecomeRound) {
  const cadcam::krTMesh<double> coarse = MakeCylinder();
  const auto getDepth = [&](double radius, double maximumDeviation) {
    return GetDepth(rotary::SubdivideCylindricalSurface(coarse, {.axisStart = kBase,
                                                                 .axisVector = kUp * 50,
                                                                 .radius = radius,
                                                                 .minimumTolerance = 0.001,
                                                                 .maximumDeviation = maximumDeviation}));
  };
  EXPECT_GT(GetDepth(coarse), 0.03);
  // The chords lie more than 0.03 inside. A limit of 0.1 takes them for arcs and refines them; the
  // 0.01 of the last check takes them for straight sides and leaves them alone.
  EXPECT_LT(getDepth(25, 0.1), 0.001);
  // Out of reach, or edges that are meant to be straight.
  EXPECT_EQ(getDepth(15, 0.1), GetDepth(coarse));
  EXPECT_EQ(getDepth(25, 0.01), GetDepth(coarse));
}

// Triangles of a taper have one side across it, between corners that lie at different radii.
TEST(CylindricalMesh, CoarseTapersBecomeRoundWithFewTriangles) {
  const auto refine = [](const cadcam::krTMesh<double>& mesh) {
    return rotary::SubdivideCylindricalSurface(mesh, {.axisStart = kBase,
                                                      .axisVector = kUp * 50,
                                                      .radius = 25,
                                                      .minimumTolerance = 0.001,
                                                      .maximumDeviation = 0.1});
  };
  const size_t count = refine(MakeCylinder()).GetNumberOfTriangles();
  for (const double taper : {0.5, 5.0}) {
    const cadcam::krTMesh<double> mesh = refine(MakeCylinder(taper));
    EXPECT_LT(GetDepth(mesh, taper), 0.002) << taper;
    EXPECT_LT(mesh.GetNumberOfTriangles(), 1.5 * count) << taper;
  }
}

// One side is longer than what is refined, and its halves aren't: what lies beside it gets thinner and
// thinner.
TEST(CylindricalMesh, EndsBesideStraightSides) {
  // At radius 11.2584 this angle makes a chord whose middle lies 11.2584 * (1 - cos(0.021225)),
  // about 0.002536, inside the arc. That is just more than the minimum tolerance of 0.0025.
  const double angle = 0.04245;
  const Point3d inner(10.3043 * std::cos(angle), 10.3043 * std::sin(angle), 0);
  const cadcam::krTMesh<double> mesh({{11.2584, 0, 0}, inner, inner * (11.2584 / 10.3043)}, {{0, 1, 2}},
                                     kMetric);
  const auto refined = rotary::SubdivideCylindricalSurface(mesh, {.axisStart = {},
                                                                  .axisVector = kUp,
                                                                  .radius = 20,
                                                                  .minimumTolerance = 0.0025,
                                                                  .maximumDeviation = 0.01});
  EXPECT_GT(refined.GetNumberOfTriangles(), 1);
  EXPECT_LT(refined.GetNumberOfTriangles(), 100);
}

// A triangle with two sides that stand for arcs, and a longer one that is a flat's edge.
TEST(CylindricalMesh, StraightSidesDontBulge) {
  // The base spans 7 degrees, so its middle lies 10 * (1 - cos(3.5 degrees)), about 0.0187, inside
  // the circle. That is over the maximum deviation of 0.01, so it stays straight. The slanting
  // sides span 3.5 degrees each and lie only 0.0047 inside, so they are refined.
  constexpr double kRadius = 10;
  const auto getPoint = [](double degrees, double height) {
    const double angle = degrees * mathdef::kDegToRad;
    return cadcam::krTPoint3d<double>(kRadius * std::cos(angle), kRadius * std::sin(angle), height);
  };
  const cadcam::krTMesh<double> mesh(std::vector{getPoint(0, 0), getPoint(7, 0), getPoint(3.5, 10)},
                                     std::vector{cadcam::krTTriangle<double>(0, 1, 2)},
                                     measures::krUnitsFactory::Metric);
  const auto refined = rotary::SubdivideCylindricalSurface(mesh, {.axisStart = {0, 0, -5},
                                                                  .axisVector = {0, 0, 20},
                                                                  .radius = 20,
                                                                  .minimumTolerance = 0.0002,
                                                                  .maximumDeviation = 0.01});
  EXPECT_GT(refined.GetPoints().size(), 5);
  const Point3d outwards(std::cos(3.5 * mathdef::kDegToRad), std::sin(3.5 * mathdef::kDegToRad), 0);
  // Points on the straight base all reach equally far in this direction, about 9.981. A base bent
  // into an arc would get to 10 and break the limit of side + 0.01.
  const double side = getPoint(0, 0).Dot(outwards);
  for (const Point3d& p : refined.GetPoints()) {
    const bool isOnSide = p.z < 0.01;
    EXPECT_LT(p.Dot(outwards), isOnSide ? side + 0.01 : 10.001) << p.z;
  }
}

TEST(CylindricalMesh, SelectsWhatReachesOutside) {
  const cadcam::krTMesh<double> cylinder = MakeCylinder();
  const cadcam::krTCylCoordSpace<double> space(kBase, kUp);
  // One corner beyond the cone is enough for a triangle to count. With a slope of 0.1 the cone's
  // radius is 17.5 at the bottom and 22.5 at the top. So the side and the bottom end stay, as they
  // have corners at 20 on the lower rim, and the top end drops out.
  const auto count = [&](double angle, double radius) {
    return rotary::SelectReaching(cylinder, rotary::GetReaches(cylinder, space, angle), radius)
        .GetNumberOfTriangles();
  };
  EXPECT_EQ(count(0, 19.9), cylinder.GetNumberOfTriangles());
  EXPECT_EQ(count(0, 20.1), 0);
  // The cone passes the cylinder's radius at half its height: what reaches below is outside.
  EXPECT_EQ(count(std::atan(0.1), 17.5), cylinder.GetNumberOfTriangles() * 3 / 4);
}

TEST(ConeLayerDefinition, StandsTheToolOnTheCone) {
  using kr::Rotary::ConeLayerDefinition;
  const double angle = 0.2;
  const ConeLayerDefinition layer({{0, 0, 3}, {9, 9, 1003}}, {kBase, kUp}, {angle, 15}, 0, 0.01);
  EXPECT_NEAR(layer.GetVMin(), -mathdef::kPi, 1e-9);
  EXPECT_NEAR(layer.GetVMax(), 1000 + 2 * mathdef::kPi, 1e-9);
  const Point3d p = layer.GetPoint(1, 10);
  const cadcam::krFrame3d frame = layer.GetFrame(1, 10);
  EXPECT_LT(Distance(frame.GetOrigin(), p), 1e-12);
  // The tool is perpendicular to the sides and to the way round.
  EXPECT_NEAR(frame.GetMainAxis().Dot((layer.GetPoint(1, 11) - p).Normalized()), 0, 1e-12);
  EXPECT_NEAR(frame.GetMainAxis().Dot((layer.GetPoint(1.0001, 10) - p).Normalized()), 0, 1e-3);
  // One radian apart, the way round is as long as the radius, which is the distance from the axis
  // at height 10.
  EXPECT_NEAR(layer.GetUDistance(2, 1, 10), Distance(p, kBase + kUp * 10), 1e-12);
  const ConeLayerDefinition beside({{0, 0, 3}, {9, 9, 1003}}, {kBase, kUp}, {0, 15}, 2, 0.01);
  const cadcam::krFrame3d other = beside.GetFrame(0, 10);
  // The tool's axis passes the cone's axis at a distance of 2. For a level unit vector, the z of
  // the cross product is just that distance.
  EXPECT_NEAR(std::abs((other.GetOrigin() - kBase).Cross(other.GetMainAxis()).z), 2, 0.001);
  EXPECT_NE(layer.GetKey(), beside.GetKey());
}

}  // namespace
