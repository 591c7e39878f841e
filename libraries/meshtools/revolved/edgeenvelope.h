// What mesh edges reach at most, seen from one side of a plane that all of them were mapped into.
#pragma once

#include <functional>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "mathdef/krsegmentmap1d.h"

namespace meshtools {

// Appends the segment between two points. Those across the envelope's direction have no length and are left
// out.
void AddSegment(mathdef::krSegmentMap1d::krSegments& segments, const cadcam::krTPoint2d<double>& a,
                const cadcam::krTPoint2d<double>& b);

// The upper envelope of all edges of the triangles. Several threads ask for the place of a point in the
// plane. A triangle whose corner isn't there raises krIdxRangeException, and one with a corner that isn't
// finite or too far off to be measured 3514.
mathdef::krSegmentMap1d ComputeEdgeEnvelope(
    const std::vector<const cadcam::krTMesh<double>*>& meshes,
    const std::function<cadcam::krTPoint2d<double>(const cadcam::krTPoint3d<double>&)>& toPlane);

}  // namespace meshtools
