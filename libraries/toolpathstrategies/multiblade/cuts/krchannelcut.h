// The cuts that clear a layer's channels.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

// As they are planned.
struct krPlannedCut {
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

// As they are made, between the channel's walls.
struct krChannelCut {
  krPlannedCut plan;
  int channelIndex = 0;
  // Equal for cuts of the same level that may be alike. Empty where a cut is like no other.
  std::optional<krRoughingArea::CutKind> kind{};
  std::shared_ptr<krSlice> slice{};
  std::pair<double, double> reach{};  // along the channel, with what the tool can't reach from its start
  bool isTorn = false;
  // How much higher the tool has to stand at a position. May be empty.
  std::function<double(const krToolPosition&)> getLift{};
};

}  // namespace RotConfSpace
