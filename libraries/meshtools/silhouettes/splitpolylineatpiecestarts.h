// Cuts curves that run round a blade where the pieces begin that they were made of.
#pragma once

#include <map>

#include "cadcam/geometry/kr3dpolyline.h"
#include "misc/krautopointer.h"

namespace RotConfSpace {

// The unit normals at points of curves.
using krPointNormals = std::map<cadcam::krTPoint3d<double>, cadcam::krTPoint3d<double>>;

// One polyline fewer than there are geometries: the polyline starts at the first one's start and is cut next
// to the start of each that follows, but for the last. Where it is cut it gets a point, with a normal if its
// neighbours have some. None if a cut falls on an end of the rest. A single geometry cuts nothing.
std::vector<cadcam::kr3dPolyLine<double>> SplitPolylineAtPieceStarts(
    const cadcam::kr3dPolyLine<double>& polyline,
    const std::vector<misc::krAutoPointer<cadcam::kr3dGeometry<double>>>& pieces, krPointNormals& normals);

// Adds the normal of a point between two others that have one, by its distance from the first. Normals that
// cancel out give a zero one.
void InterpolateJunctionNormal(const cadcam::krTPoint3d<double>& before,
                               const cadcam::krTPoint3d<double>& point,
                               const cadcam::krTPoint3d<double>& behind, krPointNormals& normals);

}  // namespace RotConfSpace
