/*
 * Turns the cuts that channels hold in first into those for the job's cutting direction: they are
 * kept, joined by their reverse in second, or replaced by it. Where tools lean the same both ways
 * the areas stay as they are, and the caller gets true.
 */
#include "toolpathstrategies/multiblade/roughing/setroughingdirections.h"

#include <cmath>

#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krimpellertiltparams.h"

namespace RotConfSpace {

namespace {

using Direction = krImpellerCutParams::CutDirection;

bool IsZero(double angle) {
  return std::abs(angle) <= 1e-12;
}

bool LeansAlikeBothWays(const kr5axParams& params, bool isForRails, bool isZigZag) {
  const krImpellerTiltParams& tilt = krImpellerParamsHelper::GetImpellerParams(params).GetTiltParams();
  // A range of lead angles is the same both ways only if it mirrors itself: -5 to 5 goes on to the
  // checks below, 0 to 10 doesn't, not even with tilt lines.
  if (krImpellerParamsHelper::IsNewTilt(params) && !IsZero(tilt.GetMinLeadAngle() + tilt.GetMaxLeadAngle()))
    return false;
  if (tilt.GetTiltStrategy() == krImpellerTiltParams::TiltStrategy::TsTiltLines && !isForRails) return true;
  const bool hasNoLead = tilt.GetSeparateZigZagLeadAngleFlg()
                             ? IsZero(tilt.GetLeadAngleTrailingToLeadingEdge()) &&
                                   IsZero(tilt.GetLeadAngleLeadingToTrailingEdge())
                             : IsZero(tilt.GetLeadAngle());
  return isZigZag && hasNoLead;
}

}  // namespace

bool DoSetRoughingDirections(const kr5axParams& params, bool isForRails, krRoughingAreas& areas) {
  const Direction direction =
      krImpellerParamsHelper::GetImpellerParams(params).GetCutParams().GetCutDirection();
  const bool isZigZag =
      direction == Direction::CdZigZagStartFromLeadEdge || direction == Direction::CdZigZagStartFromTrailEdge;
  if (LeansAlikeBothWays(params, isForRails, isZigZag)) return true;
  for (const auto& area : areas) {
    if (!area->first) continue;
    // Made before first may be reset below, as it is built from it.
    if (isZigZag || direction == Direction::CdZigStartFromLeadEdge) area->second = area->first->Reverse();
    if (!isZigZag && direction != Direction::CdZigStartFromTrailEdge) area->first.reset();
  }
  return false;
}

}  // namespace RotConfSpace
