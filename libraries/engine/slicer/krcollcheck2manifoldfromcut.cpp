/*
 * Turns the outlines of a finished space into straight pieces in space and tells whether a point
 * of the layer lies inside the old collisions or near such a piece. The constructor does all the
 * preparation; afterwards only the witnesses change, one slot for each thread. With more than one
 * slot, the calling worker's number must be below the thread count.
 */
#include "engine/slicer/krcollcheck2manifoldfromcut.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/krminsquareddistance.h"
#include "engine/slicer/raystopolylines.h"
#include "misc/settings/krkeyextractor.h"

namespace RotConfSpace {

using cadcam::krMinSquaredDistance::CalculateTo3dLine;
// FindWitness hands on the calculator's segment number as it is, so both marks for nothing found
// must be equal.
static_assert(krCollCheck2ManifoldFromCut::NoWitness == cadcam::kr3dDistCalcPolyLineOpt::kNoSegment);

krCollCheck2ManifoldFromCut::krCollCheck2ManifoldFromCut(const misc::krAutoPointer<krLayerDefinition>& layer,
                                                         const krRotaryConfigurationSpace& space,
                                                         double threshold, double tolerance,
                                                         uint32_t threadCount)
    : layer_(layer), rays_(space.rays, layer->IsUPeriodic()), witnesses_(threadCount, NoWitness) {
  // CheckWitness squares this distance, so a threshold of -2 would otherwise act like 2.
  search_.maxDistance = std::max(threshold, 0.0);
  const double period = layer_->IsUPeriodic() ? layer_->GetUMax() - layer_->GetUMin() : 0;
  for (const std::vector<const krPosition*>& outline : TraceOutlines(*space.rays)) {
    for (const krPosition* position : outline) {
      AddPiece({position->u, position->GetV()},
               {position->u + GetWayToNext(*position, period), position->GetNext().GetV()}, tolerance);
    }
  }
  // The lines go in in the order of pieces_, since CheckWitness uses the segment number as an
  // index there.
  for (const cadcam::kr3dLine<double>& piece : pieces_) calculator_.AddLine(piece);
  calculator_.Init();
}

// Straight on the layer may be round in space: long ways round the part are cut up.
void krCollCheck2ManifoldFromCut::AddPiece(const cadcam::krTPoint2d<double>& from,
                                           const cadcam::krTPoint2d<double>& to, double tolerance) {
  // Doubles the number of steps until the middle of the first one lies within the tolerance of its
  // chord; the others get the same share of the way. A quarter circle of radius 10 with tolerance
  // 0.1 is off by 2.93, 0.76, 0.19 and then 0.05, which gives 8 steps. The doubling ends at 1024.
  constexpr double kMaxSteps = 1000;
  const auto getPoint = [&](double t) {
    return layer_->GetPoint(from.x + (to.x - from.x) * t, from.y + (to.y - from.y) * t);
  };
  double steps = 1;
  for (; steps < kMaxSteps; steps *= 2) {
    const cadcam::kr3dLine<double> first(getPoint(0), getPoint(1 / steps));
    if (CalculateTo3dLine(getPoint(0.5 / steps), first) <= tolerance * tolerance) break;
  }
  for (int i = 0; i < steps; ++i) pieces_.emplace_back(getPoint(i / steps), getPoint((i + 1) / steps));
}

// The rays come first: deep inside an old collision the outlines may be farther away than the
// threshold.
uint64_t krCollCheck2ManifoldFromCut::FindWitness(double u, double v) const {
  if (rays_.Check(u, v)) return CollidedBefore;
  return calculator_.Calculate(layer_->GetPoint(u, v), search_).segment;
}

bool krCollCheck2ManifoldFromCut::CheckWitness(double u, double v) {
  const uint64_t witness = GetWitness();
  // This mark is larger than any index too, so it must be sorted out before the test of the size.
  // NoWitness fails that test and gives false.
  if (witness == CollidedBefore) return rays_.Check(u, v);
  if (witness >= pieces_.size()) return false;
  return CalculateTo3dLine(layer_->GetPoint(u, v), pieces_[witness]) <
         search_.maxDistance * search_.maxDistance;
}

void krCollCheck2ManifoldFromCut::GetWitnesses(std::vector<uint64_t>& witnesses) const {
  witnesses.clear();
  if (GetWitness() != NoWitness) witnesses.push_back(GetWitness());
}

misc::krstring krCollCheck2ManifoldFromCut::GetKey() const {
  misc::krKeyExtractor key;
  key.SaveWideString(layer_->GetKey());
  key << search_.maxDistance;
  // The tolerance shows in where the pieces start, so it isn't saved itself.
  for (const cadcam::kr3dLine<double>& piece : pieces_) {
    const auto start = piece.GetStartPoint();
    key << start.x << start.y << start.z;
  }
  return key.GetKey();
}

}  // namespace RotConfSpace
