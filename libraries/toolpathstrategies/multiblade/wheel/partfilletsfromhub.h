// Tells fillets from the floor where hosts hand in both as the surfaces of a hub or shroud.
#pragma once

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"

namespace RotConfSpace {

struct krHubParts {
  meshtools::krMeshes hub, fillets;
  bool isParted = false;  // the hub is no longer whole
  double feetHeight = 0;  // of what may be left there of fillets that were cut out of its meshes
};

// Fillets are what rises from the floor and ends at the blades. They may be surfaces of their own or one with
// the floor. Those that the blades or the given fillets have, too, are left out. Without any, the hub stays
// as it is. The regions are the hub's smooth ones.
krHubParts PartFilletsFromHub(const meshtools::krMeshes& hub, const meshtools::krMeshes& regions,
                              const meshtools::krMeshes& blades,
                              const distTool::krDistToolMeshPoint& toBladesAndFillets,
                              const cadcam::krTCylCoordSpace<double>& space);

// Fillets look to all sides round a blade. What turns about the axis is the floor itself, which may rise to
// the blades beside the hub's back.
bool AreFillets(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& parted);

// Whether fillets may be among the surfaces: some of these don't turn about the axis. It takes long to part
// them.
bool MayHaveFillets(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& surfaces);

}  // namespace RotConfSpace
