// What a job leaves uncut, as its steps find it, and what the user hears of that.
//
// That blades stay uncut is told where it is found: in layers/krimpellermultilayercreator.cpp, for cuts with
// the tool's side in layers/krswarfways.cpp.
#pragma once

#include <optional>
#include <vector>

#include "engine/link/krplannedstock.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/tool/krbarrelrests.h"

namespace RotConfSpace {

struct krLeftovers {
  using Place = std::optional<krPlannedStock::Point>;

  // Of jobs that avoid incomplete layers, the first of those; or one in front of all that meet a blade.
  enum class LastLayer { Last, BeforeIncomplete, BeforeBlades };
  LastLayer lastLayer = LastLayer::Last;
  bool isAll = false;              // the toolpath is empty
  bool isInChannels = false;       // where the tool has no room
  bool isAnyChannelEmpty = false;  // the tool has reached nothing in it
  bool isOtherEndOpen = false;     // of channels, from which cuts would reach some of that
  double belowFlatTip = 0;         // how much a tip that stands on its edge leaves there
  krBarrelRests::Rest besideBarrel{};
  bool hasEnclosedCuts = false;  // to which the tool finds no way
  bool hasShortenedCuts = false;
  bool isInWay = false;      // of shank or holder, at feed
  bool isAboveTips = false;  // of the blades: finishing tools run into it
  // Cuts that go on so far clear it; 0 where nothing stands, or where the job's go on as far.
  double beyondLeadingEdge = 0, beyondTrailingEdge = 0;

  // For each of them a place where something stands, as far as one is known.
  Place inChannels, belowTip, offWays, inWay, aboveTips;

  // What was planned on layers that have lost some of it. Lower layers may take it.
  std::vector<krPlannedStock::Sample> doubtful{};

  // Each kind of them has its own text.
  void WarnUser(const kr5axParams& params) const;
};

}  // namespace RotConfSpace
