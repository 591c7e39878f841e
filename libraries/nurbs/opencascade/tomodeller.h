// From curves and surfaces of ours to those of the modeller. Only sources of this room include it. All raise
// Standard_Failure for what the modeller refuses.
#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <TopoDS_Face.hxx>

#include "nurbs/kit/kitsurface.h"

namespace kit::exchange {

Handle(Geom_Surface) ToModeller(const Surface& surface);
Handle(Geom_Curve) ToModeller(const Curve& curve);
Handle(Geom2d_Curve) ToModeller2d(const Curve& curve);

// A face whose borders are curves of the parameter plane: the outline and the holes, in either direction.
// Without any the whole surface counts.
TopoDS_Face MakeFace(const Surface& surface, std::span<const Curve> loops);

}  // namespace kit::exchange
