// The point of a triangle in space that is nearest to a given point.
#pragma once

#include "mathdef/krtpoint.h"
#include "platform/os/krexport.h"

namespace cadcam {

struct krTriangleCorners {
  krTPoint3d<double> p0, p1, p2;
};

enum class krTriangleRegion { Vertex0, Vertex1, Vertex2, Edge01, Edge12, Edge20, Face };

// Where on the triangle the nearest point lies. Vertices win over edges, and edges over the face. A triangle
// without an area counts as its longest edge.
KR_EXPORT krTriangleRegion ClassifyPointToTriangle3d(const krTriangleCorners& triangle,
                                                     const krTPoint3d<double>& p);
KR_EXPORT krTPoint3d<double> ClosestPointOnTriangle3d(const krTriangleCorners& triangle,
                                                      const krTPoint3d<double>& p);

}  // namespace cadcam
