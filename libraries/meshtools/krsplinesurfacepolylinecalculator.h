// Paths of balls along spline surfaces.
#pragma once

#include "cadcam/mesh/kropenmesh.h"
#include "meshtools/krabstractspline.h"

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

// The radius of a curve at a corner of a polyline that follows it just within the tolerance. It needs no
// lengths: where a plane cuts a mesh, they vary without meaning. 0 where two points coincide.
KR_EXPORT double EstimateRadius(const cadcam::krTPoint3d<double>& previous,
                                const cadcam::krTPoint3d<double>& corner,
                                const cadcam::krTPoint3d<double>& next, double tolerance);
// The longest straight piece along a curve of this radius that stays within the tolerance.
KR_EXPORT double CalcLongestChord(double radius, double tolerance);

}  // namespace meshtools
