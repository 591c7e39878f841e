/*
 * Stores each pair in two splines, one for each direction of lookup, and takes the last way added
 * as the length.
 */
#include "toolpathstrategies/multiblade/tilting/krtipway.h"

namespace RotConfSpace {

void krTipWay::Add(double part, double way) {
  ways_.Insert(part, way);
  parts_.Insert(way, part);
  length_ = way;
}

krTipWay krTipWay::GetMean(const krTipWay& a, const krTipWay& b) {
  krTipWay mean;
  for (const auto& [part, way, slope] : a.ways_.GetElements()) mean.Add(part, (way + b.GetWay(part)) / 2);
  return mean;
}

}  // namespace RotConfSpace
