// Volume and area of an imported model.
#pragma once

#include "nurbs/opencascade/cadmodel.h"
#include "nurbs/tessellation/joinedsurfaces.h"

// In the file's unit; by the triangles between faces that share their borders.
struct Measures {
  double volume = 0, area = 0;
};
// Faces, surfaces and meshes share one index, by which each mesh finds the isReversed of its face.
inline Measures Measure(const kit::exchange::CadModel& model, double tolerance) {
  std::vector<lattix::TrimmedSurface> surfaces;
  for (const kit::exchange::ModelFace& face : model.faces) {
    lattix::ParameterLoops loops;
    for (const kit::Curve& loop : face.loops) {
      loops.push_back(kit::FollowCurveOnSurface(face.surface, loop, tolerance).value);
    }
    surfaces.push_back({face.surface, loops});
  }
  const std::vector<lattix::SurfaceMesh> meshes = lattix::TessellateJoined(surfaces, {tolerance});
  Measures result;
  for (size_t i = 0; i < meshes.size(); ++i) {
    for (const auto& t : meshes[i].triangles) {
      const kit::Point &a = meshes[i].points[t[0]], &b = meshes[i].points[t[1]], &c = meshes[i].points[t[2]];
      const kit::Point normal = (b - a).Cross(c - a);
      result.area += 0.5 * normal.Length();
      // Signed volume of the tetrahedron from the origin to the triangle: (1,0,0), (0,1,0),
      // (0,0,1) have the normal (1,1,1) and add 1/6. The sum is a volume only where the faces
      // close up; the area needs no such thing.
      result.volume += (model.faces[i].isReversed ? -1 : 1) * a.Dot(normal) / 6;
    }
  }
  return result;
}
