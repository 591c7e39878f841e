/*
 * Answers questions about an impeller job from its parameters alone, without keeping state. The
 * answers come from the nested impeller groups, from research switches, or from both, where a
 * switch can turn a feature on whatever the parameter says. Broader questions are built on
 * narrower ones, so a change to a basic one such as IsRoughing or IsStartFromLeadingEdge reaches
 * those that call it. Some answers check the pattern first and others don't, which callers have to
 * know.
 */
#include "params/krimpellerparamshelper.h"

#include "params/kr5axparams.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/researchswitches.h"

namespace RotConfSpace {

namespace {

using Cut = krImpellerCutParams;
using Direction = Cut::CutDirection;
using Finishing = Cut::BladeFinishingMode;
using Pattern = krImpellerPatternParams::Pattern;
using SubPattern = krImpellerPatternParams::SubPattern;

// The shared way to the impeller group. The reference leads into the given parameters, so it must
// not outlive them.
const krImpellerParams& Impeller(const kr5axParams& params) {
  return params.GetTpCalculationMethodsParams().GetImpellerParams();
}
const Cut& CutParams(const kr5axParams& params) {
  return Impeller(params).GetCutParams();
}
// A job has one pattern at a time, so roughing, blade, hub and blend finishing exclude one
// another.
bool HasPattern(const kr5axParams& params, Pattern pattern) {
  return Impeller(params).GetPatternParams().GetPattern() == pattern;
}
// The sub pattern is compared without regard to the pattern. Callers for whom it matters what is
// cut must ask that too.
bool HasSubPattern(const kr5axParams& params, SubPattern pattern) {
  return Impeller(params).GetPatternParams().GetSubPattern() == pattern;
}

}  // namespace

const krImpellerParams& krImpellerParamsHelper::GetImpellerParams(const kr5axParams& params) {
  return Impeller(params);
}
const krImpellerBlendFinishParams& krImpellerParamsHelper::GetBlendFinishParams(const kr5axParams& params) {
  return Impeller(params).GetBlendFinishParams();
}

bool krImpellerParamsHelper::IsRoughing(const kr5axParams& params) {
  return HasPattern(params, Pattern::IpRoughing);
}
bool krImpellerParamsHelper::IsBladeFinish(const kr5axParams& params) {
  return HasPattern(params, Pattern::IpBladeFinishing);
}
bool krImpellerParamsHelper::IsHubFinish(const kr5axParams& params) {
  return HasPattern(params, Pattern::IpHubFinishing);
}
bool krImpellerParamsHelper::IsBlendFinish(const kr5axParams& params) {
  return HasPattern(params, Pattern::IpBlendFinishing);
}
// The switch alone isn't enough: with another pattern the answer stays false. GetHelicalMode
// relies on this to tell the two ways of blend finishing apart.
bool krImpellerParamsHelper::IsNewBlendFinish(const kr5axParams& params) {
  return IsBlendFinish(params) && research::kNewBlendFinish.Get(params);
}
// Either switch or the roughing type is enough, but only when roughing. A switch left on therefore
// doesn't affect finishing jobs.
bool krImpellerParamsHelper::IsAdaptive(const kr5axParams& params) {
  return IsRoughing(params) && (research::kAdaptiveX.Get(params) || research::kAdaptive.Get(params) ||
                                Impeller(params).GetPatternParams().GetRoughingType() ==
                                    krImpellerPatternParams::RoughingType::RtAdaptive);
}
// The flag may still be set after the job was changed to another method, so it counts only
// together with IsAdaptive.
bool krImpellerParamsHelper::IsAdaptivePreFinish(const kr5axParams& params) {
  return IsAdaptive(params) && Impeller(params).GetAdaptiveParams().GetPreFinishFlg();
}
bool krImpellerParamsHelper::NeedRoughAreas(const kr5axParams& params) {
  return IsRoughing(params) || IsHubFinish(params);
}

// Swarf passes count as offset from the hub as well. For that sub pattern both this and
// IsOutputSwarfPass are true, so code that branches on the two must ask for swarf first.
bool krImpellerParamsHelper::IsOffsetFromHub(const kr5axParams& params) {
  return HasSubPattern(params, SubPattern::IspOffsetFromHub) || HasSubPattern(params, SubPattern::IspSwarf);
}
bool krImpellerParamsHelper::IsBlendBetweenHubAndShroud(const kr5axParams& params) {
  return HasSubPattern(params, SubPattern::IspBlendBetwHubAndShroud);
}
bool krImpellerParamsHelper::IsOffsetFromShroud(const kr5axParams& params) {
  return HasSubPattern(params, SubPattern::IspOffsetFromShroud);
}
bool krImpellerParamsHelper::IsContactBasedSlicing(const kr5axParams& params) {
  return research::kContactBasedSlicing.Get(params);
}

// Looks at the direction only, whatever the pattern. Helical directions are neither zig nor
// zigzag.
bool krImpellerParamsHelper::IsZig(const kr5axParams& params) {
  const auto direction = CutParams(params).GetCutDirection();
  return direction == Direction::CdZigStartFromLeadEdge || direction == Direction::CdZigStartFromTrailEdge;
}
// A helical direction has an effect only when blades or blends are finished. A roughing job with
// such a direction gives false here, while IsStartFromLeadingEdge still evaluates its start.
bool krImpellerParamsHelper::IsHelical(const kr5axParams& params) {
  const auto direction = CutParams(params).GetCutDirection();
  return (IsBladeFinish(params) || IsBlendFinish(params)) &&
         (direction == Direction::CdHelicalStartFromLeadingEdge ||
          direction == Direction::CdHelicalStartFromTrailingEdge);
}
// Blade finishing with a helical direction gives BetweenLayers, and so does blend finishing
// without its switch. With the switch, blend finishing gives AlongBlendFinish.
krHelicalMode krImpellerParamsHelper::GetHelicalMode(const kr5axParams& params) {
  if (!IsHelical(params)) return krHelicalMode::None;
  return IsNewBlendFinish(params) ? krHelicalMode::AlongBlendFinish : krHelicalMode::BetweenLayers;
}
bool krImpellerParamsHelper::IsStartFromLeadingEdge(const kr5axParams& params) {
  const auto direction = CutParams(params).GetCutDirection();
  return direction == Direction::CdZigStartFromLeadEdge ||
         direction == Direction::CdZigZagStartFromLeadEdge ||
         direction == Direction::CdHelicalStartFromLeadingEdge;
}
// Defined as the opposite, so that exactly one of the two holds. A direction that the other
// question doesn't list counts as starting from the trailing edge.
bool krImpellerParamsHelper::IsStartFromTrailingEdge(const kr5axParams& params) {
  return !IsStartFromLeadingEdge(params);
}
bool krImpellerParamsHelper::IsCounterClockwise(const kr5axParams& params, bool isSecondCut) {
  const auto direction = CutParams(params).GetCutDirection();
  const bool isZigzag =
      direction == Direction::CdZigZagStartFromLeadEdge || direction == Direction::CdZigZagStartFromTrailEdge;
  // The inequality of two bools flips the first one when the second is true. Conventional zigzag
  // gives true for the first cut and false for the second; conventional zig gives true for both.
  // With another cut method the answers are reversed.
  return (CutParams(params).GetCutMethod() == Cut::CutMethod::CmConventional) != (isSecondCut && isZigzag);
}
// Blades open at the leading edge are open here too. BfmFullTrimTrailEdge opens the trailing edge
// alone, so there is no mode that opens only the leading one.
bool krImpellerParamsHelper::IsOpenAtTrailingEdge(const kr5axParams& params) {
  return IsOpenAtLeadingEdge(params) ||
         CutParams(params).GetBladeFinishingMode() == Finishing::BfmFullTrimTrailEdge;
}
bool krImpellerParamsHelper::IsOpenAtLeadingEdge(const kr5axParams& params) {
  const auto mode = CutParams(params).GetBladeFinishingMode();
  return mode == Finishing::BfmFullTrimTrailLeadEdge || mode == Finishing::BfmPocket;
}
// Follows IsStartFromLeadingEdge, so the start point and the direction can't contradict each
// other.
int krImpellerParamsHelper::GetStartPoint(const kr5axParams& params) {
  return IsStartFromLeadingEdge(params) ? 1 : 3;
}
bool krImpellerParamsHelper::GetConnectByShortestDistanceFlag(const kr5axParams& params) {
  return CutParams(params).GetConnectByShortestDistFlg();
}

// The switch forces trimming even if the parameters select another trim strategy.
bool krImpellerParamsHelper::IsTrimmedAtEdges(const kr5axParams& params) {
  return research::kSmartEdgeRoll.Get(params) ||
         Impeller(params).GetTrimAndExtendParams().GetTrimStrategy() ==
             krImpellerTrimAndExtendParams::TrimStrategy::TsTrimSmart;
}

bool krImpellerParamsHelper::IsFinalCutAlongWall(const kr5axParams& params) {
  return research::kFinalCutAlongWall.Get(params);
}
int krImpellerParamsHelper::GetFinalCutNum(const kr5axParams& params) {
  return CutParams(params).GetNumberOfFinalCuts();
}
// Three final cuts with a stepover of 0.5 take up 1.5, in the units of the parameters; no final
// cuts give 0. IsFinalCutAlongWall isn't consulted, so callers ask it themselves.
double krImpellerParamsHelper::GetFinalCutWidth(const kr5axParams& params) {
  return GetFinalCutNum(params) * CutParams(params).GetFinalCutStepover();
}
int krImpellerParamsHelper::GetFinalCutShiftedLevels(const kr5axParams& params) {
  return research::kFinalCutShiftedLevels.Get(params);
}
double krImpellerParamsHelper::GetFinalCutHeightOffset(const kr5axParams& params) {
  return research::kFinalCutHeightOffset.Get(params);
}
// Without the flag the stored percentage is ignored and 100 leaves the feed rate as it is, so
// callers can multiply without asking for the flag.
double krImpellerParamsHelper::GetFinalCutFeedratePercentage(const kr5axParams& params) {
  const Cut& cut = CutParams(params);
  return cut.GetFinalCutFeedRatePercFlg() ? cut.GetFinalCutFeedRatePercentage() : 100;
}
int krImpellerParamsHelper::GetFinalCutSide(const kr5axParams& params) {
  return research::kFinalCutSide.Get(params);
}
int krImpellerParamsHelper::GetFinalCutOutputSide(const kr5axParams& params) {
  return research::kFinalCutOutputSide.Get(params);
}
int krImpellerParamsHelper::GetFinalCutOutputType(const kr5axParams& params) {
  return research::kFinalCutOutputType.Get(params);
}

// A swarf pass implies swarf tilt whatever the tilt strategy is. The reverse doesn't hold: the
// strategy can tilt the tool this way for other sub patterns.
bool krImpellerParamsHelper::IsSwarfTilt(const kr5axParams& params) {
  return IsOutputSwarfPass(params) || Impeller(params).GetTiltParams().GetTiltStrategy() ==
                                          krImpellerTiltParams::TiltStrategy::TsSwarfBlades;
}
bool krImpellerParamsHelper::IsOutputSwarfPass(const kr5axParams& params) {
  return HasSubPattern(params, SubPattern::IspSwarf);
}
bool krImpellerParamsHelper::IsKRStyleSwarf(const kr5axParams& params) {
  return research::kKRStyleSwarf.Get(params);
}
bool krImpellerParamsHelper::IsSecondStyleSwarf(const kr5axParams& params) {
  return research::kSecondStyleSwarf.Get(params);
}
// The switch asks for the old way, so the answer is its negation and the new tilt applies while
// the switch is off.
bool krImpellerParamsHelper::IsNewTilt(const kr5axParams& params) {
  return !research::kOldTilt.Get(params);
}
bool krImpellerParamsHelper::IsTiltLater(const kr5axParams& params) {
  return research::kTiltLater.Get(params);
}
bool krImpellerParamsHelper::IsSkipTilt(const kr5axParams& params) {
  return research::kSkipTilt.Get(params);
}

// The kind of reference tool makes no difference: OnHub, OnBlade and even None get the same radius
// from the blend finish parameters.
double krImpellerParamsHelper::GetRefToolRadius(const kr5axParams& params, krReferenceTool) {
  return GetBlendFinishParams(params).GetReferenceToolRadius();
}

}  // namespace RotConfSpace
