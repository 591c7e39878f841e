// Slices a layer a second time, at a distance from what the first time found to collide.
#pragma once

#include <vector>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "engine/slicer/krcollcheck2manifold.h"
#include "engine/slicer/krlayerdefinition.h"
#include "engine/slicer/krraylistchecker.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

// A place collides where it did before, and wherever its point on the layer lies nearer to the old outlines
// than the threshold. The witness is the nearest piece of an outline.
class KR_EXPORT krCollCheck2ManifoldFromCut : public krCollCheck2Manifold {
 public:
  static constexpr uint64_t CollidedBefore = NoWitness - 1;  // the witness where the rays decide

  // The tolerance is how far the straight pieces may lie beside the true outlines on the layer. With a thread
  // count of 1 the manifold serves one thread at a time.
  krCollCheck2ManifoldFromCut(const misc::krAutoPointer<krLayerDefinition>& layer,
                              const krRotaryConfigurationSpace& space, double threshold, double tolerance,
                              uint32_t threadCount);

  bool Check(double u, double v) override { return FindWitness(u, v) != NoWitness; }
  bool CheckAndStoreWitness(double u, double v) override {
    SetWitness(FindWitness(u, v));
    return GetWitness() != NoWitness;
  }
  bool CheckWitness(double u, double v) override;

  void SetWitness(uint64_t witness) override { witnesses_[GetIndex()] = witness; }
  // Only the first one counts.
  void SetWitnesses(const std::vector<uint64_t>& witnesses) override {
    SetWitness(witnesses.empty() ? NoWitness : witnesses.front());
  }
  void GetWitnesses(std::vector<uint64_t>& witnesses) const override;
  uint64_t GetWitness() const override { return witnesses_[GetIndex()]; }

  misc::krstring GetKey() const override;

 private:
  void AddPiece(const cadcam::krTPoint2d<double>& from, const cadcam::krTPoint2d<double>& to,
                double tolerance);
  uint64_t FindWitness(double u, double v) const;
  // The calling thread's.
  size_t GetIndex() const { return witnesses_.size() == 1 ? 0 : misc::GetWorkerNumber(); }

  misc::krAutoPointer<krLayerDefinition> layer_;
  krRayListChecker rays_;
  std::vector<cadcam::kr3dLine<double>> pieces_;
  cadcam::kr3dDistCalcPolyLineOpt calculator_;
  cadcam::krSegmentSearch search_;  // up to the threshold
  std::vector<uint64_t> witnesses_;
};

}  // namespace RotConfSpace
