// Paths of balls along spline surfaces.
#pragma once

#include "cadcam/mesh/kropenmesh.h"
#include "meshtools/blades/krabstractspline.h"

namespace meshtools {

struct krSphereCenterPoint {
  double u, v;
  cadcam::krTPoint3d<double> center, normal;
};

struct KR_EXPORT krSplineSurfacePolylineCalculator {
  // The centres of balls that touch the surface along a line of equal v, by ascending u. The radius is the
  // offset; 0 gives the surface's own points. Straight pieces between the centres stay within the tolerance
  // of the curve. Only the longest stretch of u on which the surface has this v is followed.
  static std::vector<krSphereCenterPoint> Calculate(const krAbstractSpline& spline, double offset, double v,
                                                    double tolerance);

  // How far a surface bulges between the vertices of a mesh on it: the mean height of arcs over its edges.
  static double CalcMeanEdgeSagitta(const cadcam::krOpenMesh& mesh);
};

}  // namespace meshtools
