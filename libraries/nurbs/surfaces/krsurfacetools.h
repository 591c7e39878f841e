// Finds holes that a drill could make among surfaces, and the place of several surfaces next to a point.
#pragma once

#include "cadcam/shapes/kr3dshape.h"
#include "nurbs/surfaces/krsurfarray.h"

namespace krSurfaceTools {

// A cylinder, cone or truncated cone, and the surfaces that it is made of.
struct DrillingShape {
  misc::krAutoPointer<const cadcam::krCenterlineShape<double>> shape;
  krSurfArray surfaces;
};

class KR_EXPORT DrillingShapeFinder {
 public:
  // Surfaces with straight lines in one direction and circles in the other, within 1e-4. Those with the same
  // ends and radii, within 1e-3, are one shape. Shapes and surfaces keep the order of the array.
  static std::vector<DrillingShape> FindDrillingShapes(const krSurfArray& surfaces);
};

// The nearest point of the surfaces, whatever their trim loops, and the unit normal along Su x Sv there.
// False, with both as they were, when none is within the distance.
KR_EXPORT bool GetClosestPoint(const krSurfArray& surfaces, const cadcam::krTPoint3d<double>& point,
                               double distance, cadcam::krTPoint3d<double>& closest,
                               cadcam::krTPoint3d<double>& normal);

}  // namespace krSurfaceTools
