// Hosts mostly make the surfaces of one blade and turn copies of them round the wheel. What is found out
// about one surface holds for its copies.
#pragma once

#include <vector>

#include "mathdef/krmatrix.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {

struct krTurnedCopy {
  size_t original = 0;  // the first mesh of its kind, which may be this one
  cadcam::krMatrix<double, 4, 4> toOriginal;
};

// One for each mesh. Copies have the same triangles in the same order, turned about the axis, but for
// roundings.
std::vector<krTurnedCopy> FindTurnedCopies(const meshtools::krMeshes& meshes,
                                           const cadcam::krTCylCoordSpace<double>& space);

// The first mesh of each kind.
meshtools::krMeshes LeaveOutTurnedCopies(const meshtools::krMeshes& meshes,
                                         const cadcam::krTCylCoordSpace<double>& space);

// As meshtools::SplitMeshesIntoPatches, which only has to look at the first mesh of each kind.
std::vector<meshtools::krSurfacePatch> SplitWheelIntoPatches(const meshtools::krMeshes& meshes,
                                                             const cadcam::krTCylCoordSpace<double>& space);

}  // namespace RotConfSpace
