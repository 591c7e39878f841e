// Where the tool's tip stands at a position of a cut.
#pragma once

#include <optional>
#include <vector>

#include "collision/checking/colloptmesh.h"
#include "collision/checking/krtoolmanager.h"
#include "collision/primitives/krdynamicpos.h"
#include "misc/krautopointer.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tool/krbarrelflank.h"

namespace RotConfSpace {

// A mesh that a tool is moved out of.
struct krToolObstacle {
  misc::krAutoPointer<const cc::CollOptMesh> mesh;
  cc::krCollToolPointer tool;  // grown by what it keeps away

  // How far along the direction the tool is free.
  double GetWayOut(const cc::krStaticPos& position, const krToolPosition::Point& direction) const;
};

class krBladeApproach;

// Moves a tool from its layer towards the next one. The level runs from 0, this layer, to 1, the next.
// Several threads may use it at once.
class krStaticPosRetractor {
 public:
  virtual ~krStaticPosRetractor() = default;
  virtual void Retract(double level, cc::krStaticPos& position) = 0;
  // The same for a tool that is to stand on its layer: from a wall in its way it goes aside, to larger or to
  // smaller angles about the part, rather than to stay above.
  virtual void RetractAside(double level, bool /*toLargerAngles*/, cc::krStaticPos& position) {
    Retract(level, position);
  }
  // Up out of surfaces that cuts leave to the whole tool.
  virtual void LiftOff(cc::krStaticPos& position) = 0;
  // Whether the tool is free all the way between two places, but for the accuracy's tolerance. Only where it
  // leaps may its layer be in the way, too.
  virtual bool IsWayFree(const cc::krDynamicPos& way, bool isLeap) const = 0;
  // For a way that was turned from another sector: whether the tool passes here as it does there.
  virtual bool PassesAlike(const cc::krDynamicPos& /*way*/, const cc::krDynamicPos& /*there*/,
                           bool /*isLeap*/) const {
    return true;
  }
  // How far apart places of the tool may lie, and how far it may pass beside those between them.
  struct Accuracy {
    double longestStep, tolerance;
  };
  virtual Accuracy GetAccuracy() const = 0;
  // Balls stand by themselves wherever the hub is plain: they need no places there but those of their cut.
  virtual bool IsForBalls() const { return false; }
  virtual bool IsHubPlain(const cc::krDynamicPos&) const { return false; }
};

struct krStaticPosCreator {
  misc::krAutoPointer<krStaticPosRetractor> retractor;  // may be empty
  double toolCenterToTipDist = 0;
  std::optional<krBarrelFlank> barrel;       // of barrel mills, as are the next three
  std::vector<krToolObstacle> besideBarrel;  // blades and fillets
  std::vector<krToolObstacle> belowBarrel;   // the hub
  std::optional<krToolPositionCreator::AxisLimit> axisLimit;
  misc::krAutoPointer<krBladeApproach> bladeApproach;  // of tools with a flat tip
  int sectorCount = 1;  // see krSectors: in so many, such a tip stands alike on cuts that are alike
  double sameDirection = kSameDirection;  // within which tools lean alike there, in radians

  cc::krStaticPos CreateStaticPos(double level, const krToolPosition& position) const;
};

// The tool's tip on the layer itself. A zero tool direction raises 2189.
cc::krStaticPos CreateToolTipFrame(const krStaticPosCreator& creator, const krToolPosition& position);

}  // namespace RotConfSpace
