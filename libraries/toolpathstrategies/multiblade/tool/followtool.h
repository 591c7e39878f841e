#pragma once

#include <functional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krcut.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

struct krToolStop {
  std::shared_ptr<krToolPosition> position;
  cc::krStaticPos tool;
  bool isOnLeap = false;  // between two places that the tool touches
};

// Where the tool stands along a cut. Cuts are made for balls: where the hub bends or a wall leans, flat tips
// leave the straight way between their positions. With a retractor there are as many stops as it asks for,
// and several threads place the tool. Where the tool leaps from one place to another it goes straight on, and
// is kept off what lies there: by the retractor, unless something else is given. Between positions that were
// followed before nothing is looked at again. Places from which nothing keeps the tool off may be skipped: it
// would have thousands of stops there.
using krPlaceTool = std::function<cc::krStaticPos(const krToolPosition&)>;
using krKeepToolOff = std::function<void(const krToolPosition&, cc::krStaticPos&)>;
std::vector<krToolStop> FollowTool(const krCut& cut, krStaticPosRetractor* retractor,
                                   const krPlaceTool& placeTool, const krKeepToolOff& keepOff = {},
                                   bool skipsBlockedPlaces = false);

}  // namespace RotConfSpace
