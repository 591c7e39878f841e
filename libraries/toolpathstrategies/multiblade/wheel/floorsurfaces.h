// Tells the surface out of which blades grow from what else belongs to the body of a hub or shroud.
#pragma once

#include <vector>

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// Which of the body's smooth surfaces may make up the floor: without its back, its bore or a shaft, as far as
// sharp edges part them from it. These are attempts: the first whose profile is that of the floor is right.
std::vector<meshtools::krMeshes> ListFloors(const meshtools::krMeshes& surfaces,
                                            const meshtools::krMeshes& blades,
                                            const cadcam::krTCylCoordSpace<double>& space);

// Whether the blades grow out of the body along this profile: it runs along most of their feet, and the body
// has surfaces all along there. Between flanges a profile may also run from one's top to the other's.
bool IsProfileOfFloor(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                      const meshtools::krMeshes& body, const meshtools::krMeshes& blades);

}  // namespace RotConfSpace
