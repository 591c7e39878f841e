// Where a line runs through surfaces, and what lies inside of them.
#pragma once

#include <vector>

#include "cadcam/spatial/krtriangletree.h"

namespace cadcam {

struct krLineCrossing {
  double distance;  // from the point along the direction; negative behind the point
  int side;         // 1 where the triangle's normal points along the line, -1 where it points against it
};
// In ascending order. Closed surfaces are crossed as often into as out of them, also where the line runs
// through edges and corners or along triangles. The direction has the length 1.
KR_EXPORT std::vector<krLineCrossing> CrossLine(const krTriangleTree& surfaces,
                                                const krTPoint3d<double>& point,
                                                const krTPoint3d<double>& direction);

// Bodies may overlap, and their normals may all point inwards. Of an open surface only what it surrounds
// along all three axes is inside.
KR_EXPORT bool IsInside(const krTriangleTree& surfaces, const krTPoint3d<double>& point);

}  // namespace cadcam
