/*
 * Only ever appends meshes, so the index of one stays the same when others are added later.
 */
#include "cadcam/mesh/krmesharray.h"

#include "misc/krkrshapedepotexception.h"

void krMeshArray::AddMesh(const Mesh& mesh) {
  meshes_.push_back(misc::MakeAutoPointer<const Mesh>(mesh));
}

const krMeshArray::Mesh& krMeshArray::GetMesh(size_t index) const {
  if (index >= meshes_.size()) throw krKRShapeDepotException(2012);
  return *meshes_[index];
}
