// Closed meshes from rings of profiles, above all surfaces of revolution.
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"
#include "cadcam/mesh/krtmesh.h"
#include "cadcam/shapes/krrevolveprofilesrv.h"

namespace cadcam::krMeshFactory {

using Units = measures::krUnitsFactory::Units;

// Which ends of the profiles are closed by triangles that meet on the axis; the flags add up.
enum krCaps : uint32_t { kNoCaps = 0, kCapAtStart = 1, kCapAtEnd = 2 };

// Joins each profile to the next and the last to the first, point by point. The profiles have the same number
// of points. The axis runs through the given place of the plane across it: y and z for the x axis, x and z
// for the y axis, x and y for the z axis.
//
// For profiles that follow each other counter-clockwise about the axis the normals look outwards, or inwards
// with facesIn set. The direction of open profiles makes no difference; closed ones run counter-clockwise,
// with the radius to the right and the height upwards.
template <class T>
krTMesh<T> CreateFromSilhouettes(Units units, const std::vector<kr3dPolyLine<T>>& profiles, bool facesIn,
                                 uint32_t caps, krRevolutionAxis axis, const krTPoint2d<T>& axisPlace = {});

// Revolves a half profile about a coordinate axis; see krRevolveProfileSrv for the tolerance and for
// heightIsZ. An open profile is capped at both ends. Fewer than two points give an empty mesh.
KR_EXPORT krTMesh<double> CreateRevolvedMesh(Units units, const kr2dGeometry<double>& profile,
                                             double tolerance, krRevolutionAxis axis, bool heightIsZ = false);
KR_EXPORT krTMesh<double> CreateRevolvedMesh(Units units, const kr3dPolyLine<double>& profile,
                                             double tolerance, krRevolutionAxis axis, bool heightIsZ = false);

}  // namespace cadcam::krMeshFactory
