// Cuts meshes into the surfaces that they are made of.
#pragma once

#include <optional>

#include "cadcam/mesh/mergeboundarypolylines.h"
#include "meshtools/krmeshes.h"

namespace meshtools {

// One mesh for each region of triangles that are joined by edges and, if an angle is given, bend by no more
// than that. A mesh that is slit from its border up to a corner is cut there too: along the one or two edges
// that go on straight from the end of the slit to another corner of the border.
//
// Regions have the units of their mesh. Borders with segments too short for a direction raise 2189.
KR_EXPORT krMeshes SplitMeshesIntoSmoothRegions(const krMeshes& meshes,
                                                std::optional<double> maxNormalAngleDegrees = std::nullopt);

// The same, and cut where surfaces bend more tightly than that radius, however finely they are meshed: facets
// that turn by more than one degree belong together only if they are wide enough.
krMeshes SplitMeshesAtRounds(const krMeshes& meshes, double maxNormalAngleDegrees, double smallestRadius);

// A region that may bend at will, with its borders: closed lines that repeat their first point at the end.
struct krSurfacePatch {
  krMeshPointer mesh;
  std::vector<cadcam::krPointList> borders;
};
std::vector<krSurfacePatch> SplitMeshesIntoPatches(const krMeshes& meshes);

// Only the borders, without the work of making the regions.
std::vector<cadcam::krPointList> FindBordersOfSmoothRegions(const krMeshes& meshes,
                                                            double maxNormalAngleDegrees);

}  // namespace meshtools
