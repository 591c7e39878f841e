/*
 * Builds twisted sheets in place of blades and checks how krBladeShape compares them about an
 * axis. MakeSheet turns the same sheet by an angle, so the turn between two sheets is known
 * beforehand. FindTurnOnto has to find that turn or refuse it, and SurroundsAlike then takes the
 * turn to compare what stands beside both blades.
 */
#include "toolpathstrategies/multiblade/swarf/krbladeshape.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
// The axis stands at x = 5, so a turn about the origin by mistake would show.
const cadcam::krTCylCoordSpace<double> kSpace({5, 0, 0}, {0, 0, 1}, {1, 0, 0});

// A twisted sheet beside the axis, from 10 to 40 mm and 20 mm high, at an angle in degrees.
meshtools::krMeshes MakeSheet(double angle, int parts, double bulge = 0) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto get = [&](int i, int j) {
    const double along = i / double(parts), up = j / double(parts);
    // The bulge is a cone that ends 1/40 from the sheet's middle. With 40 parts it moves the
    // middle point alone: 0.002 rad at a radius of 25 makes 0.05 mm.
    const double turn = angle * mathdef::kDegToRad + 0.3 * along + 0.1 * up +
                        bulge * std::max(0.0, 1 - 40 * std::hypot(along - 0.5, up - 0.5));
    const double radius = 10 + 30 * along;
    return Point(5 + radius * std::cos(turn), radius * std::sin(turn), 20 * up);
  };
  for (int i = 0; i < parts; ++i) {
    for (int j = 0; j < parts; ++j) {
      triangles.AddTriangle(get(i, j), get(i + 1, j), get(i + 1, j + 1));
      triangles.AddTriangle(get(i, j), get(i + 1, j + 1), get(i, j + 1));
    }
  }
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(triangles);
  return {mesh};
}

TEST(krBladeShape, FindsTurnsBetweenAlikeBlades) {
  const krBladeShape blade(MakeSheet(20, 40), kSpace);
  for (const double angle : {-150., 20., 65., 250.}) {
    const krBladeShape other(MakeSheet(angle, 40), kSpace);
    const auto turn = blade.FindTurnOnto(other, 1e-6);
    ASSERT_TRUE(turn) << angle;
    // The point lies 10 beside the axis. For the sheet at 65 degrees it turns by 45, to about
    // (12.07, 7.07, 3).
    EXPECT_NEAR(Distance(Point(15, 0, 3).Transform(*turn),
                         Point(5 + 10 * std::cos((angle - 20) * mathdef::kDegToRad),
                               10 * std::sin((angle - 20) * mathdef::kDegToRad), 3)),
                0, 1e-6);
  }
  // Another blade, and one that has a dent of 0.05 mm somewhere.
  EXPECT_FALSE(blade.FindTurnOnto(krBladeShape(MakeSheet(65, 40, 0.002), kSpace), 0.001));
  // Asked from both sides, as the dent may be in either of the two shapes.
  EXPECT_FALSE(krBladeShape(MakeSheet(65, 40, 0.002), kSpace).FindTurnOnto(blade, 0.001));
}

// What stands beside one blade alone counts only where it is near.
TEST(krBladeShape, ComparesWhatStandsBesideBlades) {
  const krBladeShape blade(MakeSheet(0, 10), kSpace), other(MakeSheet(90, 10), kSpace);
  const auto turn = blade.FindTurnOnto(other, 1e-6);
  ASSERT_TRUE(turn);
  // Ten degrees from the first blade are some 1.7 mm at the inner end and 7 mm at the outer. So a
  // distance of 5 reaches this sheet, and a distance of 1 doesn't.
  meshtools::krMeshes beside = MakeSheet(10, 10);
  EXPECT_FALSE(krBladeShape(beside, kSpace).SurroundsAlike(blade, other, *turn, 5, 0.001));
  EXPECT_TRUE(krBladeShape(beside, kSpace).SurroundsAlike(blade, other, *turn, 1, 0.001));
  // Now the second blade, at 90 degrees, has the same neighbour ten degrees on.
  beside.push_back(MakeSheet(100, 10).front());
  EXPECT_TRUE(krBladeShape(beside, kSpace).SurroundsAlike(blade, other, *turn, 5, 0.001));
}

}  // namespace
