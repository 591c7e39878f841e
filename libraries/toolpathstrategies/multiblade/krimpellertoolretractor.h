// Puts tools with a flat tip onto their layer, or onto one between it and the layer above.
#pragma once

#include "platform/tpengine/impeller/krbullnosedropper.h"
#include "platform/tpengine/impeller/krcontourcreator.h"
#include "platform/tpengine/impeller/krstaticposcreator.h"

namespace RotConfSpace {

class krImpellerToolRetractor : public krStaticPosRetractor {
 public:
  // Moves nothing: balls stand on their layer by themselves.
  krImpellerToolRetractor() = default;
  // The corner radius of the tool's tip, and the distance of the corner's centre from the axis.
  krImpellerToolRetractor(const krImpellerLayerInfo& layer,
                          const misc::krAutoPointer<krContourCreator>& contourCreator,
                          const cadcam::krTCylCoordSpace<double>& space, double bullMajor, double bullMinor,
                          double tolerance)
      : layer_(layer),
        contourCreator_(contourCreator),
        space_(space),
        bullMajor_(bullMajor),
        bullMinor_(bullMinor),
        tolerance_(tolerance) {}

  // Quick as long as the level stays the same. Serves one thread.
  void Retract(double level, cc::krStaticPos& position) override;

 private:
  krImpellerLayerInfo layer_;
  misc::krAutoPointer<krContourCreator> contourCreator_;
  cadcam::krTCylCoordSpace<double> space_;
  double bullMajor_ = 0, bullMinor_ = 0;
  double tolerance_ = 0;

  double level_ = 0;
  misc::krAutoPointer<krBullNoseDropper> dropper_;  // onto this level; empty before the first question
};

}  // namespace RotConfSpace
