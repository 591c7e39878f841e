// How thick a barrel mill may be to lie along a blade beside the next one.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

class krBarrelRoom {
 public:
  // Both must outlive it. The blade that the mill touches may stand into it as deep as the tolerance.
  krBarrelRoom(const krStaticPosCreator& tool, const krContactAndNormalFinder& blades, double tolerance)
      : tool_(tool), blades_(blades), flank_(*tool.barrel), tolerance_(tolerance) {}

  // Of mills with the same profile and corner, up to the width of this one, in the best of many directions. 0
  // where in all of them something else than the next blade is in its way, or the axis has its limits.
  double FindWidth(const krBarrelContact& place) const;

 private:
  enum class Room { Free, BesideNextBlade, None };
  Room GetRoom(const krBarrelFlank& flank, const krBarrelContact& place, const cc::krStaticPos& mill) const;
  bool IsAllowed(const krBarrelContact& place, cc::krStaticPos mill) const;

  const krStaticPosCreator& tool_;
  const krContactAndNormalFinder& blades_;
  krBarrelFlank flank_;
  double tolerance_;
};

}  // namespace RotConfSpace
