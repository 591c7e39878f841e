/*
 * Checks meshes made by turning a profile about an axis, in one call of CreateRevolvedMesh or in
 * two steps, with krRevolveProfileSrv making the rings and CreateFromSilhouettes joining them. The
 * measured volume and area are compared with the formulas of the smooth solid, and the sign of the
 * volume tells to which side the faces look.
 */
#include "cadcam/shapes/krmeshfactory.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "mathdef/krangles.h"

namespace {

using namespace cadcam;
using namespace cadcam::krMeshFactory;
using Profile = kr3dPolyLine<double>;
constexpr Units kMetric = measures::krUnitsFactory::Metric;
using mathdef::kPi;

TEST(krMeshFactory, MakesClosedSolidsOfRevolution) {
  // The full cylinder and its bare side must give the same closed solid of radius 5 and height 10,
  // so the open ends get caps. The side runs downwards to show that the direction of the profile
  // does not turn the mesh inside out.
  const kr2dPolyLine<double> cylinder = {{0, 0}, {5, 0}, {5, 10}, {0, 10}}, side = {{5, 10}, {5, 0}},
                             tube = {{4, 0}, {5, 0}, {5, 10}, {4, 10}, {4, 0}};
  const kr2dArc<double> sphere({0, 0}, 5, 270, 180);
  const struct {
    const char* name;
    // Refers to the profiles above, which have to outlive the table.
    const kr2dGeometry<double>& profile;
    double volume, area;
  } cases[] = {
      {"cylinder", cylinder, 250 * kPi, 150 * kPi},
      {"side only, from the top", side, 250 * kPi, 150 * kPi},
      {"tube", tube, 90 * kPi, 198 * kPi},
      {"sphere", sphere, 500 * kPi / 3, 100 * kPi},
  };
  for (const auto& c : cases) {
    for (const auto axis : {krRevolutionAxis::Y, krRevolutionAxis::Z}) {
      const auto mesh = CreateRevolvedMesh(kMetric, c.profile, 0.001, axis);
      const auto measures = test::Measure(mesh);
      // Chords lie inside the circle, so the results are compared by ratio and with some room.
      EXPECT_NEAR(measures.volume / c.volume, 1, 1e-3) << c.name;
      EXPECT_NEAR(measures.area / c.area, 1, 1e-3) << c.name;
      EXPECT_TRUE(measures.closed) << c.name;
    }
  }
  // About x the height is x and the radius y.
  const auto along = CreateRevolvedMesh(kMetric, Profile{{0, 5, 0}, {10, 5, 0}}, 0.001, krRevolutionAxis::X);
  EXPECT_NEAR(test::Measure(along).volume, 250 * kPi, 1);
  // A single point spans no surface and gives an empty mesh without raising.
  EXPECT_EQ(CreateRevolvedMesh(kMetric, Profile{{5, 0, 0}}, 0.1, krRevolutionAxis::Z).GetNumberOfTriangles(),
            0);
}

TEST(krMeshFactory, TurnsNormalsAndMovesTheAxis) {
  std::vector<kr3dPolyLine<float>> rings;
  krRevolveProfileSrv(0.1f).RevolveProfile({{5, 0, 0}, {5, 0, 10}}, rings, true, krRevolutionAxis::Z, true);
  const double outside = test::Measure(CreateFromSilhouettes(kMetric, rings, false, kCapAtStart | kCapAtEnd,
                                                             krRevolutionAxis::Z))
                             .volume;
  const double inside =
      test::Measure(CreateFromSilhouettes(kMetric, rings, true, kCapAtStart | kCapAtEnd, krRevolutionAxis::Z))
          .volume;
  // The smooth cylinder holds 250 * pi = 785, and the mesh with flat sides somewhat less.
  EXPECT_GT(outside, 700);
  EXPECT_NEAR(inside, -outside, 1e-3);
  // Each ring has two points and so shares one quad, or two triangles, with the next. The last
  // ring joins the first again, hence two triangles per ring.
  EXPECT_EQ(CreateFromSilhouettes(kMetric, rings, false, kNoCaps, krRevolutionAxis::Z).GetNumberOfTriangles(),
            2 * rings.size());
  const auto fan = CreateFromSilhouettes(kMetric, rings, false, kCapAtStart, krRevolutionAxis::Z, {1, 2});
  const auto& points = fan.GetPoints();
  // The centre of the cap moves to the given axis and is stored once, shared by the triangles of
  // the fan.
  EXPECT_EQ(std::count(points.begin(), points.end(), krTPoint3d<float>(1, 2, 0)), 1);
}

TEST(krMeshFactory, RefusesProfilesThatDontFit) {
  const Profile two = {{1, 0, 0}, {1, 0, 1}}, three = {{1, 0, 0}, {1, 0, 1}, {1, 0, 2}};
  // The cases break one rule each. In the last one the odd profile stands at the end, so comparing
  // the first two would not find it.
  const std::pair<std::vector<Profile>, const wchar_t*> cases[] = {
      {{two}, L"krMeshFactory::ValidateSilhouttes -> Profile list must contain at least two profiles!"},
      {{Profile(), two}, L"krMeshFactory::ValidateSilhouttes -> Profiles must not be empty!"},
      {{two, two, three},
       L"krMeshFactory::ValidateSilhouttes -> All profiles must contain the same number of points!"},
  };
  for (const auto& [profiles, message] : cases) {
    try {
      CreateFromSilhouettes(kMetric, profiles, false, kNoCaps, krRevolutionAxis::Z);
      ADD_FAILURE();
    } catch (const misc::krException& e) {
      EXPECT_EQ(e.GetMessage(), message);
    }
  }
}

}  // namespace
