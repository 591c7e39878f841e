// Meshes whose measures are known, and the measures of any mesh.
#pragma once

#include <cmath>
#include <map>
#include <numbers>

#include "cadcam/mesh/krtmesh.h"

namespace cadcam::test {

// A torus around the z axis, closed, with 2 * around * across triangles. Its points are given once each.
template <class T = double>
krTMesh<T> MakeTorus(uint32_t around, uint32_t across, double radius = 10, double tubeRadius = 3) {
  std::vector<krTPoint3d<T>> points;
  std::vector<krTTriangle<T>> triangles;
  for (uint32_t i = 0; i < around; ++i) {
    const double u = 2 * std::numbers::pi * i / around;
    for (uint32_t j = 0; j < across; ++j) {
      const double v = 2 * std::numbers::pi * j / across;
      const double r = radius + tubeRadius * std::cos(v);
      points.push_back({T(r * std::cos(u)), T(r * std::sin(u)), T(tubeRadius * std::sin(v))});
      const uint32_t a = i * across + j, b = (i + 1) % around * across + j;
      const uint32_t next = (j + 1) % across - j;
      triangles.push_back({a, b, b + next});
      triangles.push_back({a, b + next, a + next});
    }
  }
  for (auto& triangle : triangles) {
    const auto& [a, b, c] = triangle.vertices;
    triangle.normal = GetFaceNormal(points[a], points[b], points[c]);
  }
  return krTMesh<T>(std::move(points), std::move(triangles), measures::krUnitsFactory::Metric);
}

// The same triangles, each with three points of its own, as they come from a file.
template <class T>
krTMesh<T> MakeSoup(const krTMesh<T>& mesh) {
  std::vector<krTPoint3d<T>> points;
  std::vector<krTTriangle<T>> triangles = mesh.GetTriangles();
  for (auto& triangle : triangles) {
    for (uint32_t& vertex : triangle.vertices) {
      points.push_back(mesh.GetPoints()[vertex]);
      vertex = static_cast<uint32_t>(points.size() - 1);
    }
  }
  return krTMesh<T>(std::move(points), std::move(triangles), mesh.GetUnits());
}

struct MeshMeasures {
  double volume = 0;
  double area = 0;
  bool closed = true;  // each edge has exactly one neighbour that runs the other way
};

template <class T>
MeshMeasures Measure(const krTMesh<T>& mesh) {
  MeshMeasures result;
  std::map<std::pair<uint32_t, uint32_t>, int> edges;
  for (const auto& triangle : mesh.GetTriangles()) {
    krTPoint3d<double> corner[3];
    for (int i = 0; i < 3; ++i) {
      const krTPoint3d<T>& p = mesh.GetPoints().at(triangle.vertices[i]);
      corner[i] = {p.x, p.y, p.z};
      ++edges[{triangle.vertices[i], triangle.vertices[(i + 1) % 3]}];
    }
    const auto normal = (corner[1] - corner[0]).Cross(corner[2] - corner[0]);
    result.area += normal.Length() / 2;
    result.volume += normal.Dot(corner[0]) / 6;
  }
  for (const auto& [edge, count] : edges) {
    const auto twin = edges.find({edge.second, edge.first});
    if (count != 1 || twin == edges.end()) result.closed = false;
  }
  return result;
}

}  // namespace cadcam::test
