/*
 * Answers questions about a ray by checking the tool at places taken from the layer's frames. Each
 * worker has its own copy of the operation, made in advance, so that no two share one. FindEnds
 * turns one check of a straight move into the ends of the colliding stretches.
 */
#include "engine/slicer/krstraightrayprobe.h"

#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

krStraightRayProbe::krStraightRayProbe(const misc::krAutoPointer<krLayerDefinition>& layer,
                                       const cc::CollOperation& operation,
                                       const cc::krCollOpToolParams& offsets)
    : layer_(layer), offsets_(offsets) {
  cc::CollOperation first = operation;
  first.HasExtenderFlag(offsets);  // builds the grown tool, which the copies share
  operations_.assign(krOpenMPParams::GetWorkerCount(), first);
}

cc::krStaticPos krStraightRayProbe::GetPosition(double u, double v) const {
  const cadcam::krFrame3d frame = layer_->GetFrame(u, v);
  return {frame.GetOrigin(), frame.GetMainAxis(), frame.GetReferenceAxis()};
}

cc::CollOperation& krStraightRayProbe::GetOperation() {
  return operations_[misc::GetWorkerNumber()];
}

bool krStraightRayProbe::Collides(double u, double v) {
  return GetOperation().CheckPosition(GetPosition(u, v), offsets_);
}

std::vector<krRayEnd> krStraightRayProbe::FindEnds(double v, double from, double to,
                                                   const std::vector<double>&) {
  // Times are shares of the way, in turn where a collision begins and where it ends: from 10 to
  // 30, times of 0.25 and 0.5 give a beginning at 15 and an end at 20.
  const std::vector<double> times =
      GetOperation().GetCheckInfo({GetPosition(from, v), GetPosition(to, v)}, offsets_);
  std::vector<krRayEnd> ends;
  for (size_t i = 0; i < times.size(); ++i) ends.push_back({from + (to - from) * times[i], i % 2 == 0});
  return ends;
}

}  // namespace RotConfSpace
