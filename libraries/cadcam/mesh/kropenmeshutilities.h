// Reads half-edge meshes of OpenMesh. The mesh type is a template argument, so that this header stays light.
#pragma once

#include "mathdef/krtpoint.h"
#include "misc/krexception.h"

namespace OpenMeshUtils {

struct krOpenMeshUtilities {
  // The vertex in double precision. A handle that the mesh doesn't have raises.
  template <class Mesh>
  static cadcam::krTPoint3d<double> ToCadcamPoint(const Mesh& mesh, typename Mesh::VertexHandle vertex) {
    if (!mesh.is_valid_handle(vertex)) {
      throw misc::krException(0, L"OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint: Invalid vertex handle");
    }
    const auto& p = mesh.point(vertex);
    return {p[0], p[1], p[2]};
  }
};

}  // namespace OpenMeshUtils
