// Parameter curves that leave their edge. Only sources of this room include it.
#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

namespace kit::exchange {

// Of a face: the edges whose spline in the parameter plane runs back, or lies farther beside them than
// the tolerance (mm), if only on a short stretch. Seams are left out.
std::vector<TopoDS_Edge> FindStrayCurves(const TopoDS_Face& face, double tolerance);

}  // namespace kit::exchange
