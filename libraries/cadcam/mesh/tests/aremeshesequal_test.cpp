/*
 * Checks that AreMeshesEqual pairs triangles by position within a tolerance, whatever their order
 * and first corner. Altered copies of a torus show what breaks equality: a larger shift, a
 * triangle without counterpart, a missing one and, if the last argument is true, a reversed one.
 */
#include "cadcam/mesh/aremeshesequal.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using namespace cadcam;
using Mesh = krTMesh<double>;

// The same triangles in another order, with corners turned and each corner moved by 0.001.
Mesh Shuffle(const Mesh& mesh) {
  // The fixed seed makes each run the same. Rotating the corners keeps the direction in which a
  // triangle runs, so the copy passes the strict comparison too.
  std::mt19937 random(7);
  auto points = mesh.GetPoints();
  auto triangles = mesh.GetTriangles();
  for (auto& p : points) p.x += 0.001;
  for (auto& triangle : triangles) {
    std::rotate(triangle.vertices, triangle.vertices + random() % 3, triangle.vertices + 3);
  }
  std::shuffle(triangles.begin(), triangles.end(), random);
  return Mesh(std::move(points), std::move(triangles), mesh.GetUnits());
}

TEST(AreMeshesEqual, FindsACounterpartForEachTriangle) {
  // The tori have 2 x 3 x 3 = 18 and 2 x 40 x 40 = 3200 triangles. The shift of 0.001 lies between
  // the tolerances 0.0009 and 0.0011.
  for (const uint32_t size : {3u, 40u}) {
    const Mesh mesh = test::MakeTorus(size, size), other = Shuffle(mesh);
    EXPECT_TRUE(AreMeshesEqual(mesh, mesh, 0));
    EXPECT_TRUE(AreMeshesEqual(mesh, other, 0.0011, true));
    EXPECT_FALSE(AreMeshesEqual(mesh, other, 0.0009));

    // One triangle stands there twice, another one is missing: only one side finds a counterpart for all.
    Mesh twice = other;
    twice.ChangeTriangles([](auto& triangles) { triangles[1] = triangles[0]; });
    EXPECT_FALSE(AreMeshesEqual(mesh, twice, 0.0011));
    EXPECT_FALSE(AreMeshesEqual(twice, mesh, 0.0011));

    Mesh turned = other;
    turned.ChangeTriangles(
        [](auto& triangles) { std::swap(triangles[2].vertices[0], triangles[2].vertices[1]); });
    EXPECT_TRUE(AreMeshesEqual(mesh, turned, 0.0011));
    EXPECT_FALSE(AreMeshesEqual(mesh, turned, 0.0011, true));

    turned.ChangeTriangles([](auto& triangles) { triangles.pop_back(); });
    EXPECT_FALSE(AreMeshesEqual(mesh, turned, 0.0011));
  }
  // Without any extent.
  const Mesh a({{1, 1, 1}}, std::vector<krTTriangle<double>>(200), measures::krUnitsFactory::Metric);
  // All 200 triangles lie on one point, so the size of the mesh gives the search no scale.
  const Mesh b({{1, 1, 1}}, a.GetTriangles(), measures::krUnitsFactory::Metric);
  EXPECT_TRUE(AreMeshesEqual(a, b, 1e-12));
}

}  // namespace
