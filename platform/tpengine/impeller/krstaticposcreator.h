// Where the tool's tip stands at a position of a cut.
#pragma once

#include "collision/checking/krcollopparams.h"
#include "collision/primitives/krdynamicpos.h"
#include "misc/krautopointer.h"
#include "platform/tpengine/impeller/krtoolposition.h"

namespace cc {
class CollOperation;
}

namespace RotConfSpace {

// Moves a tool from its layer towards the next one. The level runs from 0, this layer, to 1, the next.
class krStaticPosRetractor {
 public:
  virtual ~krStaticPosRetractor() = default;
  virtual void Retract(double level, cc::krStaticPos& position) = 0;
  // Up out of surfaces that cuts leave to the whole tool.
  virtual void LiftOff(cc::krStaticPos& position) = 0;
  // How far apart places of the tool may lie, and how far it may pass beside those between them.
  struct Accuracy {
    double longestStep, tolerance;
  };
  virtual Accuracy GetAccuracy() const = 0;
};

struct krStaticPosCreator {
  misc::krAutoPointer<krStaticPosRetractor> retractor;  // may be empty
  double toolCenterToTipDist = 0;
  // Barrel tools are lifted off the blades by this check; empty for other tools.
  misc::krAutoPointer<cc::CollOperation> barrelCheck;
  cc::krCollOpToolParams barrelOffsets;

  cc::krStaticPos CreateStaticPos(double level, const krToolPosition& position) const;
};

// The tool's tip on the layer itself. A zero tool direction raises 2189.
cc::krStaticPos CreateToolTipFrame(const krStaticPosCreator& creator, const krToolPosition& position);

}  // namespace RotConfSpace
