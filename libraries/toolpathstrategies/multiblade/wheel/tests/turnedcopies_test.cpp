/*
 * Checks that blades which are turned copies of each other about the wheel's axis are recognised,
 * and that splitting the wheel with this knowledge gives the same patches as splitting each mesh
 * by itself. SplitMeshesIntoPatches supplies the expected result for both tests. The first makes
 * the copies inexact by rounding and spoils one of them, the second changes which points the
 * triangles use.
 */
#include "toolpathstrategies/multiblade/wheel/turnedcopies.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using namespace RotConfSpace;
using test::Wheel;
using Mesh = cadcam::krTMesh<double>;

// Fillets and flanks of a wheel that stands aside, rounded as in an STL file. One flank has a dent.
TEST(TurnedCopies, AreFoundAndSplitAsAnyMesh) {
  const Wheel wheel{.bladeCount = 4, .fillet = 2};
  const Wheel::Point origin(20, -10, 5);
  // Fillets get even indices and flanks odd ones, so 5 is the flank of blade 2.
  constexpr size_t kDented = 5;
  meshtools::krMeshes meshes;
  for (int blade = 0; blade < wheel.bladeCount; ++blade) {
    for (const auto part : {Wheel::Part::Fillet, Wheel::Part::Flank}) {
      const auto made = wheel.MakeBlade(blade, part);
      Mesh::Points points = made->GetPoints();
      // The shift comes before the rounding, so each blade is rounded differently and the copies
      // match only nearly.
      for (auto& point : points) point = Wheel::Point(cadcam::krTPoint3d<float>(point + origin));
      if (meshes.size() == kDented) points[points.size() / 2].x += 0.001;
      meshes.push_back(
          misc::MakeAutoPointer<Mesh>(points, made->GetTriangles(), made->GetUnits(), made->GetPrecision()));
    }
  }
  const cadcam::krTCylCoordSpace<double> space(origin, {0, 0, 1});
  const auto copies = FindTurnedCopies(meshes, space);
  for (size_t i = 0; i < meshes.size(); ++i) {
    // Fillets lead back to mesh 0 and flanks to mesh 1, while the dented flank is its own
    // original. That leaves the three meshes expected below.
    ASSERT_EQ(copies[i].original, i == kDented ? i : i % 2);
    if (copies[i].original == i) continue;
    Wheel::Point point = meshes[i]->GetTrianglePoint(1000, 1);
    // The same triangle and corner must meet after the turn. The tolerance leaves room for the
    // rounding but is a tenth of the dent.
    EXPECT_LT(Distance(point.Transform(copies[i].toOriginal), meshes[i % 2]->GetTrianglePoint(1000, 1)),
              1e-4);
  }
  EXPECT_EQ(LeaveOutTurnedCopies(meshes, space).size(), 3);

  const auto patches = SplitWheelIntoPatches(meshes, space),
             expected = meshtools::SplitMeshesIntoPatches(meshes);
  ASSERT_EQ(patches.size(), expected.size());
  for (size_t i = 0; i < patches.size(); ++i) {
    // Compared exactly, though the copies are inexact: a patch needs the points of its own mesh,
    // as turned ones of the original would differ by the rounding.
    EXPECT_TRUE(patches[i].mesh->GetPoints() == expected[i].mesh->GetPoints()) << i;
    EXPECT_TRUE(patches[i].mesh->GetTriangles() == expected[i].mesh->GetTriangles()) << i;
    EXPECT_TRUE(patches[i].borders == expected[i].borders) << i;
  }
}

// Welding has left a point that no triangle uses, a hair beside a corner.
TEST(TurnedCopies, KeepTheirShapeBesideUnusedPoints) {
  const Wheel wheel{.bladeCount = 2};
  meshtools::krMeshes meshes;
  for (const auto& blade : wheel.MakeBlades()) {
    Mesh::Points points = blade->GetPoints();
    Mesh::Triangles triangles = blade->GetTriangles();
    const uint32_t left = triangles[1000].vertices[0];
    points.push_back(points[left] * (1 + 1e-13));
    // Every triangle at this corner moves over to the new point, so the old one stays in the list
    // without a user.
    for (auto& triangle : triangles)
      std::ranges::replace(triangle.vertices, left, static_cast<uint32_t>(points.size() - 1));
    meshes.push_back(
        misc::MakeAutoPointer<Mesh>(points, triangles, blade->GetUnits(), blade->GetPrecision()));
  }
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  ASSERT_EQ(LeaveOutTurnedCopies(meshes, space).size(), 1);
  const auto patches = SplitWheelIntoPatches(meshes, space),
             expected = meshtools::SplitMeshesIntoPatches(meshes);
  ASSERT_EQ(patches.size(), expected.size());
  const auto &points = std::as_const(*patches.back().mesh).GetPoints(),
             &expectedPoints = std::as_const(*expected.back().mesh).GetPoints();
  ASSERT_EQ(points.size(), expectedPoints.size());
  // Unlike in the test above, the points need only agree within a tolerance.
  for (size_t i = 0; i < points.size(); ++i) ASSERT_LT(Distance(points[i], expectedPoints[i]), 1e-9) << i;
}

}  // namespace
