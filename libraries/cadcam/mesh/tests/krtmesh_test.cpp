/*
 * Pins down how krTMesh handles its point and triangle arrays, its bounding box and indices that
 * don't exist. Tests start from the constant kSmall, change a mesh made from it and compare the
 * result with kSmall again, so its values are the reference for much that follows. First come
 * copies that share storage, arrays that outside owners or threads also hold, and the moment when
 * sharing must end. The later tests cover the box, face normals, index errors, units and absent
 * arrays.
 */
#include "cadcam/mesh/krtmesh.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <thread>

#include "cadcam/geometry/kr3dobjectvisitor.h"
#include "cadcam/mesh/aremeshesequal.h"
#include "cadcam/mesh/krmeshutils.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/mesh/updatefacenormals.h"

namespace {

using cadcam::krTMesh;
using Mesh = krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTTriangle<double>;
using Box = cadcam::kr3dBoundingBox<double>;
using misc::MakeAutoPointer;
using Units = measures::krUnitsFactory::Units;

// One triangle, and a point that it doesn't use.
const Mesh kSmall({{0, 0, 0}, {1, 0, 0}, {0, 2, 0}, {5, 5, 5}}, {{0, 1, 2}}, Units::Metric);

// Runs every change once on the original and once on the copy, because either side may be the one
// that has to separate from the shared arrays.
TEST(krTMesh, CopiesShareTheirArraysUntilOneSideChanges) {
  const struct {
    const char* name;
    void (*change)(Mesh&);
  } changes[] = {
      {"SetPoint", [](Mesh& m) { m.SetPoint(0, {9, 9, 9}, true); }},
      {"GetPointsForChange", [](Mesh& m) { m.GetPointsForChange()[0].x = 9; }},
      {"GetPointsBegin", [](Mesh& m) { m.GetPointsBegin()->x = 9; }},
      {"GetTrianglesForChange", [](Mesh& m) { m.GetTrianglesForChange().clear(); }},
      {"Scale", [](Mesh& m) { m.Scale(Units::Metric, 2); }},
      {"Clear", [](Mesh& m) { m.Clear(); }},
  };
  for (const auto& [name, change] : changes) {
    SCOPED_TRACE(name);
    for (const bool changeCopy : {false, true}) {
      Mesh original = kSmall;
      Mesh copy = original;
      // Compares addresses, as equal contents alone would not show that the copy was made without
      // copying the points.
      EXPECT_EQ(&std::as_const(copy).GetPoints(), &std::as_const(original).GetPoints());
      // Asks for the box before the change, so that a box kept from this moment would fail the
      // last comparison of the loop. The maximum is (1, 2, 0) because no triangle uses the point
      // (5, 5, 5).
      EXPECT_EQ(copy.GetBoundingBox(), Box({0, 0, 0}, {1, 2, 0}));
      change(changeCopy ? copy : original);
      const Mesh& untouched = changeCopy ? original : copy;
      EXPECT_EQ(untouched.GetPoints(), kSmall.GetPoints());
      EXPECT_EQ(untouched.GetTriangles(), kSmall.GetTriangles());
      EXPECT_EQ((changeCopy ? copy : original).GetBoundingBox(),
                (changeCopy ? copy : original).ComputeBoundingBox());
    }
  }
}

// A caller that holds a reference from GetPointsForChange can write at any later time without the
// mesh noticing. Copying and assigning must therefore duplicate the points at once: the copy keeps
// 0 while the mesh gets 7, and the assigned mesh keeps 7 while the mesh goes on to 8.
TEST(krTMesh, CopiesAreRealOnceAReferenceIsOut) {
  Mesh mesh = kSmall;
  auto& points = mesh.GetPointsForChange();
  const Mesh copy = mesh;
  points[0].x = 7;
  EXPECT_EQ(mesh.GetPoints()[0].x, 7);
  EXPECT_EQ(copy.GetPoints()[0].x, 0);
  Mesh assigned(Units::Metric);
  assigned = mesh;
  points[0].x = 8;
  EXPECT_EQ(assigned.GetPoints()[0].x, 7);
}

TEST(krTMesh, OwnersThatShareArraysSeeEachOthersChanges) {
  // The test itself owns these arrays together with both meshes. A change through one owner must
  // reach the others, while a plain copy of a mesh has to stay independent of them.
  auto points = MakeAutoPointer<std::vector<Point>>(kSmall.GetPoints());
  auto triangles = MakeAutoPointer<std::vector<Triangle>>(kSmall.GetTriangles());
  Mesh first(points, triangles, Units::Metric), second(Units::Metric);
  second.SetData(points, triangles);
  const Mesh copy = first;
  first.SetPoint(1, {3, 0, 0}, false);
  EXPECT_EQ(second.GetPoints()[1].x, 3);
  EXPECT_EQ((*points)[1].x, 3);
  EXPECT_EQ(copy.GetPoints()[1].x, 1);

  // Assigning lets go of the shared arrays.
  first = kSmall;
  EXPECT_EQ(second.GetPoints()[1].x, 3);
  EXPECT_EQ(first.GetPoints()[1].x, 1);

  // The last owner of shared arrays copies for free again.
  points = nullptr;
  // The test's pointer is gone and the other mesh was reassigned, so this mesh alone still holds
  // the point array. A copy can share it again, and the next SetPoint separates the two.
  const Mesh free = second;
  EXPECT_EQ(&free.GetPoints(), &std::as_const(second).GetPoints());
  second.SetPoint(1, {4, 0, 0}, false);
  EXPECT_EQ(free.GetPoints()[1].x, 3);
}

TEST(krTMesh, OneMeshIsCopiedAndReadByManyThreads) {
  const Mesh mesh = cadcam::test::MakeTorus(200, 100);
  // Takes the expected box from ComputeBoundingBox, so that this test calls GetBoundingBox on the
  // shared mesh for the first time inside the threads, where several calls can meet.
  const Box expected = mesh.ComputeBoundingBox();
  std::vector<std::thread> threads;
  std::atomic<int> good = 0;
  for (int i = 0; i < 8; ++i) {
    // Captures i by value, since the loop goes on changing it while the threads run.
    threads.emplace_back([&, i] {
      Mesh copy = mesh;
      const bool sameBox = mesh.GetBoundingBox() == expected && copy.GetBoundingBox() == expected;
      // Gives each copy its own largest x, from 100 to 107. A write that reached another copy or
      // the source would show up in a box.
      copy.SetPoint(0, {100.0 + i, 0, 0}, false);
      good += sameBox && copy.GetBoundingBox().max.x == 100.0 + i;
    });
  }
  for (auto& thread : threads) thread.join();
  // Reading the counter is meaningful only after the joins, when each thread has added its result.
  EXPECT_EQ(good, 8);
  EXPECT_EQ(mesh.GetBoundingBox(), expected);
}

TEST(krTMesh, TheBoxFollowsTheTrianglesUnlessItIsSet) {
  EXPECT_EQ(kSmall.GetBoundingBox(), Box({0, 0, 0}, {1, 2, 0}));
  // A point without a triangle doesn't count, so the box equals a default one.
  EXPECT_EQ(Mesh({{1, 2, 3}}, {}, Units::Metric).GetBoundingBox(), Box());
  EXPECT_EQ(krTMesh<float>(Units::Metric).GetBoundingBox(), cadcam::kr3dBoundingBox<float>());

  Mesh mesh = kSmall;
  mesh.SetBoundingBox(Box({0, 0, 0}, {9, 9, 9}));
  EXPECT_EQ(mesh.GetBoundingBox().max.x, 9);
  // New arrays discard the box that was set by hand: its maximum x was 9, and the triangles give 1
  // again.
  mesh.SetData(MakeAutoPointer<std::vector<Point>>(kSmall.GetPoints()),
               MakeAutoPointer<std::vector<Triangle>>(kSmall.GetTriangles()));
  EXPECT_EQ(mesh.GetBoundingBox().max.x, 1);
}

TEST(krTMesh, SetPointUpdatesAllFaceNormalsAtThePoint) {
  // A fan of five triangles around point 0.
  std::vector<Point> points{{0, 0, 0}};
  std::vector<Triangle> triangles;
  // The rim points have the indices 1 to 5, and the modulo closes the fan: for i = 4 the triangle
  // is {0, 5, 1}.
  for (uint32_t i = 0; i < 5; ++i) {
    points.push_back({std::cos(1.2566 * i), std::sin(1.2566 * i), 0});
    triangles.push_back({0, i + 1, (i + 1) % 5 + 1});
  }
  Mesh mesh(points, triangles, Units::Metric);
  mesh.SetPoint(0, {0, 0, 1}, false);
  // With false as last argument the point moves but the normals keep their old value, here zero.
  EXPECT_EQ(mesh.GetTriangles()[0].normal, Point());
  mesh.SetPoint(0, {0, 0, 0}, true);
  // Normals are plain cross products and not scaled to length 1. Two unit vectors 1.2566 apart
  // give sin(1.2566), about 0.951. The last triangle spans a slightly different angle, hence the
  // tolerance.
  for (const auto& triangle : mesh.GetTriangles()) EXPECT_NEAR(triangle.normal.z, std::sin(1.2566), 1e-3);

  // Returns the text of the index error, or an empty string if the call raises nothing. Exceptions
  // of other types pass through and fail the test.
  const auto message = [&](auto call) {
    try {
      call();
    } catch (const misc::krIdxRangeException<size_t>& e) {
      return e.GetMessage();
    }
    return misc::krstring();
  };
  EXPECT_EQ(message([&] { mesh.SetPoint(6, {}, false); }),
            L"Index out of bounds. Max index accepted: 5, index given: 6.");
  EXPECT_EQ(message([&] { mesh.GetTrianglePoint(0, 3); }),
            L"Index out of bounds. Max index accepted: 2, index given: 3.");
  // Without triangles the largest index, zero minus one, wraps around to the largest unsigned
  // 64-bit number, and the message shows that number.
  EXPECT_EQ(message([&] { Mesh(Units::Metric).GetTrianglePoint(0, 0); }),
            L"Index out of bounds. Max index accepted: 18446744073709551615, index given: 0.");
}

TEST(krTMesh, TrianglesWithoutAPointRaise) {
  // The constructor accepts a vertex index that no point has. The error comes from the calls that
  // use the index.
  const Mesh damaged({{0, 0, 0}, {1, 0, 0}, {0, 2, 0}}, {{0, 1, 2}, {0, 1, 1'000'000'000}}, Units::Metric);
  Mesh target = kSmall, empty(Units::Metric), other = damaged;
  const struct {
    const char* name;
    std::function<void()> call;
  } cases[] = {
      {"corner", [&] { damaged.GetTrianglePoint(1, 2); }},
      {"box", [&] { damaged.GetBoundingBox(); }},
      {"normals", [&] { cadcam::UpdateFaceNormals(other); }},
      {"normals at a point", [&] { other.SetPoint(0, {}, true); }},
      {"append", [&] { target.Append(damaged); }},
      {"append to nothing", [&] { empty.Append(damaged); }},
      {"merge", [&] { target.Merge(damaged); }},
      {"merge all",
       [&] { cadcam::krMeshUtils::MergeMeshes(target, std::array{MakeAutoPointer<Mesh>(damaged)}); }},
      {"compare",
       [&] {
         cadcam::AreMeshesEqual(damaged, Mesh(damaged.GetPoints(), damaged.GetTriangles(), Units::Metric),
                                0.1, false);
       }},
  };
  for (const auto& [name, call] : cases) EXPECT_THROW(call(), misc::krIdxRangeException<size_t>) << name;
  // After the failed calls both targets must be as before, so Append and Merge may not leave part
  // of the damaged mesh behind.
  EXPECT_EQ(std::as_const(target).GetPoints(), kSmall.GetPoints());
  EXPECT_EQ(std::as_const(target).GetTriangles(), kSmall.GetTriangles());
  EXPECT_TRUE(std::as_const(empty).GetPoints().empty());
}

TEST(krTMesh, UnitsScaleThePointsOrKeepThem) {
  Mesh mesh = kSmall;
  mesh.ChangeUnits(measures::krUnitsFactory::Inch, true);
  // With true the numbers stay and only the unit changes. The next call converts from inches to
  // metric, so 1 and 2 become 25.4 and 50.8.
  EXPECT_EQ(mesh.GetPoints(), kSmall.GetPoints());
  mesh.ChangeUnits(Units::Metric);
  EXPECT_EQ(mesh.GetBoundingBox(), Box({0, 0, 0}, {25.4, 50.8, 0}));
}

TEST(krTMesh, MissingArraysAndAttributesRaise) {
  Mesh mesh(Units::Metric);
  // Null arrays are accepted here. Reading points or the box raises later, whereas asking for
  // additional data just answers false.
  mesh.SetData(nullptr, nullptr);
  EXPECT_THROW(std::as_const(mesh).GetPoints(), misc::krException);
  EXPECT_THROW(mesh.GetBoundingBox(), misc::krException);
  EXPECT_FALSE(mesh.HasTriangleAdditionalData());
  try {
    krTMesh<float>(Units::Metric).SetTriangleAdditionalData(0, 1);
    FAIL();
  } catch (const misc::krException& e) {
    // The text contains the full template name of the class, so renaming a type or spelling it
    // differently breaks this expectation.
    EXPECT_EQ(e.GetMessage(),
              L"cadcam::krContainerMesh<float,struct cadcam::krTPoint3d<float>,struct "
              L"cadcam::krTPoint3d<float> >::SetTriangleAdditionalData: Not implemented");
  }
}

}  // namespace
