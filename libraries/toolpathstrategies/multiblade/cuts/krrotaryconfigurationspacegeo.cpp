#include "toolpathstrategies/multiblade/cuts/krrotaryconfigurationspacegeo.h"

#include "params/krimpelleroffsetandclearanceparams.h"

namespace RotConfSpace {
namespace {

using Geo = krRotaryConfigurationSpaceGeo;

double GetClearance(Geo::SurfaceKind kind, const krImpellerOffsetAndClearanceParams& offsets) {
  switch (kind) {
    case Geo::CheckSurfaces:
      return offsets.GetCheckSurfacesClearance();
    case Geo::Check2Surfaces:
      return offsets.GetCheck2SurfacesClearance();
    case Geo::Collars:
    case Geo::Hub:
      return offsets.GetHubOffset();
    default:
      return offsets.GetBladeOffset();
  }
}

}  // namespace

std::vector<Geo::Surface> krRotaryConfigurationSpaceGeo::GetSurfaces(
    std::initializer_list<SurfaceKind> kinds, const krImpellerOffsetAndClearanceParams& offsets) const {
  std::vector<Surface> surfaces;
  for (const SurfaceKind kind : kinds) {
    const auto& [mesh, points] = checkedSurfaces[kind];
    if (mesh) surfaces.push_back({kind, mesh, points, GetClearance(kind, offsets)});
  }
  return surfaces;
}

}  // namespace RotConfSpace
