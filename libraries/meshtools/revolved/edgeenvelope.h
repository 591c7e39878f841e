// What mesh edges reach at most, seen from one side of a plane that all of them were mapped into.
#pragma once

#include <functional>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "mathdef/krsegmentmap1d.h"

namespace meshtools {

// Where a point lies in the plane. Several threads ask for it.
using ToPlane = std::function<cadcam::krTPoint2d<double>(const cadcam::krTPoint3d<double>&)>;

// Appends the segment between two points. Those across the envelope's direction have no length and are left
// out.
void AddSegment(mathdef::krSegmentMap1d::krSegments& segments, const cadcam::krTPoint2d<double>& a,
                const cadcam::krTPoint2d<double>& b);

struct PlacedPoint {
  cadcam::krTPoint3d<double> point;
  cadcam::krTPoint2d<double> place;  // in the plane
};

// The places along an edge, with both ends. Edges that turn about an axis bend towards it in the plane: the
// straight lines between the places lie within the deviation of them, or within a millionth of their bend.
void FollowEdge(const PlacedPoint& a, const PlacedPoint& b, const ToPlane& toPlane, double deviation,
                std::vector<cadcam::krTPoint2d<double>>& places);

// The upper envelope of all edges of the triangles, followed within the deviation. A triangle whose corner
// isn't there raises krIdxRangeException, and one with a corner that isn't finite or too far off to be
// measured 3514.
mathdef::krSegmentMap1d ComputeEdgeEnvelope(const std::vector<const cadcam::krTMesh<double>*>& meshes,
                                            const ToPlane& toPlane, double deviation);

}  // namespace meshtools
