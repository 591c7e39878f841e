// Lifts positions from their layer towards the one above.
#pragma once

#include <map>

#include "platform/tpengine/impeller/krcontourcreator.h"
#include "platform/tpengine/impeller/krtoolposition.h"

namespace RotConfSpace {

class krRetractToLayer {
 public:
  krRetractToLayer(const krImpellerLayerInfo& layer,
                   const misc::krAutoPointer<krContourCreator>& contourCreator,
                   const cadcam::krTCylCoordSpace<double>& space, double tolerance)
      : layer_(layer), contourCreator_(contourCreator), space_(space), tolerance_(tolerance) {}

  // The level runs from 0, this layer, to 1, the one above. The tool moves along its axis, until its ball is
  // as high above the level as it was above the layer. Levels are kept: ask one thread at a time.
  void ApplyRetract(double level, krToolPosition& position);

 private:
  const krContour& GetContour(double level);

  krImpellerLayerInfo layer_;
  misc::krAutoPointer<krContourCreator> contourCreator_;
  cadcam::krTCylCoordSpace<double> space_;
  double tolerance_;
  std::map<double, misc::krAutoPointer<krContour>> contours_;
};

}  // namespace RotConfSpace
