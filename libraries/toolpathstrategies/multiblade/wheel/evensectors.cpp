#include "toolpathstrategies/multiblade/wheel/evensectors.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <span>
#include <utility>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/transformmesh.h"
#include "collision/checking/krconnectedparts.h"
#include "meshtools/listtriangles.h"
#include "toolpathstrategies/multiblade/wheel/countsectors.h"

namespace RotConfSpace {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using Box = cadcam::kr3dBoundingBox<double>;
using Lists = std::vector<meshtools::krMeshes*>;
using Triangles = std::vector<cadcam::krTriangleCorners>;

// What hangs together, mostly a blade: what it has of each list.
using Body = std::vector<meshtools::krMeshes>;

// The triangles are numbered list by list. Faces of a blade have the corners between them in common.
std::vector<Body> SplitIntoBodies(const Lists& lists, const Triangles& triangles) {
  constexpr double kAll = std::numeric_limits<double>::max();
  std::vector<Body> bodies;
  const cc::krConnectedParts parts(triangles);
  parts.VisitWithin({{-kAll, -kAll, -kAll}, {kAll, kAll, kAll}}, [&](std::span<const uint32_t> part) {
    Body& body = bodies.emplace_back(lists.size());
    auto next = part.begin();
    size_t end = 0;  // of the mesh's triangles
    for (size_t list = 0; list < lists.size(); ++list) {
      for (const auto& mesh : *lists[list]) {
        end += mesh->GetNumberOfTriangles();
        if (next == part.end() || *next >= end) continue;
        cadcam::krTriangleCollector<double> face(mesh->GetPrecision());
        for (; next != part.end() && *next < end; ++next)
          face.AddTriangle(triangles[*next].p0, triangles[*next].p1, triangles[*next].p2);
        body[list].push_back(misc::MakeAutoPointer<Mesh>(mesh->GetUnits()));
        body[list].back()->Assign(face);
      }
    }
    return false;
  });
  return bodies;
}

Box GetBox(const Body& body) {
  Box box;
  for (const meshtools::krMeshes& meshes : body) {
    for (const auto& mesh : meshes) box.Extend(mesh->GetBoundingBox());
  }
  return box;
}

bool AreNear(const Box& a, const Box& b, double tolerance) {
  return Distance(a.min, b.min) <= tolerance && Distance(a.max, b.max) <= tolerance;
}

Body Turn(const Body& body, const Space& space, double degrees) {
  cadcam::krMatrix<double, 4, 4> turn;
  turn.SetRotationAroundAxis(space.GetRotationAxis(), space.GetOrigin(), degrees);
  Body turned = body;
  for (meshtools::krMeshes& meshes : turned) {
    for (auto& mesh : meshes) {
      mesh = misc::MakeAutoPointer<Mesh>(*mesh);
      cadcam::TransformMesh(*mesh, turn);
    }
  }
  return turned;
}

// The first body of each kind with its copies. Nothing where one has no counterpart in another sector.
std::optional<std::vector<Body>> RepeatSector(std::vector<Body> bodies, const Space& space, int count,
                                              double tolerance) {
  std::vector<Body> repeated;
  while (!bodies.empty()) {
    const Body first = std::move(bodies.back());
    bodies.pop_back();
    for (int sector = 1; sector < count; ++sector) {
      repeated.push_back(Turn(first, space, 360.0 * sector / count));
      const Box box = GetBox(repeated.back());
      const auto same = std::ranges::find_if(
          bodies, [&](const Body& body) { return AreNear(GetBox(body), box, tolerance); });
      if (same == bodies.end()) return {};
      bodies.erase(same);
    }
    repeated.push_back(first);
  }
  return repeated;
}

}  // namespace

void EvenOutSectors(const Lists& surfaces, const Space& space, double tolerance) {
  constexpr double kSame = 0.05;  // of the tolerance
  Triangles triangles;
  for (const meshtools::krMeshes* meshes : surfaces)
    std::ranges::copy(meshtools::ListTriangles(*meshes), std::back_inserter(triangles));
  const cadcam::krTriangleTree tree(triangles);
  const int count = CountSectors({&tree}, space, tolerance);
  if (count == 1 || HaveSectors({&tree}, space, count, kSame * tolerance)) return;
  // Where faces end, two meshes may differ by more than between them.
  constexpr double kBorder = 10;
  const auto repeated = RepeatSector(SplitIntoBodies(surfaces, triangles), space, count, kBorder * tolerance);
  if (!repeated) return;
  for (meshtools::krMeshes* meshes : surfaces) meshes->clear();
  for (const Body& body : *repeated) {
    for (size_t list = 0; list < surfaces.size(); ++list)
      std::ranges::copy(body[list], std::back_inserter(*surfaces[list]));
  }
}

}  // namespace RotConfSpace
