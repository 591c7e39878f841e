// Which mesh a triangle belongs to, where the triangles of several meshes are numbered through.
#pragma once

#include <cstdint>
#include <iterator>
#include <map>

#include "misc/krexception.h"

namespace RotConfSpace {

class KR_EXPORT krMeshMapper {
 public:
  // The number of the mesh's first triangle. A mesh or a number that is known already keeps its first
  // partner.
  void AddMesh(uint32_t meshId, uint64_t firstTriangle) {
    firstTriangles_.emplace(meshId, firstTriangle);
    meshIds_.emplace(firstTriangle, meshId);
  }

  // The last mesh that doesn't begin after the triangle; without one it raises.
  uint32_t GetMeshId(uint64_t triangle) const {
    const auto next = meshIds_.upper_bound(triangle);
    if (next == meshIds_.begin()) throw misc::krException(0, L"krMeshMapper: index out of range");
    return std::prev(next)->second;
  }
  // Raises for a mesh that isn't known.
  uint64_t GetFirstTriangle(uint32_t meshId) const {
    const auto found = firstTriangles_.find(meshId);
    if (found == firstTriangles_.end()) throw misc::krException(0, L"krMeshMapper: MeshID not found");
    return found->second;
  }

 private:
  std::map<uint32_t, uint64_t> firstTriangles_;
  std::map<uint64_t, uint32_t> meshIds_;
};

}  // namespace RotConfSpace
