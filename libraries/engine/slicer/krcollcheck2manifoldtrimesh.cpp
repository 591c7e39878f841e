#include "engine/slicer/krcollcheck2manifoldtrimesh.h"

#include "misc/settings/krkeyextractor.h"

namespace RotConfSpace {

krCollCheck2ManifoldTriMesh::krCollCheck2ManifoldTriMesh(const misc::krAutoPointer<krLayerDefinition>& layer,
                                                         const cc::krCollOpMeshSet& meshes,
                                                         uint32_t threadCount)
    : layer_(layer),
      meshes_(threadCount, meshes),
      lastTouched_(threadCount, -1),
      cells_(krLayerCells::Create(layer, meshes)) {}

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

// What is near the whole way is near all places on it, and fewer triangles each time.
void krCollCheck2ManifoldTriMesh::NarrowDown(double v, double& free, double& colliding,
                                             const std::function<bool()>& isShort) {
  if (!cells_) return krCollCheck2Manifold::NarrowDown(v, free, colliding, isShort);
  const cc::krCollOpMeshSet& meshes = meshes_[GetIndex()];
  const double height = *meshes.GetBallHeight(), middle = 0.5 * (free + colliding);
  double reach =
      layer_->GetSpread({std::min(free, colliding), std::max(free, colliding), v, v}, height) * (1 + 1e-6);
  const cc::krStaticPos place = GetPosition(middle, v);
  cc::krCollOpMeshSet::Triangles near = meshes.FindNear(place.point + place.axis * height, reach);
  HalveWay(free, colliding, isShort, [&](double u) {
    const bool collides = meshes.CheckNear(GetPosition(u, v), reach, near);
    reach /= 2;
    return collides;
  });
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
