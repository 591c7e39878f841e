/*
 * Checks that krMeshArray holds meshes independently of the caller's variable and of copies of the
 * array, and that a wrong index raises an exception. The second test covers that exception's
 * number, text and history.
 */
#include "cadcam/mesh/krmesharray.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"
#include "misc/krkrshapedepotexception.h"

namespace {

TEST(krMeshArray, KeepsCopiesThatNobodyChanges) {
  cadcam::krTMesh<double> mesh = cadcam::test::MakeTorus(4, 4);
  krMeshArray array;
  array.AddMesh(mesh);
  const krMeshArray copy = array;
  // Emptying the variable must not reach the mesh in the array, which keeps its 2 x 4 x 4 = 32
  // triangles.
  mesh = cadcam::krTMesh<double>(mesh.GetUnits());
  array.AddMesh(mesh);

  ASSERT_EQ(2u, array.Size());
  EXPECT_EQ(32u, array.GetMesh(0).GetTriangles().size());
  EXPECT_EQ(0u, array.GetMesh(1).GetTriangles().size());
  EXPECT_EQ(1u, copy.Size());
  EXPECT_EQ(1, copy.GetEnd() - copy.GetBegin());
  try {
    // With two meshes, 2 is the first index past the end.
    array.GetMesh(2);
    FAIL();
  } catch (const krKRShapeDepotException& failure) {
    EXPECT_EQ(2012u, failure.GetErrorCode());
    EXPECT_EQ(L"Index out of bounds", failure.GetMessage());
  }
}

TEST(krKRShapeDepotException, CodesWithoutTextKeepTheirNumber) {
  const krKRShapeDepotException inner(21002), outer(2099, &inner);
  EXPECT_EQ(2099u, outer.GetErrorCode());
  EXPECT_EQ(L"Unknown error.", outer.GetMessage());
  // The history begins with the inner exception, although neither number has a text.
  EXPECT_EQ(21002u, outer.GetHistory().front().first);
}

}  // namespace
