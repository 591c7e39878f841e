#include "toolpathstrategies/multiblade/cuts/krwheel.h"

#include "engine/job/kr5axgeoset.h"
#include "params/krimpelleroffsetandclearanceparams.h"

namespace RotConfSpace {

std::vector<std::pair<krWheel::SurfaceKind, misc::krAutoPointer<krWheel::Meshes>>> krWheel::GetGivenClamps(
    const kr5axImpellerGeos& surfaces, const krImpellerOffsetAndClearanceParams& offsets) {
  std::vector<std::pair<SurfaceKind, misc::krAutoPointer<Meshes>>> clamps;
  if (offsets.GetGougeCheckFlg()) clamps.emplace_back(CheckSurfaces, surfaces.CheckSurfaces);
  if (offsets.GetGougeCheck2Flg()) clamps.emplace_back(Check2Surfaces, surfaces.Check2Surfaces);
  return clamps;
}

std::vector<krWheel::Surface> krWheel::GetSurfaces(std::span<const SurfaceKind> kinds) const {
  std::vector<Surface> surfaces;
  for (const SurfaceKind kind : kinds) {
    const auto& [mesh, points, clearance] = checkedSurfaces[kind];
    if (mesh) surfaces.push_back({kind, mesh, points, clearance});
  }
  return surfaces;
}

}  // namespace RotConfSpace
