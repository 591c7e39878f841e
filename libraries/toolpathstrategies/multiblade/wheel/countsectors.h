// Most wheels repeat themselves round their axis: what is found in one sector holds in the others, too.
#pragma once

#include <vector>

#include "cadcam/spatial/krtriangletree.h"
#include "mathdef/krtcylcoordspace.h"

namespace RotConfSpace {

// The largest number of equal sectors that the surfaces have together, 1 where they don't repeat themselves.
// How they are parted into meshes and triangles doesn't matter.
int CountSectors(const std::vector<const cadcam::krTriangleTree*>& surfaces,
                 const cadcam::krTCylCoordSpace<double>& space, double tolerance);
// Whether they have so many, perhaps among others.
bool HaveSectors(const std::vector<const cadcam::krTriangleTree*>& surfaces,
                 const cadcam::krTCylCoordSpace<double>& space, int count, double tolerance);
// Whether each of the surfaces lies on the other one everywhere.
bool AreSame(const cadcam::krTriangleTree& a, const cadcam::krTriangleTree& b, double tolerance);

}  // namespace RotConfSpace
