#include "toolpathstrategies/multiblade/cuts/krrotaryconfigurationspacegeo.h"

#include "params/krimpelleroffsetandclearanceparams.h"

namespace RotConfSpace {

std::vector<krRotaryConfigurationSpaceGeo::Surface> krRotaryConfigurationSpaceGeo::GetSurfaces(
    std::initializer_list<SurfaceKind> kinds, const krImpellerOffsetAndClearanceParams& offsets) const {
  const Surface all[] = {
      {Blades, bladeSurfacesCollOpt_, bladePoints, offsets.GetBladeOffset()},
      {BladeExtensions, bladeExtensionSurfacesCollOpt_, bladeExtensionPoints, offsets.GetBladeOffset()},
      {Fillets, filletMesh, filletPoints, offsets.GetBladeOffset()},
      {CheckSurfaces, checkSurfacesCollOpt_, checkPoints, offsets.GetCheckSurfacesClearance()},
      {Check2Surfaces, check2SurfacesMesh_, check2Points, offsets.GetCheck2SurfacesClearance()},
      {Collars, collarMesh, collarPoints, offsets.GetHubOffset()},
      {Hub, hubMesh, hubPoints, offsets.GetHubOffset()}};
  std::vector<Surface> surfaces;
  for (const SurfaceKind kind : kinds) {
    for (const Surface& surface : all)
      if (surface.kind == kind && surface.mesh) surfaces.push_back(surface);
  }
  return surfaces;
}

}  // namespace RotConfSpace
