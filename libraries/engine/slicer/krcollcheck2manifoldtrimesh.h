// Asks whether a tool collides with triangle meshes, each with its own offset. The witness are the triangles
// that it touches.
#pragma once

#include <vector>

#include "collision/checking/krcollopmeshset.h"
#include "engine/slicer/krcollcheck2manifold.h"
#include "engine/slicer/krlayercells.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

class KR_EXPORT krCollCheck2ManifoldTriMesh : public krCollCheck2Manifold {
 public:
  // The set holds the tool and the meshes. Each thread gets a copy; with one copy only, the manifold serves
  // one thread at a time.
  krCollCheck2ManifoldTriMesh(const misc::krAutoPointer<krLayerDefinition>& layer,
                              const cc::krCollOpMeshSet& meshes, uint32_t threadCount);

  bool Check(double u, double v) override;
  krStretch CheckFrom(double u, double v) override;
  void NarrowDown(double v, double& free, double& colliding, const std::function<bool()>& isShort) override;
  std::optional<krChange> FindChangeNear(double u, double v, bool opens, double uTolerance) override;
  // Looks for all triangles that the tool touches, also after the first.
  bool CheckAndStoreWitness(double u, double v) override;
  // When some of the witness still collide, the others are forgotten. When none does, all stay.
  bool CheckWitness(double u, double v) override;

  void SetWitness(uint64_t witness) override { SetWitnesses({witness}); }
  void SetWitnesses(const std::vector<uint64_t>& witnesses) override;
  // In ascending order.
  void GetWitnesses(std::vector<uint64_t>& witnesses) const override;
  uint64_t GetWitness() const override;

  misc::krstring GetKey() const override;

 private:
  cc::krStaticPos GetPosition(double u, double v) const;
  // The calling thread's set.
  size_t GetIndex() const { return meshes_.size() == 1 ? 0 : misc::GetWorkerNumber(); }

  misc::krAutoPointer<krLayerDefinition> layer_;
  std::vector<cc::krCollOpMeshSet> meshes_;
  std::vector<int64_t> lastTouched_;  // by each thread
  std::unique_ptr<krLayerCells> cells_;
};

}  // namespace RotConfSpace
