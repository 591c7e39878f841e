#include "post/krorxparam.h"

#include "post/krpostexception.h"

namespace post {

krORXParam::krORXParam(measures::krUnitsFactory::Units units)
    : krMeasurable(units),
      interpolationDist(units == measures::krUnitsFactory::Metric ? 2.5 : 0.1),
      interpolationRapidRateDist(interpolationDist),
      retractDistForLargeAngleChange(units == measures::krUnitsFactory::Metric ? 100 : 4),
      additionalRetractDistForLargeAngleChange(retractDistForLargeAngleChange) {}

void krORXParam::Scale(measures::krUnitsFactory::Units, const double& factor) {
  interpolationDist *= factor;
  interpolationRapidRateDist *= factor;
  retractDistForLargeAngleChange *= factor;
  additionalRetractDistForLargeAngleChange *= factor;
}

void krORXParam::SetPoleAngleTolerance(double degrees) {
  if (!(degrees >= 0.001 && degrees <= 10)) throw krPostException(5009);
  poleAngleTolerance_ = degrees;
}

}  // namespace post
