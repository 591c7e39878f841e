#include "toolpathstrategies/multiblade/wheel/partfilletsfromhub.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <utility>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "mathdef/krangles.h"
#include "meshtools/numbermeshes.h"
#include "meshtools/revolved/profilecontour.h"
#include "meshtools/splitintosmoothregions.h"
#include "toolpathstrategies/multiblade/wheel/findfloorsurfaces.h"
#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using meshtools::krMeshes;

// As parts of the floor's length: how high a fillet begins, and how near to the blades it ends.
constexpr double kFoot = 0.001, kGap = 0.01;

constexpr double kSharpCorner = 40;  // degrees

double GetArea(const krMeshes& meshes) {
  double area = 0;
  for (const auto& mesh : meshes) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
      const Point a = mesh->GetTrianglePoint(i, 0);
      area += (mesh->GetTrianglePoint(i, 1) - a).Cross(mesh->GetTrianglePoint(i, 2) - a).Length() / 2;
    }
  }
  return area;
}

// The triangles that are wanted, and the others.
std::pair<krMeshes, krMeshes> Part(const krMeshes& meshes,
                                   const std::function<bool(const Mesh&, size_t)>& isWanted) {
  std::pair<krMeshes, krMeshes> parts;
  for (const auto& mesh : meshes) {
    Mesh::Triangles wanted, others;
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i)
      (isWanted(*mesh, i) ? wanted : others).push_back(std::as_const(*mesh).GetTriangles()[i]);
    for (auto& [part, triangles] : {std::pair(&parts.first, &wanted), std::pair(&parts.second, &others)}) {
      if (triangles->empty()) continue;
      part->push_back(misc::MakeAutoPointer<Mesh>(*mesh));
      part->back()->ChangeTriangles([&](auto& changed) { changed = std::move(*triangles); });
      cadcam::MergeMeshPoints(*part->back(), 0.0, {});  // leaves out the points of the others
    }
  }
  return parts;
}

// Whether a triangle faces along the axis or away from it, as all of a floor do.
bool IsTurned(const Space& space, const Mesh& mesh, size_t triangle) {
  const Point a = mesh.GetTrianglePoint(triangle, 0), b = mesh.GetTrianglePoint(triangle, 1),
              c = mesh.GetTrianglePoint(triangle, 2), normal = (b - a).Cross(c - a),
              around = space.GetRotationAxis().Cross((a + b + c) / 3 - space.GetOrigin());
  return std::abs(normal.Dot(around)) <=
         std::sin(10 * mathdef::kDegToRad) * normal.Length() * around.Length();
}

}  // namespace

krHubParts PartFilletsFromHub(const krMeshes& hub, const krMeshes& blades, const Space& space) {
  const krMeshes surfaces = meshtools::SplitMeshesIntoSmoothRegions(hub, kSharpCorner);
  krMeshes turned;
  for (const auto& surface : surfaces) {
    const krMeshes part = Part({surface}, [&](const Mesh& mesh, size_t i) {
                            return IsTurned(space, mesh, i);
                          }).first;
    // Of a fillet that is a surface of its own, little is left: its foot, and what lies round the blade's edges.
    if (GetArea(part) > GetArea({surface}) / 3) turned.push_back(part.front());
  }
  // Where fillets are one with the floor, that is left, too. From below the floor is seen.
  const krProfile floor = krAutoReverseContourFinder::FindContourAutoReverse(
                              FindFloorSurfaces(turned, blades, &space), blades, space.GetOrigin(),
                              space.GetRotationAxis(), true)
                              .profile;
  if (!floor.contour) return {hub, {}};
  const double length = floor.contour->GetLength();
  const auto isHigh = [&](const Point& point) {
    return floor.contour->GetSignedDistance(space, point) > kFoot * length;
  };
  const distTool::krDistToolMeshPoint toBlades(meshtools::NumberMeshes(blades));
  // The blades may be among the hub's surfaces, too.
  const auto isBlade = [&](const Mesh& mesh) {
    size_t onBlades = 0;
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      const Point center =
          (mesh.GetTrianglePoint(i, 0) + mesh.GetTrianglePoint(i, 1) + mesh.GetTrianglePoint(i, 2)) / 3;
      onBlades += toBlades.GetDistance(center) < kFoot * length;
    }
    return 2 * onBlades > mesh.GetNumberOfTriangles();
  };
  // Whether all that rises there ends at blades.
  const auto isFillet = [&](const meshtools::krSurfacePatch& patch) {
    if (isBlade(*patch.mesh)) return false;
    std::vector<Point> ends;
    for (const cadcam::krPointList& border : patch.borders)
      std::ranges::copy_if(border, std::back_inserter(ends), isHigh);
    return !ends.empty() && std::ranges::all_of(ends, [&](const Point& end) {
      return toBlades.GetDistance(end) < kGap * length;
    });
  };
  krHubParts parts;
  cadcam::krTriangleCollector<double> rising(0);  // as one: fillets may have sharp folds
  for (const auto& surface : surfaces) {
    auto [high, low] = Part({surface}, [&](const Mesh& mesh, size_t i) {
      return isHigh(mesh.GetTrianglePoint(i, 0)) || isHigh(mesh.GetTrianglePoint(i, 1)) ||
             isHigh(mesh.GetTrianglePoint(i, 2));
    });
    // A fillet that is a surface of its own stays whole.
    if (GetArea(low) < GetArea(high)) high = {surface}, low.clear();
    std::ranges::copy(low, std::back_inserter(parts.hub));
    for (const auto& mesh : high) {
      for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i)
        rising.AddTriangle(mesh->GetTrianglePoint(i, 0), mesh->GetTrianglePoint(i, 1),
                           mesh->GetTrianglePoint(i, 2));
    }
  }
  const auto joined = misc::MakeAutoPointer<Mesh>(hub.front()->GetUnits());
  joined->Assign(rising);
  for (const meshtools::krSurfacePatch& patch : meshtools::SplitMeshesIntoPatches({joined}))
    (isFillet(patch) ? parts.fillets : parts.hub).push_back(patch.mesh);
  return parts.fillets.empty() ? krHubParts{hub, {}} : parts;
}

}  // namespace RotConfSpace
