/*
 * Tests the cleaning, checking and smoothing of open meshes on flat or tilted strips of squares.
 * The strips number their points in a fixed order, and the tests rely on it: they add spoilt
 * triangles, break single links or compare normals at known indices.
 */
#include "meshtools/cleanblademesh.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "meshtools/checkmesh.h"
#include "meshtools/orientmesh.h"
#include "misc/tests/getexception.h"

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;

// Squares of 1 in the plane, from x = first on, each of two triangles; tilted about the y axis.
void AddStrip(std::vector<Point>& points, std::vector<cadcam::krTTriangle<double>>& triangles, double first,
              int count, double tilt) {
  // Points come in pairs, y = 0 before y = 1, so square i starts at start + 2 * i and shares its
  // last pair with the next one. A strip of 4 has 10 points and 8 triangles, which face up when it
  // isn't tilted.
  const auto start = static_cast<uint32_t>(points.size());
  for (int i = 0; i <= count; ++i) {
    for (const double y : {0.0, 1.0}) points.push_back({first + i, y, tilt * i});
  }
  for (uint32_t i = 0; i < static_cast<uint32_t>(count); ++i) {
    const uint32_t a = start + 2 * i;
    triangles.push_back({a, a + 2, a + 3});
    triangles.push_back({a, a + 3, a + 1});
  }
}

TEST(CleanTriangles, TakesSpoiltTrianglesOffTheBorder) {
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  AddStrip(points, triangles, 0, 4, 0);
  // A long thin triangle on the lower border, a tiny one in a corner, and one without an area that hangs on.
  points.insert(points.end(), {{1.5, -0.001, 0}, {4.002, 0.001, 0}, {4, 2, 0}, {4, 3, 0}});
  triangles.push_back({2, 10, 4});
  triangles.push_back({8, 11, 9});
  triangles.push_back({9, 12, 13});
  const auto mesh = CreateOpenMesh({points, triangles, measures::krUnitsFactory::Metric}, false);
  CleanTriangles(*mesh, 0.01);
  CheckMesh(*mesh);
  // Just the 8 triangles of the strip are left. OpenMesh counts deleted faces until they are
  // collected, so they must be gone for good.
  EXPECT_EQ(mesh->n_faces(), 8u);
  for (const auto vertex : mesh->vertices()) EXPECT_NEAR(mesh->normal(vertex)[2], 1, 1e-6);
}

TEST(CheckMesh, FindsWrongLinks) {
  using Mesh = cadcam::krOpenMesh;
  using Halfedge = OpenMesh::HalfedgeHandle;
  const struct {
    std::function<void(Mesh&)> spoil;
    const wchar_t* mistake;
  } cases[] = {
      {[](Mesh&) {}, L"no exception"},
      {[](Mesh& mesh) { mesh.set_next_halfedge_handle(Halfedge(0), Halfedge(0)); },
       L"CheckMesh: face hasn't three edges"},
      {[](Mesh& mesh) { mesh.set_face_handle(Halfedge(0), OpenMesh::FaceHandle(1)); },
       L"CheckMesh: half-edge of a face doesn't refer back to face"},
      {[](Mesh& mesh) { mesh.status(OpenMesh::EdgeHandle(0)).set_deleted(true); },
       L"CheckMesh: non-deleted face has a deleted half-edge"},
      {[](Mesh& mesh) { mesh.set_prev_halfedge_handle(mesh.next_halfedge_handle(Halfedge(0)), Halfedge(2)); },
       L"CheckMesh: previous and next half-edge not consistent"},
      {[](Mesh& mesh) { mesh.status(OpenMesh::VertexHandle(0)).set_deleted(true); },
       L"CheckMesh: half-edge[0] has invalid from_vertex"},
  };
  // Each row spoils a new mesh, so no broken link reaches the next row. The first row leaves its
  // mesh intact and shows that CheckMesh accepts the strip.
  for (const auto& row : cases) {
    std::vector<Point> points;
    std::vector<cadcam::krTTriangle<double>> triangles;
    AddStrip(points, triangles, 0, 3, 0);
    const auto mesh = CreateOpenMesh({points, triangles, measures::krUnitsFactory::Metric}, false);
    row.spoil(*mesh);
    EXPECT_EQ(misc::GetException([&] { CheckMesh(*mesh); }).GetMessage(), row.mistake);
  }
}

TEST(FixBoundaryNormals, BringsBothSidesOfASeamTogether) {
  // The second strip begins where the first one ends, with points of its own, and rises; the third is steep.
  for (const double tilt : {0.3, 2.0}) {
    std::vector<Point> points;
    std::vector<cadcam::krTTriangle<double>> triangles;
    AddStrip(points, triangles, 0, 2, 0);
    AddStrip(points, triangles, 2.0001, 2, tilt);
    const auto mesh = CreateOpenMesh({points, triangles, measures::krUnitsFactory::Metric}, false);
    FixBoundaryNormals(*mesh, 0.01);
    // The first strip has the points 0 to 5, so 4 and 6 face each other at y = 0, only 0.0001
    // apart.
    const auto left = mesh->normal(OpenMesh::VertexHandle(4)),
               right = mesh->normal(OpenMesh::VertexHandle(6));
    // One line for both cases: normals meet at a slope of 0.3, about 17 degrees, and stay apart at
    // 2, about 63 degrees.
    EXPECT_EQ((left - right).norm() < 1e-3, tilt < 1);
    // Point 0 is far from the seam and must keep its normal.
    EXPECT_NEAR(mesh->normal(OpenMesh::VertexHandle(0))[2], 1, 1e-6);
  }
}

}  // namespace
}  // namespace meshtools
