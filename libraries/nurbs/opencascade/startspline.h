// Edges along closed splines that begin elsewhere. Only sources of this room include it.
#pragma once

#include <TopoDS_Shape.hxx>

namespace kit::exchange {

inline constexpr double kHair = 1e-3;  // mm: what is no farther apart is the same

// Closed splines go on past their start for the modeller, but it can't cut them there. Each edge of the shape
// that runs across the start of its spline gets a copy that begins where the edge does. Where that is no
// farther than a hair from the start the edge begins at the start, and parameter curves in the file still
// fit.
void StartSplinesAtEdges(const TopoDS_Shape& shape);

}  // namespace kit::exchange
