/*
 * Fills the settings of a post-processor with defaults that suit the units, adapts them to a job
 * and rescales their lengths. MakeJobDefaults starts from the constructor's values and overwrites
 * a part of them, so a changed constructor default also reaches jobs wherever it isn't
 * overwritten.
 */
#include "post/krorxparam.h"

#include "post/krpostexception.h"

namespace post {

// Members are initialized in the order of their declaration, so the two distances that are copied
// must stay declared before their copies.
krORXParam::krORXParam(measures::krUnitsFactory::Units units)
    : krMeasurable(units),
      interpolationDist(units == measures::krUnitsFactory::Metric ? 2.5 : 0.1),
      interpolationRapidRateDist(interpolationDist),
      retractDistForLargeAngleChange(units == measures::krUnitsFactory::Metric ? 100 : 4),
      additionalRetractDistForLargeAngleChange(retractDistForLargeAngleChange) {}

krORXParam krORXParam::MakeJobDefaults(measures::krUnitsFactory::Units units, const JobOptions& options) {
  krORXParam settings(units);
  if (options.startAngles) {
    const auto& [first, second] = *options.startAngles;
    // Angles of 0 and 30 give Second with 30; 15 and 30 give First with 15, and two zeros give
    // First with 0.
    const bool isSecond = std::abs(first) <= 1e-12 && std::abs(second) > 1e-12;
    settings.startAngleType = isSecond ? StartAngle::Second : StartAngle::First;
    settings.preferredStartAngle = isSecond ? second : first;
  } else if (options.preferFirstSolution) {
    settings.autoAnglePair = false;
    settings.angleSelectOtherPair = !*options.preferFirstSolution;
  }
  settings.angleChangeLimit = 360;
  settings.interpolationDistEnable = settings.interpolationStepEnable = false;
  settings.interpolationRapidRateDistEnable = settings.interpolationRapidRateStepEnable = false;
  settings.poleHandling = PoleHandling::FreezeAngle;
  settings.interpolationDist = units == measures::krUnitsFactory::Metric ? 5 : 0.25;
  settings.machineLimits = options.machineLimits;
  // The additional distance keeps the 100 or 4 that the constructor copied before this.
  settings.retractDistForLargeAngleChange = 0;
  settings.filterDuplicateMoves = options.filterDuplicateMoves;
  settings.toolpathTolerance = 1e-6;
  // Must come after the start angles, whose choice it replaces: with angles 0 and 30, a preference
  // for the first solution and a rotation angle of 90, the result is First with 90.
  if (options.startRotationAngle && options.preferFirstSolution) {
    settings.startRotationAngleEnable = true;
    settings.startAngleType = *options.preferFirstSolution ? StartAngle::First : StartAngle::Second;
    settings.preferredStartAngle = *options.startRotationAngle;
  }
  return settings;
}

void krORXParam::Scale(measures::krUnitsFactory::Units, const double& factor) {
  interpolationDist *= factor;
  interpolationRapidRateDist *= factor;
  retractDistForLargeAngleChange *= factor;
  additionalRetractDistForLargeAngleChange *= factor;
}

void krORXParam::SetPoleAngleTolerance(double degrees) {
  // The negated range also refuses NaN, for which both comparisons are false. After the exception
  // the old tolerance still stands.
  if (!(degrees >= 0.001 && degrees <= 10)) throw krPostException(5009);
  poleAngleTolerance_ = degrees;
}

}  // namespace post
