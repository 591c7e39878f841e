// An ordered list of triangle meshes: the form in which a host passes the surfaces of a job and gets meshes
// back.
//
// The array keeps a copy of each mesh and never changes it, so copies of the array share their meshes.
#pragma once

#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "misc/krautopointer.h"

class KR_EXPORT krMeshArray {
 public:
  using Mesh = cadcam::krTMesh<double>;
  using krConstMeshIterator = std::vector<misc::krAutoPointer<const Mesh>>::const_iterator;

  void AddMesh(const Mesh& mesh);
  // Raises krKRShapeDepotException 2012 for an index that isn't there.
  const Mesh& GetMesh(size_t index) const;
  size_t Size() const { return meshes_.size(); }

  krConstMeshIterator GetBegin() const { return meshes_.begin(); }
  krConstMeshIterator GetEnd() const { return meshes_.end(); }
  krConstMeshIterator begin() const { return meshes_.begin(); }  // for loops over the array
  krConstMeshIterator end() const { return meshes_.end(); }

 private:
  std::vector<misc::krAutoPointer<const Mesh>> meshes_;
};
