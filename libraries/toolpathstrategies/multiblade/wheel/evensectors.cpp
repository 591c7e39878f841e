/*
 * Makes a wheel whose sectors differ slightly repeat itself exactly, by putting turned copies of
 * one sector in place of the others. The sectors are counted with a wide tolerance, one of them is
 * chosen as a set of whole bodies, and its triangles are sorted back into the caller's lists and
 * meshes before they are repeated. ListTriangles, the tree and PickTriangles must agree on the
 * numbering of triangles. The caller's lists change only at the end, after a comparison with the
 * original.
 */
#include "toolpathstrategies/multiblade/wheel/evensectors.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <span>
#include <tuple>
#include <utility>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/transformmesh.h"
#include "collision/checking/krconnectedparts.h"
#include "meshtools/listtriangles.h"
#include "toolpathstrategies/multiblade/wheel/countsectors.h"

namespace RotConfSpace {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using Lists = std::vector<meshtools::krMeshes*>;
using Triangles = std::vector<cadcam::krTriangleCorners>;

// What hangs together, mostly a blade. Faces of a blade have the corners between them in common.
struct Body {
  double place = 0;  // of its middle, in sectors
  std::span<const uint32_t> triangles;
};

double FindPlace(std::span<const uint32_t> body, const Triangles& triangles, const Space& space, int count) {
  Point sum;
  double area = 0;
  for (const uint32_t number : body) {
    const auto& [a, b, c] = triangles[number];
    // Twice the area. Weighing by it keeps the middle independent of how finely the faces are
    // parted; the factors 2 and 3 cancel in the division.
    const double part = (b - a).Cross(c - a).Length();
    sum += (a + b + c) * part;
    area += 3 * part;
  }
  return area > 0 ? space.GetAngle(sum / area) / (2 * std::numbers::pi) * count : 0;
}

// The numbers of all triangles in a sector that begins where bodies leave the most room between them. Nothing
// where the others have more bodies, or less.
std::vector<uint32_t> ChooseSector(const Triangles& triangles, const Space& space, int count) {
  constexpr double kAll = std::numeric_limits<double>::max();
  const cc::krConnectedParts parts(triangles);
  std::vector<Body> bodies;
  parts.VisitWithin({{-kAll, -kAll, -kAll}, {kAll, kAll, kAll}}, [&](std::span<const uint32_t> part) {
    bodies.push_back({FindPlace(part, triangles, space, count), part});
    return false;
  });
  std::vector<double> places;
  for (const Body& body : bodies) places.push_back(body.place - std::floor(body.place));
  std::ranges::sort(places);
  double begin = 0, widest = 0;
  for (size_t i = 0; i < places.size(); ++i) {
    // Places go round, so the first follows the last one minus 1. With 0.1, 0.3 and 0.9 the widest
    // room is 0.6, and the sector begins at 0.6, as far as possible from bodies that are slightly
    // out of place.
    const double last = i ? places[i - 1] : places.back() - 1, room = places[i] - last;
    if (room > widest) std::tie(begin, widest) = std::pair(last + room / 2, room);
  }
  std::vector<uint32_t> chosen;
  size_t bodyCount = 0;
  for (const Body& body : bodies) {
    const double offset = body.place - begin;
    // Brings the offset into 0 to count. With 8 sectors and a begin of 0.6, a body at 0.9 is in at
    // 0.3, and one at 0.3 is out at 7.7.
    if (offset - count * std::floor(offset / count) >= 1) continue;
    ++bodyCount;
    chosen.insert(chosen.end(), body.triangles.begin(), body.triangles.end());
  }
  // Two blades in each of 8 sectors make 16 bodies. A hub in one piece would be the 17th, which no
  // sector can hold 8 times.
  if (bodyCount * static_cast<size_t>(count) != bodies.size()) return {};
  // PickTriangles walks through the numbers once and needs them in rising order.
  std::ranges::sort(chosen);
  return chosen;
}

// The triangles are numbered list by list.
std::vector<meshtools::krMeshes> PickTriangles(const Lists& lists, const Triangles& triangles,
                                               const std::vector<uint32_t>& numbers) {
  std::vector<meshtools::krMeshes> picked(lists.size());
  auto next = numbers.begin();
  size_t end = 0;  // of the mesh's triangles
  for (size_t list = 0; list < lists.size(); ++list) {
    for (const auto& mesh : *lists[list]) {
      end += mesh->GetNumberOfTriangles();
      // After meshes of 100 and 50 triangles, end is 150, so number 120 falls to the second.
      // Meshes without chosen triangles are left out, but each list keeps its entry.
      if (next == numbers.end() || *next >= end) continue;
      cadcam::krTriangleCollector<double> face(mesh->GetPrecision());
      for (; next != numbers.end() && *next < end; ++next)
        face.AddTriangle(triangles[*next].p0, triangles[*next].p1, triangles[*next].p2);
      picked[list].push_back(misc::MakeAutoPointer<Mesh>(mesh->GetUnits()));
      picked[list].back()->Assign(face);
    }
  }
  return picked;
}

meshtools::krMeshes Repeat(const meshtools::krMeshes& sector, const Space& space, int count) {
  meshtools::krMeshes repeated = sector;
  for (int i = 1; i < count; ++i) {
    cadcam::krMatrix<double, 4, 4> turn;
    // Each angle is worked out from the first sector, so rounding doesn't add up.
    turn.SetRotationAroundAxis(space.GetRotationAxis(), space.GetOrigin(), 360.0 * i / count);
    for (const auto& mesh : sector) {
      repeated.push_back(misc::MakeAutoPointer<Mesh>(*mesh));
      cadcam::TransformMesh(*repeated.back(), turn);
    }
  }
  return repeated;
}

Triangles ListTriangles(const Lists& lists) {
  meshtools::krMeshes all;
  for (const meshtools::krMeshes* meshes : lists) all.insert(all.end(), meshes->begin(), meshes->end());
  return meshtools::ListTriangles(all);
}

}  // namespace

void EvenOutSectors(const Lists& surfaces, const Space& space, double tolerance) {
  // Of the tolerance. Paths need some of it themselves.
  constexpr double kSame = 0.05, kAlike = 0.9;
  const cadcam::krTriangleTree tree(ListTriangles(surfaces));
  const int count = CountSectors({&tree}, space, kAlike * tolerance);
  // With a tolerance of 0.1, sectors are counted at 0.09, but surfaces that repeat within 0.005
  // are left as they are.
  if (count == 1 || HaveSectors({&tree}, space, count, kSame * tolerance)) return;
  const std::vector<uint32_t> sector = ChooseSector(tree.GetTriangles(), space, count);
  if (sector.empty()) return;
  std::vector<meshtools::krMeshes> evened = PickTriangles(surfaces, tree.GetTriangles(), sector);
  Lists lists;
  for (meshtools::krMeshes& meshes : evened) {
    meshes = Repeat(meshes, space, count);
    lists.push_back(&meshes);
  }
  // Small steps from sector to sector may add up, and one of them may have a gap that the others don't have.
  if (!AreSame(tree, cadcam::krTriangleTree(ListTriangles(lists)), kAlike * tolerance)) return;
  for (size_t list = 0; list < surfaces.size(); ++list) *surfaces[list] = std::move(evened[list]);
}

}  // namespace RotConfSpace
