// Thins out meshes.
#pragma once

#include <cstdint>

#include "cadcam/mesh/krtmesh.h"

struct KR_EXPORT krMeshDecimatorIf {
  // Careful measures the distance between both surfaces before it removes a point, the others mostly that
  // from the planes of the old triangles: faster, with more triangles left. Unknown modes are careful.
  enum class MeshDecimationMode : uint32_t { Old, Careful, Fast };

  // Removes points as long as the surface stays within the tolerance. The others stay where they are; borders
  // keep their shape. Corner normals are lost.
  static void Decimate(cadcam::krTMesh<double>& mesh, double tolerance, MeshDecimationMode mode);
};
