/*
 * Checks that OrientMesh makes neighbouring triangles agree and closed parts look outwards, that
 * IsOriented recognises meshes which need no such work, and that MendMesh brings repeated or stray
 * points back to those of a single mesh. Spoil damages a torus in a repeatable way, so that volume
 * and isChanged can be compared with what the sound torus gives. Small meshes made by hand cover
 * edges with more than two triangles, folds and triangles without area.
 */
#include "meshtools/orientmesh.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "misc/krexception.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Triangles = std::vector<cadcam::krTTriangle<double>>;

// Turns each triangle with this probability, after repeating some of them.
Mesh Spoil(const Mesh& mesh, double probability, int repeated = 0) {
  std::mt19937 random(5);
  Triangles triangles = mesh.GetTriangles();
  for (int i = 0; i < repeated; ++i) triangles.push_back(triangles[random() % triangles.size()]);
  // The copies lie behind the original triangles and were made before this loop, so they keep
  // their direction even when their original is turned.
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    if (std::uniform_real_distribution<double>(0, 1)(random) < probability)
      std::swap(triangles[i].vertices[0], triangles[i].vertices[1]);
  }
  return Mesh(std::vector(mesh.GetPoints()), std::move(triangles), mesh.GetUnits());
}

TEST(OrientMesh, ClosedPartsLookOutwards) {
  const Mesh torus = cadcam::test::MakeTorus(40, 30);
  const double volume = cadcam::test::Measure(torus).volume;
  // The volume is signed, so a negative value means that the mesh looks inwards. With byArea the
  // direction with the larger area wins, which is inwards once about 80 % of the triangles are
  // turned.
  const struct {
    const char* name;
    Mesh mesh;
    krOrientOptions options;
    double volume;
    bool isChanged;
  } cases[] = {
      {"as it was", torus, {}, volume, false},
      {"mixed", Spoil(torus, 0.5), {}, volume, true},
      {"inverted", Spoil(torus, 0.5), {.invert = true}, -volume, true},
      {"single triangles", cadcam::test::MakeSoup(Spoil(torus, 0.5)), {}, volume, true},
      {"mostly inwards, by area", Spoil(torus, 0.8), {.byArea = true}, -volume, true},
      {"repeated", Spoil(torus, 0, 20), {}, volume, false},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    const krOrientedMesh result = OrientMesh(row.mesh, row.options);
    const auto measures = cadcam::test::Measure(result.mesh);
    EXPECT_TRUE(measures.closed);
    EXPECT_NEAR(measures.volume, row.volume, 1e-9);
    EXPECT_EQ(result.isChanged, row.isChanged);
    const auto& triangle = result.mesh.GetTriangles()[7];
    // The torus has 40 * 30 * 2 = 2400 triangles, so this is twice the area of an average one, the
    // length of the cross product of two of its sides.
    EXPECT_NEAR(triangle.normal.Length(), 2 * measures.area / 2400, 1);
  }
}

TEST(OrientMesh, PartsSeparateWhereThreeTrianglesMeet) {
  // Three leaves of a book along the z axis; the second leaf exists twice, back to back, in the second case.
  const std::vector<cadcam::krTPoint3d<double>> points = {
      {0, 0, 0}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}};
  const Triangles leaves = {{0, 1, 2}, {0, 1, 3}, {0, 1, 4}};
  const auto orient = [&](const Triangles& triangles, const krOrientOptions& options) {
    return OrientMesh(Mesh(std::vector(points), Triangles(triangles), measures::krUnitsFactory::Metric),
                      options);
  };
  EXPECT_EQ(orient(leaves, {.byArea = true}).mesh.GetNumberOfTriangles(), 3u);
  EXPECT_FALSE(orient(leaves, {.byArea = true}).isChanged);
  // Of four triangles around the axis two have to go: {0, 1, 3} and {1, 0, 3} have the same
  // corners but run opposite ways.
  EXPECT_EQ(orient({leaves[0], leaves[1], {1, 0, 3}, leaves[2]}, {}).mesh.GetNumberOfTriangles(), 2u);
  // Two alone are a flat body, unless folds are looked for.
  EXPECT_EQ(orient({leaves[1], {1, 0, 3}}, {}).mesh.GetNumberOfTriangles(), 2u);
  EXPECT_EQ(orient({leaves[1], {1, 0, 3}}, {.foldAngle = 0.1}).mesh.GetNumberOfTriangles(), 0u);
  EXPECT_EQ(orient({leaves[1], {1, 0, 3}}, {.uniqueTriangles = true}).mesh.GetNumberOfTriangles(), 1u);
  EXPECT_EQ(orient({}, {}).mesh.GetNumberOfTriangles(), 0u);
  EXPECT_THROW(orient({{0, 1, 5}}, {}), misc::krIdxRangeException<size_t>);
}

// CAD systems close the seam between a long edge and two short ones by a triangle without area. Some have it
// where nothing was open.
TEST(OrientMesh, DropsOnlySliversThatPartOthers) {
  const std::vector<cadcam::krTPoint3d<double>> points = {
      {0, 0, 0}, {2, 0, 0}, {1, 1, 0}, {1, -1, 0}, {1, 0, 0}};
  // Point 4 halves the edge from 0 to 1, so {0, 4, 1} has no area. In whole the two large
  // triangles share that edge already and the sliver is one too many. In seam it alone links the
  // long edge to the halves 0-4 and 4-1, so all four triangles stay.
  const Triangles whole = {{0, 1, 2}, {1, 0, 3}, {0, 4, 1}},
                  seam = {{0, 1, 2}, {0, 4, 1}, {0, 3, 4}, {4, 3, 1}};
  for (const auto& [triangles, left] : {std::pair(whole, 2u), std::pair(seam, 4u)}) {
    const krOrientedMesh result =
        OrientMesh(Mesh(std::vector(points), Triangles(triangles), measures::krUnitsFactory::Metric),
                   {.byArea = true, .dropSlivers = true});
    EXPECT_EQ(result.mesh.GetNumberOfTriangles(), left);
    EXPECT_EQ(result.parts.size(), 1u);
  }
}

TEST(IsOriented, PromisesThatNothingIsLeftToDo) {
  EXPECT_TRUE(IsOriented(cadcam::test::MakeTorus(40, 30)));
  EXPECT_TRUE(IsOriented(cadcam::test::MakeSoup(cadcam::test::MakeTorus(40, 30))));
  std::mt19937 random(3);
  const std::vector<cadcam::krTPoint3d<double>> points = {{0, 0, 0}, {3, 0, 1}, {1, 2, 0},
                                                          {0, 1, 5}, {4, 4, 0}, {1, 0, 3}};
  int count = 0;
  for (int i = 0; i < 20'000; ++i) {
    Triangles triangles;
    // The limit is drawn anew in each round, which gives between 2 and 5 triangles. Corners are
    // drawn one by one, so a triangle may use a point twice.
    for (size_t k = 0; k < 2 + random() % 4; ++k) {
      triangles.emplace_back(random() % 6, random() % 6, random() % 6);
    }
    const auto mesh = Mesh(std::vector(points), std::move(triangles), measures::krUnitsFactory::Metric);
    if (!IsOriented(mesh)) continue;
    ++count;
    const krOrientedMesh oriented = OrientMesh(mesh, {.byArea = true, .uniqueTriangles = true});
    EXPECT_FALSE(oriented.isChanged);
    EXPECT_EQ(oriented.mesh.GetNumberOfTriangles(), mesh.GetNumberOfTriangles());
  }
  // Makes sure that the checks above ran often enough to mean something.
  EXPECT_GT(count, 1000);
}

// What is wrong with a closed mesh need not show in its edges.
TEST(MendMesh, LeavesNothingOverInMeshesThatLookSound) {
  const Mesh torus = cadcam::test::MakeTorus(40, 30);
  EXPECT_EQ(MendMesh(torus).GetTriangles(), torus.GetTriangles());
  // In twice each triangle lies on its copy, and in withPoint the far point belongs to no
  // triangle; both have to shrink back to the points of one torus. In withBadPoint the far point
  // is a corner in use, and the call throws.
  Mesh twice = torus, withPoint = torus, withBadPoint = torus;
  twice.Append(torus);
  withPoint.ChangePoints([](auto& points) { points.push_back({1e200, 0, 0}); });
  withBadPoint.ChangePoints([](auto& points) { points[7].y = 1e200; });
  for (const Mesh& mesh : {twice, withPoint})
    EXPECT_EQ(MendMesh(mesh).GetPoints().size(), torus.GetPoints().size());
  EXPECT_THROW(MendMesh(withBadPoint), misc::krException);
}

TEST(OrientMesh, HalfEdgeMeshesGetNormals) {
  const Mesh torus = Spoil(cadcam::test::MakeTorus(40, 30), 0.2);
  const auto mesh = CreateOpenMesh(torus, true);
  EXPECT_EQ(mesh->n_vertices(), 1200u);
  EXPECT_EQ(mesh->n_faces(), 2400u);
  for (const auto vertex : mesh->vertices()) {
    const auto point = mesh->point(vertex), normal = mesh->normal(vertex);
    const auto ring = OpenMesh::Vec3f(point[0], point[1], 0).normalize() * 10;
    // The vector from the circle of radius 10 inside the tube to the vertex points straight out of
    // the tube. Its dot product with the normal gets this large only if the normal points much the
    // same way.
    EXPECT_GT(dot(normal, point - ring), 2.9);
  }
}

}  // namespace
}  // namespace meshtools
