// Meshes whose measures are known, and the measures of any mesh.
#pragma once

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <random>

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

// From 0 to the corner opposite.
inline krTMesh<double> MakeBox(const krTPoint3d<double>& size, measures::krUnitsFactory::Units units) {
  std::vector<krTPoint3d<double>> points;
  for (int i = 0; i < 8; ++i) points.emplace_back(i & 1 ? size.x : 0, i & 2 ? size.y : 0, i & 4 ? size.z : 0);
  std::vector<krTTriangle<double>> triangles{{0, 2, 3}, {0, 3, 1}, {4, 5, 7}, {4, 7, 6},
                                             {0, 1, 5}, {0, 5, 4}, {2, 6, 7}, {2, 7, 3},
                                             {0, 4, 6}, {0, 6, 2}, {1, 3, 7}, {1, 7, 5}};
  return {std::move(points), std::move(triangles), units};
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

// The same again, with each corner a digit off at random, as in files that were rounded after some computing.
inline krTMesh<double> RoundApart(const krTMesh<double>& mesh, double step) {
  krTMesh<double> result = MakeSoup(mesh);
  std::mt19937 random(2);
  result.ChangePoints([&](auto& points) {
    for (auto& p : points) {
      for (int axis = 0; axis < 3; ++axis) p[axis] = (std::round(p[axis] / step) + random() % 3 - 1.0) * step;
    }
  });
  return result;
}

// The same surface as CAD systems write it: single triangles, of which one in twenty is stored again,
// beginning at any corner, and another one in twenty looks the other way.
inline krTMesh<double> Damage(const krTMesh<double>& mesh, unsigned seed = 1) {
  std::mt19937 random(seed);
  std::vector<krTTriangle<double>> triangles;
  for (krTTriangle<double> triangle : mesh.GetTriangles()) {
    auto& v = triangle.vertices;
    const auto fate = random() % 20;
    if (fate == 0) triangles.push_back(triangle);
    if (fate == 1) std::swap(v[0], v[1]);
    std::rotate(v, v + random() % 3, v + 3);
    triangle.normal = GetFaceNormal(mesh.GetPoints()[v[0]], mesh.GetPoints()[v[1]], mesh.GetPoints()[v[2]]);
    triangles.push_back(triangle);
  }
  return MakeSoup(krTMesh<double>(mesh.GetPoints(), std::move(triangles), mesh.GetUnits()));
}

// A cube with sides of 10 whose faces were meshed one by one: they share the corners, and have other points
// along the seams.
inline krTMesh<double> MakePatchedCube(unsigned seed) {
  using Point = krTPoint3d<double>;
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> angle(0, 6);
  // Turned, so that points lie on the seams but for rounding.
  const double a = angle(random), b = angle(random);
  const auto turn = [&](Point p) {
    p = {p.x * std::cos(a) - p.y * std::sin(a), p.x * std::sin(a) + p.y * std::cos(a), p.z};
    return Point(p.x, p.y * std::cos(b) - p.z * std::sin(b), p.y * std::sin(b) + p.z * std::cos(b));
  };
  std::vector<Point> points;
  std::vector<krTTriangle<double>> triangles;
  for (int face = 0; face < 6; ++face) {
    const int axis = face / 2, u = (axis + 1 + face % 2) % 3, v = 3 - axis - u;
    const auto getPlace = [&](double x, double y) {
      Point place;
      place[axis] = face % 2 ? 0 : 10;
      place[u] = x;
      place[v] = y;
      return turn(place);
    };
    const auto middle = static_cast<uint32_t>(points.size());
    points.push_back(getPlace(5, 5));
    for (int side = 0; side < 4; ++side) {
      std::vector<double> places(random() % 4);
      for (double& place : places) place = std::uniform_real_distribution<double>(0.5, 9.5)(random);
      std::sort(places.begin(), places.end());
      places.insert(places.begin(), 0);
      for (const double place : places) {
        const double x[] = {place, 10, 10 - place, 0};
        points.push_back(getPlace(x[side], x[(side + 3) % 4]));
      }
    }
    const auto count = static_cast<uint32_t>(points.size()) - middle - 1;
    for (uint32_t i = 0; i < count; ++i)
      triangles.emplace_back(middle, middle + 1 + i, middle + 1 + (i + 1) % count);
  }
  for (auto& triangle : triangles) {
    const auto& [i, j, k] = triangle.vertices;
    triangle.normal = GetFaceNormal(points[i], points[j], points[k]);
  }
  return krTMesh<double>(std::move(points), std::move(triangles), measures::krUnitsFactory::Metric);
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
