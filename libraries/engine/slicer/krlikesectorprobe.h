// Looks at one sector of a body that nearly repeats itself, and finds the others' ends beside its own.
#pragma once

#include "engine/slicer/krrayprobe.h"

namespace RotConfSpace {

class krLikeSectorProbe : public krManifoldRayProbe {
 public:
  // The parameters must be complete and outlive the probe.
  explicit krLikeSectorProbe(const krSlicerParams& params);

  bool Collides(double u, double v) override { return params_.collCheck->CheckFrom(u, v).collides; }
  std::vector<krRayEnd> FindEnds(double v, double from, double to, const std::vector<double>& hints) override;

 protected:
  std::optional<krRayEnd> FindEndNear(double u, double v, bool opens) override;

 private:
  std::optional<std::vector<krRayEnd>> RepeatEnds(double v, const std::vector<krRayEnd>& sectorEnds);

  const krSlicerParams& params_;
  const krSlicerParams sectorParams_;
  krManifoldRayProbe sector_;
};

}  // namespace RotConfSpace
