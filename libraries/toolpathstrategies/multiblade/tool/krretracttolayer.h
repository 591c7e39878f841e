// Lifts cuts from their layer towards the one above.
#pragma once

#include <map>

#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krcontourcreator.h"
#include "toolpathstrategies/multiblade/cuts/krcut.h"

namespace RotConfSpace {

class krRetractToLayer {
 public:
  krRetractToLayer(const krImpellerLayerInfo& layer,
                   const misc::krAutoPointer<krContourCreator>& contourCreator,
                   const cadcam::krTCylCoordSpace<double>& space, double tolerance,
                   const misc::krAutoPointer<krBallOnContourCollisionChecker>& blades = {})
      : layer_(layer),
        contourCreator_(contourCreator),
        space_(space),
        tolerance_(tolerance),
        blades_(blades) {}

  // The level runs from 0, this layer, to 1, the one above. Balls keep their distance from the layer, and
  // their angle about the part unless a blade is in the way there: then they are turned aside. Levels are
  // kept: ask one thread at a time.
  void ApplyRetract(double level, krCut& cut, bool turnsToLargerAngles);

 private:
  const krContour& GetContour(double level);
  void Lift(double level, krToolPosition& position);
  // False, and the ball stays, when it's free only farther away.
  bool TurnAside(krToolPosition& position, double farthest, bool towardsLargerAngles) const;

  krImpellerLayerInfo layer_;
  misc::krAutoPointer<krContourCreator> contourCreator_;
  cadcam::krTCylCoordSpace<double> space_;
  double tolerance_;
  misc::krAutoPointer<krBallOnContourCollisionChecker> blades_;
  std::map<double, misc::krAutoPointer<krContour>> contours_;
};

}  // namespace RotConfSpace
