// Triangles that follow a trimmed surface.
#pragma once

#include <array>

#include "nurbs/tessellation/regioncutter.h"

namespace lattix {

struct SurfaceMesh {
  std::vector<kit::ParameterPoint> parameters;  // of each point
  std::vector<kit::Point> points;
  // Counter-clockwise in the parameter plane, so that normals point along Su x Sv.
  std::vector<std::array<uint32_t, 3>> triangles;
  std::vector<std::vector<uint32_t>> loops;  // the border, with the surface on its left
};

// What triangles are made from. Loops may get more points between theirs before that.
struct SurfacePlan {
  ParameterLoops loops;
  SurfaceGrid grid;
};

// Loops run in either direction and may repeat their first point; the first one is the outline, the others
// are holes. Without any the whole surface counts. Where loops cross, only what lies inside the outline and
// outside all holes is left. Raises krPyxMesherAdaptersException: 9503 for a tolerance below 1e-7, 9508 when
// there is nothing left.
SurfacePlan PlanTriangles(const kit::Surface& surface, const ParameterLoops& loops,
                          const GridSettings& settings);
SurfaceMesh MakeTriangles(const kit::Surface& surface, const SurfacePlan& plan);
// Whether the triangles fill the loops. They leave out what can't be cut into triangles.
bool IsComplete(const SurfaceMesh& mesh);

// Both in one; raises 9503 for a mesh that isn't complete.
SurfaceMesh TessellateSurface(const kit::Surface& surface, const ParameterLoops& loops,
                              const GridSettings& settings);

}  // namespace lattix
