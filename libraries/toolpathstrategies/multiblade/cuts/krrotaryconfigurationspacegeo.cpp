/*
 * Picks the surfaces that a check asks for and pairs each with the clearance the job sets for it.
 * GetGivenClamps chooses among the host's clamps by the job's flags, while GetSurfaces looks up
 * checkedSurfaces by kind and takes the distances from GetClearance. The entries GetSurfaces
 * returns refer into that array, so they mustn't outlive the object.
 */
#include "toolpathstrategies/multiblade/cuts/krrotaryconfigurationspacegeo.h"

#include "engine/job/kr5axgeoset.h"
#include "params/krimpelleroffsetandclearanceparams.h"

namespace RotConfSpace {
namespace {

using Geo = krRotaryConfigurationSpaceGeo;

double GetClearance(Geo::SurfaceKind kind, const krImpellerOffsetAndClearanceParams& offsets) {
  // Without a default the compiler can warn about a kind that has no case. Stock has no clearance
  // of its own here and gets 0.
  switch (kind) {
    case Geo::CheckSurfaces:
      return offsets.GetCheckSurfacesClearance();
    case Geo::Check2Surfaces:
      return offsets.GetCheck2SurfacesClearance();
    case Geo::Collars:
    case Geo::Hub:
    case Geo::Rims:
      return offsets.GetHubOffset();
    case Geo::Blades:
    case Geo::BladeExtensions:
    case Geo::Fillets:
      return offsets.GetBladeOffset();
    case Geo::Stock:
    case Geo::NumberOfKinds:
      break;
  }
  return 0;
}

}  // namespace

std::vector<std::pair<Geo::SurfaceKind, misc::krAutoPointer<Geo::Meshes>>>
krRotaryConfigurationSpaceGeo::GetGivenClamps(const kr5axImpellerGeos& surfaces,
                                              const krImpellerOffsetAndClearanceParams& offsets) {
  std::vector<std::pair<SurfaceKind, misc::krAutoPointer<Meshes>>> clamps;
  // The flag alone decides, so a pointer in the list may be empty.
  if (offsets.GetGougeCheckFlg()) clamps.emplace_back(CheckSurfaces, surfaces.CheckSurfaces);
  if (offsets.GetGougeCheck2Flg()) clamps.emplace_back(Check2Surfaces, surfaces.Check2Surfaces);
  return clamps;
}

std::vector<Geo::Surface> krRotaryConfigurationSpaceGeo::GetSurfaces(
    std::span<const SurfaceKind> kinds, const krImpellerOffsetAndClearanceParams& offsets) const {
  std::vector<Surface> surfaces;
  for (const SurfaceKind kind : kinds) {
    const auto& [mesh, points] = checkedSurfaces[kind];
    if (mesh) surfaces.push_back({kind, mesh, points, GetClearance(kind, offsets)});
  }
  return surfaces;
}

}  // namespace RotConfSpace
