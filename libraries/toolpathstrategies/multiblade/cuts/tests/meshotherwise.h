// Meshers leave no two faces of a part the same, but all of them within their tolerance.
#pragma once

#include <utility>

#include "cadcam/mesh/pointbits.h"
#include "meshtools/krmeshes.h"

namespace RotConfSpace::test {

// Moves each corner by up to so much along each axis. Equal corners stay equal: where faces meet, they have
// the same ones.
inline void MeshOtherwise(meshtools::krMeshes& surfaces, double farthest) {
  using Mesh = cadcam::krTMesh<double>;
  for (auto& surface : surfaces) {
    Mesh::Points points = std::as_const(*surface).GetPoints();
    for (auto& point : points) {
      const uint32_t hash = cadcam::HashPoint(point);
      const auto getShift = [&](int bit) { return farthest * ((hash >> bit) % 1024 / 511.5 - 1); };
      point += {getShift(0), getShift(10), getShift(20)};
    }
    Mesh::Triangles triangles;
    for (const auto& triangle : std::as_const(*surface).GetTriangles()) {
      const auto [a, b, c] = triangle.vertices;
      triangles.emplace_back(a, b, c, cadcam::GetFaceNormal(points[a], points[b], points[c]));
    }
    surface = misc::MakeAutoPointer<Mesh>(std::move(points), std::move(triangles), surface->GetUnits());
  }
}

}  // namespace RotConfSpace::test
