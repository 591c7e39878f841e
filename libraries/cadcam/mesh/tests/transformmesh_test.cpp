/*
 * Moves torus meshes and compares them with results known in advance: stored face normals must
 * match normals computed anew from the moved corners, and the volume must grow by the determinant.
 * Where before and after are compared, a copy is moved. Further tests cover corner normals and a
 * matrix without an inverse.
 */
#include "cadcam/mesh/transformmesh.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using namespace cadcam;

template <class T>
void ExpectNormalsOfFaces(const krTMesh<T>& mesh, double tolerance) {
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    const auto expected =
        GetFaceNormal(mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2))
            .Normalized();
    ASSERT_LE(Distance(mesh.GetTriangles()[i].normal.Normalized(), expected), tolerance) << i;
  }
}

template <class T>
krMatrix<T, 4, 4> MakeMatrix() {
  krMatrix<T, 4, 4> turn, stretch;
  turn.SetRotationAroundAxis(krTPoint3d<T>(1, 2, 3).Normalized(), 40);
  turn.SetColumn(3, {10, -20, 30});
  // The product stretches first, then turns and shifts. The uneven stretch matters: under a
  // rotation alone, normals multiplied by the plain matrix would pass as well.
  stretch(0, 0) = 2;
  return turn * stretch;
}

TEST(TransformMesh, KeepsNormalsOnTheirFaces) {
  const auto torus = test::MakeTorus(30, 20);
  auto moved = torus;
  TransformMesh(moved, MakeMatrix<double>());
  ExpectNormalsOfFaces(moved, 1e-12);
  // The turn and the shift keep the volume, and the stretch has determinant 2.
  EXPECT_NEAR(test::Measure(moved).volume, 2 * test::Measure(torus).volume, 1e-9);

  auto floatTorus = test::MakeTorus<float>(30, 20);
  TransformMesh(floatTorus, MakeMatrix<float>());
  ExpectNormalsOfFaces(floatTorus, 1e-3);

  auto again = torus;
  krMatrix<double, 3, 3> linear;
  for (int i = 0; i < 3; ++i) linear.SetColumn(i, MakeMatrix<double>().GetColumn(i));
  TransformMesh(again, linear, MakeMatrix<double>().GetColumn(3));
  EXPECT_EQ(again.GetPoints(), moved.GetPoints());
  EXPECT_EQ(again.GetTriangles(), moved.GetTriangles());
}

TEST(TransformMesh, ScalesCornerNormalsTheOtherWay) {
  auto mesh = test::MakeTorus(5, 5);
  mesh.ChangeNormals([](auto& normals) { normals = {{1, 0, 0}, {0, 1, 0}}; });
  krMatrix<double, 4, 4> stretch;
  stretch(0, 0) = 2;
  TransformMesh(mesh, stretch);
  // The inverse transpose of diag(2, 1, 1) is diag(0.5, 1, 1), so the x normal is halved and keeps
  // that length.
  EXPECT_EQ(mesh.GetNormals(), (std::vector<krTPoint3d<double>>{{0.5, 0, 0}, {0, 1, 0}}));
}

TEST(TransformMesh, RefusesASingularMatrixBeforeAnyChange) {
  const auto torus = test::MakeTorus(5, 5);
  auto mesh = torus;
  krMatrix<double, 4, 4> flat;
  flat(2, 2) = 0;
  EXPECT_THROW(TransformMesh(mesh, flat), misc::krMathException);
  EXPECT_EQ(mesh.GetPoints(), torus.GetPoints());
}

}  // namespace
