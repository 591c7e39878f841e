// From shapes of the modeller to curves and surfaces of ours. Only sources of this room include it.
#pragma once

#include <TopoDS_Shape.hxx>

#include "nurbs/opencascade/cadmodel.h"

namespace kit::exchange {

// Appends everything in the shape, and returns the number of its control points. Faces are converted on
// several threads. Raises Standard_Failure for more points than these: copies in an assembly hardly take any
// memory before.
size_t ConvertShape(const TopoDS_Shape& shape, CadModel& model, size_t mostPoints = SIZE_MAX);

}  // namespace kit::exchange
