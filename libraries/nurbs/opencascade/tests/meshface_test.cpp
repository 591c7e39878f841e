/*
 * Meshes a saddle-shaped patch whole, trimmed and with bad input, and judges the result by the
 * area that its triangles cover in the parameter plane.
 */
#include "nurbs/opencascade/meshface.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace kit;

// Signed, so triangles that turn the other way would lower the sum.
double GetArea(const exchange::FaceMesh& mesh) {
  double area = 0;
  for (const auto& t : mesh.triangles) {
    const ParameterPoint& a = mesh.parameters[t[0]];
    area += 0.5 * (mesh.parameters[t[1]] - a).Cross(mesh.parameters[t[2]] - a);
  }
  return area;
}

TEST(MeshFace, FillsTheLoops) {
  const Surface surface{
      1, 1, 2, 2, {{0, 0, 0, 1}, {0, 10, 5, 1}, {10, 0, 5, 1}, {10, 10, 0, 1}}, {0, 0, 1, 1}, {0, 0, 1, 1}};
  const std::vector<std::vector<ParameterPoint>> loops = {
      {{0.1, 0.1}, {0.1, 0.9}, {0.9, 0.9}, {0.9, 0.1}, {0.1, 0.1}},
      {{0.4, 0.4}, {0.6, 0.4}, {0.6, 0.6}, {0.4, 0.6}}};
  const Result<exchange::FaceMesh> whole = exchange::MeshFace(surface, {}, 0.01);
  ASSERT_EQ(whole.status, Status::Success);
  EXPECT_NEAR(GetArea(whole.value), 1, 1e-9);
  // Two flat triangles would miss the saddle's middle by 2.5, far more than the tolerance of 0.01.
  EXPECT_GT(whole.value.triangles.size(), 20);
  const Result<exchange::FaceMesh> trimmed = exchange::MeshFace(surface, loops, 0.01);
  ASSERT_EQ(trimmed.status, Status::Success);
  // 0.8 * 0.8 less the hole's 0.2 * 0.2. The outer loop is clockwise and repeats its start; the
  // hole does neither.
  EXPECT_NEAR(GetArea(trimmed.value), 0.6, 1e-6);
  EXPECT_EQ(exchange::MeshFace(surface, {}, 0).status, Status::InvalidInput);
  const std::vector<std::vector<ParameterPoint>> line = {{{0, 0}, {1, 1}}};
  EXPECT_NE(exchange::MeshFace(surface, line, 0.01).status, Status::Success);
}

}  // namespace
