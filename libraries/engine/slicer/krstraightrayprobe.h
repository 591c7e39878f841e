// Rays of a flat layer on which the tool keeps its axis: one straight move each, whose collisions are exact.
#pragma once

#include "collision/checking/colloperation.h"
#include "engine/slicer/krrayprobe.h"

namespace RotConfSpace {

class KR_EXPORT krStraightRayProbe : public krRayProbe {
 public:
  // The operation has its tool; the offsets are those of every check.
  krStraightRayProbe(const misc::krAutoPointer<krLayerDefinition>& layer, const cc::CollOperation& operation,
                     const cc::krCollOpToolParams& offsets);

  bool Collides(double u, double v) override;
  // With the ends of the ray where the tool collides there.
  std::vector<krRayEnd> FindEnds(double v, double from, double to, const std::vector<double>& hints) override;

 private:
  cc::krStaticPos GetPosition(double u, double v) const;
  cc::CollOperation& GetOperation();

  const misc::krAutoPointer<krLayerDefinition> layer_;
  const cc::krCollOpToolParams offsets_;
  std::vector<cc::CollOperation> operations_;  // one for each worker
};

}  // namespace RotConfSpace
