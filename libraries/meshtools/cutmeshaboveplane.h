// Meshes cut by a plane, with the cut closed.
#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

// The part of the mesh where normal * p is at least the height. A triangle that crosses the plane is cut
// through its own corner where that lies within the band's width of the plane. Triangles get points of their
// own.
//
// The cap closes bodies that were cut open, and looks away from the part that is kept. Pockets whose walls
// are given as faces stay open, and so do single faces. Breaks in the rim up to the widest gap don't count.
KR_EXPORT misc::krAutoPointer<cadcam::krTMesh<double>> CutMeshAbovePlane(
    const cadcam::krTMesh<double>& mesh, const cadcam::krTPoint3d<double>& normal, double height,
    double bandWidth, bool addCap, double widestGap = 0);

}  // namespace meshtools
