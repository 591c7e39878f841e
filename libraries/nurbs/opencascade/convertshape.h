// From shapes of the modeller to curves and surfaces of ours. Only sources of this room include it.
#pragma once

#include <TopoDS_Shape.hxx>

#include "nurbs/opencascade/cadmodel.h"

namespace kit::exchange {

// Appends everything in the shape. Faces are converted on several threads.
void ConvertShape(const TopoDS_Shape& shape, CadModel& model);

}  // namespace kit::exchange
