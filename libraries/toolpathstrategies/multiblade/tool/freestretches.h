// Where barrels have room. They lie along a blade with all of their flank: where channels are narrow, the
// next blade is in their way, whatever their direction.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/tool/followtool.h"

namespace RotConfSpace {

struct krFreeStretches {
  std::vector<std::vector<krToolStop>> stretches;
  bool hasStart = true, hasEnd = true;  // of the whole way
};
// The parts of a way on which the tool touches nothing but what it cuts. From their new ends it can rise
// along its axis by the height. Shorter ones than that length aren't worth a way down.
krFreeStretches FindFreeStretches(const std::vector<krToolStop>& stops, const krStaticPosRetractor& retractor,
                                  double height, double shortest);

}  // namespace RotConfSpace
