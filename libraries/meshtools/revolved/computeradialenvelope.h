// Bodies as seen from their rotation axis: the largest radius that they reach at each position along it.
//
// Profiles have the position along the axis in x, measured from the axis point, and the radius in y. They run
// towards larger x, straight across gaps. Points that lie within half the tolerance of the rest are left out.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

// (position along the axis, radius) of a point. The direction is a unit vector.
inline cadcam::krTPoint2d<double> ToAxialRadial(const cadcam::krTPoint3d<double>& axisDirection,
                                                const cadcam::krTPoint3d<double>& axisPoint,
                                                const cadcam::krTPoint3d<double>& point) {
  const cadcam::krTPoint3d<double> offset = point - axisPoint;
  const double position = axisDirection.Dot(offset);
  return {position, (offset - axisDirection * position).Length()};
}

// One profile each. It is empty if all edges lie across the axis. A zero axis raises 2189, a triangle whose
// corner isn't there krIdxRangeException, and one with a corner that isn't finite 3514. Polylines may come in
// any order and direction, like the curves of a drawing. What runs along the axis itself counts as a gap.
KR_EXPORT std::vector<cadcam::kr2dPolyLine<double>> ComputeRadialEnvelope(
    const std::vector<cadcam::kr3dPolyLine<double>>& polylines,
    const cadcam::krTPoint3d<double>& axisDirection, const cadcam::krTPoint3d<double>& axisPoint,
    double tolerance);
KR_EXPORT std::vector<cadcam::kr2dPolyLine<double>> ComputeRadialEnvelope(
    const cadcam::krTMesh<double>& mesh, const cadcam::krTPoint3d<double>& axisDirection,
    const cadcam::krTPoint3d<double>& axisPoint, double tolerance);
KR_EXPORT std::vector<cadcam::kr2dPolyLine<double>> ComputeRadialEnvelope(
    const std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>& meshes,
    const cadcam::krTPoint3d<double>& axisDirection, const cadcam::krTPoint3d<double>& axisPoint,
    double tolerance);

// The closed body that the polylines sweep when they turn about the axis. Without triangles where they
// enclose nothing.
KR_EXPORT misc::krAutoPointer<cadcam::krTMesh<double>> RevolvePolylineEnvelope(
    const std::vector<cadcam::kr3dPolyLine<double>>& polylines,
    const cadcam::krTPoint3d<double>& axisDirection, const cadcam::krTPoint3d<double>& axisPoint,
    double tolerance, measures::krUnitsFactory::Units units);
// The closed body that the meshes sweep, without their bores and undercuts. It has the units of the first
// mesh, or millimetres. With its undercuts it takes much longer, and only hollows are filled that nothing can
// reach; bodies that don't touch are closed on their own then. Holes that the meshes have themselves may be
// no wider than a third of the tolerance.
KR_EXPORT misc::krAutoPointer<cadcam::krTMesh<double>> RevolveMeshHull(
    const std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>& meshes,
    const cadcam::krTPoint3d<double>& axisDirection, const cadcam::krTPoint3d<double>& axisPoint,
    double tolerance, bool withUndercuts = false);

}  // namespace meshtools
