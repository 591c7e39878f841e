// Where the tool begins and ceases to collide along one ray.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/slicer/krslicerparams.h"

namespace RotConfSpace {

struct krRayEnd {
  double u;
  bool opens;  // the tool collides towards larger u
  uint64_t witness = krCollCheck2Manifold::NoWitness;
};

// Many threads ask one probe at once.
class krRayProbe {
 public:
  virtual ~krRayProbe() = default;

  virtual bool Collides(double u, double v) = 0;
  // The changes from u = from to u = to, rising. The hints are places worth a look.
  virtual std::vector<krRayEnd> FindEnds(double v, double from, double to,
                                         const std::vector<double>& hints) = 0;
};

// Asks a manifold, which only answers for single places: what lies between two of them is not seen.
class KR_EXPORT krManifoldRayProbe : public krRayProbe {
 public:
  // The parameters must be complete and outlive the probe.
  explicit krManifoldRayProbe(const krSlicerParams& params) : params_(params) {}

  bool Collides(double u, double v) override { return params_.collCheck->Check(u, v); }
  std::vector<krRayEnd> FindEnds(double v, double from, double to, const std::vector<double>& hints) override;

 private:
  krRayEnd Bisect(double v, double free, double colliding);

  const krSlicerParams& params_;
};

}  // namespace RotConfSpace
