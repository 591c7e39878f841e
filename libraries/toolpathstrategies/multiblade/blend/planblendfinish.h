// Where the cuts lie that finish the corner between a blade and the hub.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "cadcam/geometry/kr3dpolyline.h"

class krImpellerBlendFinishParams;

namespace RotConfSpace {

struct krBlendCut {
  // Up the blade if positive, over the hub away from the blade if negative.
  double offset = 0;
  // Near a fillet that is larger than the tool, where the offset only tells how the cut lies beside a blade
  // that stands upright: 1 where the ball touches the fillet's middle, 0 one ball radius beyond its end on
  // the hub.
  std::optional<double> filletShare = {};
  bool isInCorner = false;  // touches blade and hub, or a fillet narrower than a step
  int place = 0;            // counts from the top of the blade down and on over the hub
};

struct krBlendFinishInput {
  // Along one cut. All are empty where there is none.
  struct Curves {
    cadcam::kr3dPolyLine<double> centers, bladeContacts, hubContacts;
  };
  std::function<Curves(double offset)> getCurves;
  // Of the tool that cut before, in the corner. Where neighbours hold it up it passes the blade only so much
  // higher.
  std::function<Curves()> getReferenceCurves;
  std::function<double()> getReferenceRise;
  bool hasCutFillet = false;  // that tool, all round the blade
  double toolRadius = 0;
  double filletRadius = 0;
  double impellerSize = 0;  // offsets end at ten times this size
  double cutTolerance = 0;
  bool isHelical = false;
};

// What stays between two cuts of a ball.
double GetRidge(const krImpellerBlendFinishParams& params, double toolRadius);

// Fillets can be narrower at some places, as at a blade's ends, than where their radius was measured. Gives
// the smaller radius if cuts planned for the larger one would leave more there than between each other.
double FindNarrowestFillet(const krImpellerBlendFinishParams& params, const krBlendFinishInput& input,
                           const krBlendFinishInput::Curves& inCorner);

// In the order of machining. Missing curves of the reference tool raise.
std::vector<krBlendCut> PlanBlendFinish(const krImpellerBlendFinishParams& params,
                                        const krBlendFinishInput& input);

}  // namespace RotConfSpace
