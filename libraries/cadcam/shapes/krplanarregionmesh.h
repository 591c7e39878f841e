// Flat meshes of planar regions.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/mesh/krtmesh.h"

namespace cadcam {

// Plane 0 puts a point (x, y) at (x, y, height), plane 1 at (x, height, y) and plane 2 at (height, x, y).
krTPoint3d<double> PutInPlane(const krTPoint2d<double>& p, double height, int plane);

// The region bounded by the first polyline, with the others as holes, as TriangulatePolygonWithHoles cuts it
// (triangulateregion.h). Normals point along the remaining axis for planes 0 and 2 and against it for
// plane 1, or the other way when reversed.
KR_EXPORT misc::krAutoPointer<krTMesh<double>> CreatePolygonWithHolesMesh(
    const std::vector<kr2dPolyLine<double>>& region, double height,
    const measures::krUnitsFactory::Units& units, bool isReversed, int plane);

// The same for any closed polylines: from outside in, every second one is a hole. Polylines that cross
// themselves or each other raise, and to validate is to refuse also those that only touch themselves.
KR_EXPORT misc::krAutoPointer<krTMesh<double>> CreateClosedPolyLinesMesh(
    const std::vector<kr2dPolyLine<double>>& polylines, double height,
    const measures::krUnitsFactory::Units& units, bool isReversed, int plane, bool validate = true);

}  // namespace cadcam
