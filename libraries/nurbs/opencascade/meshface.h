// Triangles from another modeller, for surfaces that the tessellator gives up on.
#pragma once

#include <array>
#include <cstdint>

#include "nurbs/kit/kitcurveonsurface.h"

namespace kit::exchange {

struct FaceMesh {
  std::vector<ParameterPoint> parameters;
  std::vector<std::array<uint32_t, 3>> triangles;  // counter-clockwise in the parameter plane
};

// Loops are closed polygons of the parameter plane that may repeat their first point: the outline, then the
// holes, each in either direction. Without any the whole surface counts. NotConverging when no mesh comes of
// it, InvalidInput for a tolerance below 1e-7.
KR_EXPORT Result<FaceMesh> MeshFace(const Surface& surface,
                                    std::span<const std::vector<ParameterPoint>> loops, double tolerance);

}  // namespace kit::exchange
