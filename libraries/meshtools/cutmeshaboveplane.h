// Meshes cut by a plane, with the cut closed.
#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

// The part of the mesh where normal * p is at least the height. A triangle that crosses the plane is cut
// through its own corner where that lies within the band's width of the plane. Triangles get points of their
// own.
//
// The cap closes the cut and looks away from the part that is kept. It is left out where its rim crosses
// itself.
KR_EXPORT misc::krAutoPointer<cadcam::krTMesh<double>> CutMeshAbovePlane(
    const cadcam::krTMesh<double>& mesh, const cadcam::krTPoint3d<double>& normal, double height,
    double bandWidth, bool addCap);

}  // namespace meshtools
