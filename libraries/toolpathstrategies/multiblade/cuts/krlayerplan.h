// What a layer is to cut, before tilting takes anything out of it.
#pragma once

#include <memory>
#include <vector>

#include "misc/krautopointer.h"
#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

class krToolPositionCreator;

// What a barrel mill is to touch along a stretch of a cut.
struct krBarrelContact {
  krToolPosition::Point point;
  double length;
  krToolPosition::Point normal, up;  // off the blade, and away from the hub
};

struct krLayerPlan {
  struct Channel {
    std::shared_ptr<const krRoughingArea> area;
    misc::krAutoPointer<krToolPositionCreator> creator;  // of the layer that its slices lie on
  };

  double length = 0;  // what krImpellerLayer::MeasureLength would give if nothing was taken out
  std::vector<Channel> channels;
  krBallWays ways;                        // round the blades
  std::vector<krBarrelContact> contacts;  // of barrels, which have no ways

  // Of other cuts that belong to the layer.
  void Append(const krLayerPlan& other);
};

}  // namespace RotConfSpace
