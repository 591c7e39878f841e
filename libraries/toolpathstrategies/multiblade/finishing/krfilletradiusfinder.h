// Finds how large the fillets between hub and blades are.
#pragma once

#include <optional>

#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"

namespace RotConfSpace {

// Lets a ball on the hub grow until it touches the blade beside it, and not what leads up to the blade.
class krFilletRadiusFinder {
 public:
  // For the checker the blades may lie a little back, so that facets of their fillets don't stand out.
  krFilletRadiusFinder(const misc::krAutoPointer<krBallOnContourCollisionChecker>& bladeChecker,
                       const misc::krAutoPointer<krCachedContour>& hubContour,
                       const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& space, double setBack = 0)
      : checker_(bladeChecker), contour_(hubContour), space_(space), setBack_(setBack) {}

  // In the middle of the longest slice; 0 where none is found. A cut without positions raises a krException.
  // A radius beyond the given one counts only as far as the other flank has it too.
  double FindFilletRadius(krImpellerLayer& layer, double largestOnOneFlank) const;
  // Beside a position whose ball touches a blade, or stands next to one.
  double FindRadiusAtPosition(const krToolPosition& position) const;

 private:
  using Ball = krBallOnContourCollisionChecker::Ball;

  double FindRadiusInMiddle(const krSlice& slice) const;
  Ball OffsetPoint(double t, double growth) const;
  // Where a ball on the hub touches the blade's foot.
  std::optional<double> FindFoot(double t, double growth, double angle, bool isBladeAbove) const;

  misc::krAutoPointer<krBallOnContourCollisionChecker> checker_;
  misc::krAutoPointer<krCachedContour> contour_;
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space_;
  double setBack_;
};

}  // namespace RotConfSpace
