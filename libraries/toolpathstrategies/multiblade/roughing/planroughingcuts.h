// Which cuts clear a channel, and in which order.
#pragma once

#include <cstdint>
#include <vector>

#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

struct krRoughingCut {
  // Levels between this layer and the one above are cut first. Final cuts run along a wall.
  enum class Kind { ShiftedLevel = 1, MainLevel, FinalFirstWall, FinalSecondWall };

  double place = 0;  // across the channel, 0 to 1; others may lie beyond the walls, where there is no cut
  double level = 0;  // from 0, this layer, towards 1, the one above
  Kind kind = Kind::MainLevel;
  bool isSecondArea = false;  // of the two directions of the channel
  int passIndex = 0;          // 1 for the way back through a channel that can't be cut from end to end
  int index = 0;              // in its run
  int number = 0;             // in the channel

  bool IsFinal() const { return kind >= Kind::FinalFirstWall; }
};

struct krRoughingLayer {
  double height = 0;             // to the layer above
  bool isFinalCutLayer = false;  // made for final cuts only
};

// The second direction starts at the leading edge. The first cut takes the start side, which is changed to
// that of the next channel's. A channel without a number of cuts raises.
std::vector<krRoughingCut> PlanRoughingCuts(const kr5axParams& params, const krRoughingArea& area,
                                            const krRoughingLayer& layer, bool& startSide);

}  // namespace RotConfSpace
