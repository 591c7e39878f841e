/*
 * Picks out the surfaces that tools have to keep off and pairs each with the clearance that the
 * job's parameters ask for.
 */
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

#include "engine/job/kr5axgeoset.h"
#include "params/krimpelleroffsetandclearanceparams.h"

namespace RotConfSpace {
namespace {

double GetClearance(krWheel::SurfaceKind kind, const krImpellerOffsetAndClearanceParams& offsets) {
  // Has no default, so that compilers can warn about a kind that was added without a clearance.
  // Extensions and fillets follow the blades, collars and rims the hub; stock gets 0.
  switch (kind) {
    case krWheel::CheckSurfaces:
      return offsets.GetCheckSurfacesClearance();
    case krWheel::Check2Surfaces:
      return offsets.GetCheck2SurfacesClearance();
    case krWheel::Collars:
    case krWheel::Hub:
    case krWheel::Rims:
      return offsets.GetHubOffset();
    case krWheel::Blades:
    case krWheel::BladeExtensions:
    case krWheel::Fillets:
      return offsets.GetBladeOffset();
    case krWheel::Stock:
    case krWheel::NumberOfKinds:
      break;
  }
  return 0;
}

}  // namespace

std::vector<std::pair<krWheel::SurfaceKind, misc::krAutoPointer<krWheel::Meshes>>> krWheel::GetGivenClamps(
    const kr5axImpellerGeos& surfaces, const krImpellerOffsetAndClearanceParams& offsets) {
  std::vector<std::pair<SurfaceKind, misc::krAutoPointer<Meshes>>> clamps;
  // The job's flags alone decide here; whether there are any meshes isn't looked at.
  if (offsets.GetGougeCheckFlg()) clamps.emplace_back(CheckSurfaces, surfaces.CheckSurfaces);
  if (offsets.GetGougeCheck2Flg()) clamps.emplace_back(Check2Surfaces, surfaces.Check2Surfaces);
  return clamps;
}

std::vector<krWheel::Surface> krWheel::GetSurfaces(std::span<const SurfaceKind> kinds,
                                                   const krImpellerOffsetAndClearanceParams& offsets) const {
  std::vector<Surface> surfaces;
  for (const SurfaceKind kind : kinds) {
    const auto& [mesh, points] = checkedSurfaces[kind];
    // Kinds without a mesh are left out, so the list may be shorter than the request. Entries
    // refer to the wheel's own mesh and points and must not outlive it.
    if (mesh) surfaces.push_back({kind, mesh, points, GetClearance(kind, offsets)});
  }
  return surfaces;
}

}  // namespace RotConfSpace
