// What meshes cover when they are seen from one side.
#pragma once

#include <functional>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

struct krMeshOutlineOptions {
  // Where a point is seen; empty looks down the z axis.
  std::function<cadcam::krTPoint2d<double>(const cadcam::krTPoint3d<double>&)> toPlane = {};
  // Fills gaps up to twice as wide, and cuts spikes off that are thinner; 0 leaves both.
  double gapWidth = 0;
  // Count as covered, in strips as wide as the gap width.
  std::vector<cadcam::kr2dPolyLine<double>> lines = {};
};

// Closed polygons: outer boundaries run counter-clockwise, holes clockwise. Which way the triangles look
// doesn't matter.
KR_EXPORT std::vector<cadcam::kr2dPolyLine<double>> CalcMeshOutline(cadcam::krTMesh<double> mesh,
                                                                    const krMeshOutlineOptions& options = {});

}  // namespace meshtools
