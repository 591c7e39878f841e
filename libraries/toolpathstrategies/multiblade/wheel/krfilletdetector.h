// Tells the fillets between blades and hub from the blades, where a part comes without separate fillet
// surfaces.
#pragma once

#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

struct krFilletDetector {
  struct Result {
    meshtools::krMeshes fillets;
    meshtools::krMeshes bladesWithoutFillets;
  };

  // Fillets are what is joined to the foot of a blade and leans more than 10 degrees from its flanks towards
  // the hub. The contours have the blades between them: the hub's profile has them to its right.
  static Result DetectFillets(const meshtools::krMeshes& blades,
                              const cadcam::krTCylCoordSpace<double>& space, const krContour& hub,
                              const krContour& top);
};

}  // namespace RotConfSpace
