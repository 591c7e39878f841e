// One of the equal sectors of a periodic layer. Rays round it go on at its start, as the body does in the
// next sector.
#pragma once

#include "engine/slicer/krlayerdefinition.h"
#include "misc/krautopointer.h"

namespace RotConfSpace {

class krSectorLayerDefinition : public krLayerDefinition {
 public:
  krSectorLayerDefinition(const misc::krAutoPointer<krLayerDefinition>& layer, int sectorCount)
      : layer_(layer), sectorCount_(sectorCount) {}

  cadcam::krFrame3d GetFrame(double u, double v) const override { return layer_->GetFrame(u, v); }
  cadcam::krTPoint3d<double> GetPoint(double u, double v) const override { return layer_->GetPoint(u, v); }
  double GetUDistance(double u0, double u1, double v) const override {
    return layer_->GetUDistance(u0, u1, v);
  }
  bool IsUPeriodic() const override { return true; }
  double GetUMin() const override { return layer_->GetUMin(); }
  double GetUMax() const override {
    return layer_->GetUMin() + (layer_->GetUMax() - layer_->GetUMin()) / sectorCount_;
  }
  double GetVMin() const override { return layer_->GetVMin(); }
  double GetVMax() const override { return layer_->GetVMax(); }
  misc::krstring GetKey() const override { return layer_->GetKey(); }

 private:
  misc::krAutoPointer<krLayerDefinition> layer_;
  int sectorCount_;
};

}  // namespace RotConfSpace
