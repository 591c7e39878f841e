// Meshes of flat faces in space.
#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace cadcam::krPlanarPolygonMesher {

// The face bounded by closed contours that lie in one plane, in any direction, with or without their first
// point at the end. From outside in, every second contour is a hole. The triangles look to the side where z
// grows. The points are the input's own, moved along the normal by the offset; the normal also becomes the
// mesh's only corner normal. Simplified contours lose the points within 0.01 of the straight way. Points
// farther than the tolerance from the plane and contours that cross themselves raise.
KR_EXPORT misc::krAutoPointer<krTMesh<double>> CreateMesh(
    const std::vector<std::vector<krTPoint3d<double>>>& contours, const krTPoint3d<double>& normal,
    double offset, double tolerance, const measures::krUnitsFactory::Units& units, bool simplify = false);

}  // namespace cadcam::krPlanarPolygonMesher
