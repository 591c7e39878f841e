/*
 * Checks how krRevolveProfileSrv chooses the number of copies and where it puts them, for the
 * three axes and for profiles that lose points on the way. A last test covers reading vertices
 * from an OpenMesh mesh.
 */
#include "cadcam/shapes/krrevolveprofilesrv.h"

#include <gtest/gtest.h>

#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>

#include "cadcam/mesh/kropenmeshutilities.h"
#include "mathdef/krangles.h"

namespace {

using namespace cadcam;
using Point = krTPoint3d<double>;
using Profile = kr3dPolyLine<double>;

// Returns the message of the exception, or an empty string if the profile could be revolved.
template <class T>
misc::krstring GetMessage(const kr3dPolyLine<T>& profile, T tolerance) {
  std::vector<kr3dPolyLine<T>> rings;
  try {
    krRevolveProfileSrv<T>(tolerance).RevolveProfile(profile, rings, true, krRevolutionAxis::Z, true);
  } catch (const misc::krException& e) {
    return e.GetMessage();
  }
  return {};
}

TEST(krRevolveProfileSrv, ChoosesItsStepsByTheTolerance) {
  const Profile profile = {{0, 0, 0}, {10, 0, 0}, {10, 0, 5}};
  // The largest radius is 10. A tolerance of 0.1 gives a step of 0.283, of which 22 fit a turn,
  // and 5 * 22 = 110. The value 1e-9 runs into the upper limit of 360, and 10 and 9 into the lower
  // one of 10.
  const std::pair<double, int> cases[] = {{0.01, 350}, {0.1, 110}, {1e-9, 360}, {10, 10}, {9, 10}};
  for (const auto& [tolerance, steps] : cases) {
    EXPECT_EQ(krRevolveProfileSrv(tolerance).GetNumberOfSteps(profile, krRevolutionAxis::Z), steps);
  }
  // About x the radius is y.
  const Profile slender = {{0, 1, 0}, {1000, 1, 0}};
  // Taking x for the radius would give 1000 and reach the limit of 360, while the true radius of 1
  // needs 110 steps.
  EXPECT_LT(krRevolveProfileSrv(0.01).GetNumberOfSteps(slender, krRevolutionAxis::X), 360);

  EXPECT_EQ(GetMessage<double>({{0, 0, 0}, {0, 0, 5}}, 0.1),
            L"Profile could not be revolved. ( maxRadius = 0)");
  EXPECT_EQ(GetMessage<double>(profile, 0), L"Profile could not be revolved.(tolerance = 0)");
  // In float, radii up to 1e-6 count as lying on the axis.
  EXPECT_EQ(GetMessage<float>({{1e-7f, 0, 0}}, 0.1f), L"Profile could not be revolved. ( maxRadius = 0)");
}

TEST(krRevolveProfileSrv, KeepsRadiusAndHeight) {
  // The x and y values change roles with the axis: about x the radii are 1, 2 and 3, about y and z
  // they are 0, 5 and 5.
  const Profile flat = {{0, 1, 0}, {5, 2, 0}, {5, 3, 0}};
  const struct {
    krRevolutionAxis axis;
    Point direction;
    double radii[3], heights[3];
  } cases[] = {
      {krRevolutionAxis::X, {1, 0, 0}, {1, 2, 3}, {0, 5, 5}},
      {krRevolutionAxis::Y, {0, 1, 0}, {0, 5, 5}, {1, 2, 3}},
      {krRevolutionAxis::Z, {0, 0, 1}, {0, 5, 5}, {1, 2, 3}},
  };
  for (const auto& c : cases) {
    // One empty polyline is there beforehand, to show that the rings are added behind it.
    std::vector<Profile> rings(1);
    krRevolveProfileSrv(4.0).RevolveProfile(flat, rings, true, c.axis, false);
    // A tolerance of 4 leads to the least number of steps, 10, for the radius 3 about x as well as
    // for 5 about the others.
    ASSERT_EQ(rings.size(), 11);  // appended
    for (size_t ring = 1; ring < rings.size(); ++ring) {
      for (int i = 0; i < 3; ++i) {
        const Point& p = rings[ring].GetPoints()[i];
        EXPECT_NEAR(p.Dot(c.direction), c.heights[i], 1e-14);
        EXPECT_NEAR(p.Cross(c.direction).Length(), c.radii[i], 1e-14);
      }
      // The third point is off the axis in all three cases, so its direction is defined. Taking
      // away its height leaves the radius alone.
      const double turn = mathdef::GetAngle3d(rings[1].GetPoints()[2] - c.heights[2] * c.direction,
                                              rings[ring].GetPoints()[2] - c.heights[2] * c.direction);
      // The angle between two vectors is at most half a turn, so the expected multiple of 36
      // degrees is folded the same way.
      EXPECT_NEAR(turn, mathdef::AngleDistance(0, (ring - 1) * mathdef::kPi / 5), 1e-7);
    }
  }
}

TEST(krRevolveProfileSrv, LeavesOutCopiesThatLostPoints) {
  Profile profile;
  // Written straight into the list, because AddPoint would drop the repeated point. The profile
  // then has 3 points and its copies 2.
  profile.GetPoints() = {{1, 0, 0}, {2, 0, 0}, {2, 0, 0}};
  std::vector<Profile> rings;
  krRevolveProfileSrv(1.0).RevolveProfile(profile, rings, true, krRevolutionAxis::Z, true);
  EXPECT_TRUE(rings.empty());
  krRevolveProfileSrv(1.0).RevolveProfile(profile, rings, false, krRevolutionAxis::Z, true);
  ASSERT_FALSE(rings.empty());
  // The copy at angle 0 about z is the profile itself, less the repeated point.
  EXPECT_EQ(rings[0].GetPoints(), (std::vector<Point>{{1, 0, 0}, {2, 0, 0}}));
}

TEST(krOpenMeshUtilities, ReadsVerticesThatExist) {
  OpenMesh::TriMesh_ArrayKernelT<> mesh;
  const auto vertex = mesh.add_vertex({0.1f, 2, 3});
  using OpenMeshUtils::krOpenMeshUtilities;
  EXPECT_EQ(krOpenMeshUtilities::ToCadcamPoint(mesh, vertex), Point(0.1f, 2, 3));
  // With one vertex in the mesh, -1 is the invalid handle and 1 the first index past the end.
  for (const int index : {-1, 1}) {
    EXPECT_THROW(krOpenMeshUtilities::ToCadcamPoint(mesh, OpenMesh::VertexHandle(index)), misc::krException);
  }
}

}  // namespace
