#include "toolpathstrategies/multiblade/tilting/krtipway.h"

namespace RotConfSpace {

void krTipWay::Add(double part, double way) {
  ways_.Insert(part, way);
  parts_.Insert(way, part);
  length_ = way;
}

}  // namespace RotConfSpace
