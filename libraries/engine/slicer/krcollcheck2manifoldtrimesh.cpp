#include "engine/slicer/krcollcheck2manifoldtrimesh.h"

#include "misc/settings/krkeyextractor.h"

namespace RotConfSpace {

krCollCheck2ManifoldTriMesh::krCollCheck2ManifoldTriMesh(const misc::krAutoPointer<krLayerDefinition>& layer,
                                                         const cc::krCollOpMeshSet& meshes,
                                                         uint32_t threadCount)
    : layer_(layer), meshes_(threadCount, meshes), lastTouched_(threadCount, -1), cells_(krLayerCells::Create(layer, meshes)) {}

cc::krStaticPos krCollCheck2ManifoldTriMesh::GetPosition(double u, double v) const {
  const cadcam::krFrame3d frame = layer_->GetFrame(u, v);
  return {frame.GetOrigin(), frame.GetMainAxis(), frame.GetReferenceAxis()};
}

bool krCollCheck2ManifoldTriMesh::Check(double u, double v) {
  return meshes_[GetIndex()].CheckPosition(GetPosition(u, v), lastTouched_[GetIndex()]);
}

krCollCheck2Manifold::krStretch krCollCheck2ManifoldTriMesh::CheckFrom(double u, double v) {
  const std::optional<krStretch> stretch = cells_ ? cells_->Find(u, v) : std::nullopt;
  return stretch ? *stretch : krStretch{Check(u, v), u};
}

bool krCollCheck2ManifoldTriMesh::CheckAndStoreWitness(double u, double v) {
  return meshes_[GetIndex()].CheckPositionParts(GetPosition(u, v));
}

bool krCollCheck2ManifoldTriMesh::CheckWitness(double u, double v) {
  return meshes_[GetIndex()].CollectCollisions(GetPosition(u, v));
}

void krCollCheck2ManifoldTriMesh::SetWitnesses(const std::vector<uint64_t>& witnesses) {
  meshes_[GetIndex()].SetCollidingTriangles(witnesses);
}

void krCollCheck2ManifoldTriMesh::GetWitnesses(std::vector<uint64_t>& witnesses) const {
  witnesses = meshes_[GetIndex()].GetCollidingTriangles();
}

uint64_t krCollCheck2ManifoldTriMesh::GetWitness() const {
  const std::vector<uint64_t>& triangles = meshes_[GetIndex()].GetCollidingTriangles();
  return triangles.empty() ? NoWitness : triangles.front();
}

misc::krstring krCollCheck2ManifoldTriMesh::GetKey() const {
  misc::krKeyExtractor key;
  if (layer_) key.SaveWideString(layer_->GetKey());
  key.SaveWideString(meshes_[GetIndex()].GetCacheKey());
  return key.GetKey();
}

}  // namespace RotConfSpace
