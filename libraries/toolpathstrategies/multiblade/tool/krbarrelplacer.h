// Where a barrel mill stands along a cut that was made for its ball.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krcut.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

// Several threads may use it at once.
class krBarrelPlacer {
 public:
  // The creator is that of a barrel, and has to outlive the placer. The heights of the cut have to be set.
  krBarrelPlacer(const krCut& cut, const krStaticPosCreator& creator);

  // At a position of the cut or between two of them: with its flank along the blade, and above the hub.
  cc::krStaticPos Place(const krToolPosition& position) const;
  // Up out of everything, but not past other blades: where there is no room, it stays in them.
  void LiftOff(cc::krStaticPos& tool) const;

 private:
  // How much it leans away from the blade, in radians. The more it does, the lower is the place of the flank
  // that touches, and the higher the mill stands. So that it doesn't rise and sink faster than it goes on,
  // this changes slowly.
  struct Lean {
    double height, angle;
  };
  void FindLeans(const krCut& cut);
  krToolPosition::Point GetAxis(const krToolPosition& position) const;
  void LiftOffBlade(const krToolPosition::Point& normal, cc::krStaticPos& tool) const;

  const krStaticPosCreator& creator_;
  std::vector<Lean> leans_;
};

}  // namespace RotConfSpace
