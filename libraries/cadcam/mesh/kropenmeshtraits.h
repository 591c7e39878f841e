// What vertices, half-edges, edges and faces of krOpenMesh carry.
#pragma once

#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>

#include "cadcam/mesh/kropenmesh.h"

// Besides normals, gives each kind of element status flags, which OpenMesh needs for deleting, and
// half-edges their predecessor, so that stepping back needs no walk around the face.
struct MeshTraits : OpenMesh::DefaultTraits {
  VertexAttributes(OpenMesh::Attributes::Normal | OpenMesh::Attributes::Status);
  HalfedgeAttributes(OpenMesh::Attributes::PrevHalfedge | OpenMesh::Attributes::Status);
  EdgeAttributes(OpenMesh::Attributes::Status);
  FaceAttributes(OpenMesh::Attributes::Normal | OpenMesh::Attributes::Status);
};
