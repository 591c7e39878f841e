/*
 * Settles, once per layer, the values that the other steps of a layer read: tolerances, offsets,
 * limits and the surfaces to keep off. The constructor copies the layer's info, derives the ball
 * and the modes of cutting from the job, and for an adaptive pre-finish rewrites some of them
 * before the contours are made. The getters then combine the job's parameters, research switches,
 * wheel and info anew at each call. Job, wheel and progress are held by reference through the
 * shared struct, so they must outlive the task.
 */
#include "toolpathstrategies/multiblade/layers/krlayertask.h"

#include <algorithm>
#include <iterator>

#include "mathdef/krangles.h"
#include "params/kr5axparams.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/researchswitches.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;
using Finishing = krImpellerCutParams::BladeFinishingMode;

// Members are set in the order of their declaration: the info and the ball have to come before
// checksFullTool, which reads the ball's corner offset and the wheel that the info may name.
krLayerTask::krLayerTask(Shared& lent, const krImpellerLayerInfo& layerInfo)
    : shared(lent),
      info(layerInfo),
      ball(info.isOfReferenceTool ? krToolEnclosingBallExtractor(shared.job.GetReferenceRadius())
                                  : shared.job.ball),
      progress(shared.progress.GetCreateProgress()),
      impellerParams(shared.job.impellerParams),
      helicalMode(Helper::GetHelicalMode(shared.job.params)),
      isClockwise(!Helper::IsCounterClockwise(shared.job.params, info.IsSecondCut())),
      cutsChannels(Helper::NeedRoughAreas(shared.job.params)),
      finishingMode(impellerParams.GetCutParams().GetBladeFinishingMode()),
      cutDirection(impellerParams.GetCutParams().GetCutDirection()),
      checksFullTool(ball.cornerOffset > 0 || GetWheel()->checksFullToolAgainstHub) {
  // Has to run before the contours are made, since they are built from the offsets that it raises.
  if (info.isAdaptivePreFinish) SetUpPreFinish();
  contours = misc::MakeAutoPointer<krContourCreator>(impellerParams, *GetWheel(), info, GetToolRadius(),
                                                     GetCalcTol());
}

// The pre-finish is asked for by its own flag, because its finishing mode is by now that of
// pockets and would fail the test for one side.
bool krLayerTask::HasOpenCuts() const {
  const bool isOneSided = finishingMode == Finishing::BfmLeftSide || finishingMode == Finishing::BfmRightSide;
  return info.isAdaptivePreFinish ||
         (isOneSided && helicalMode == krHelicalMode::None && Helper::IsBladeFinish(GetParams()));
}

// The walls are finished all round each channel, a little above what was roughed.
void krLayerTask::SetUpPreFinish() {
  using Direction = krImpellerCutParams::CutDirection;
  cutsChannels = false;
  finishingMode = Finishing::BfmPocket;
  // Swaps the two zigzag starts; any other direction of the job becomes a start from the trailing
  // edge.
  cutDirection = cutDirection == Direction::CdZigStartFromTrailEdge ? Direction::CdZigStartFromLeadEdge
                                                                    : Direction::CdZigStartFromTrailEdge;
  const double lift =
      research::kApfshift.Get(GetParams(), impellerParams.GetAdaptiveParams().GetPreFinishLift());
  // The lift comes before the upper offsets are copied. With a hub offset of 2 and a lift of 0.5,
  // both the layer and its upper bound end at 2.5.
  info.SetHubOffset(info.GetHubOffset() + lift);
  info.SetShroudOffset(info.GetShroudOffset() + lift);
  // By then all channels are cleared down to here.
  info.upperHubOffset = info.GetHubOffset();
  info.upperShroudOffset = info.GetShroudOffset();
  info.upperBlendValue = info.GetBlendValue();
}

// Layers that are only measured may be off by some times the tolerance.
double krLayerTask::GetCalcTol() const {
  // A cut tolerance of 0.01 becomes 0.1 for a coarse layer.
  constexpr double kCoarse = 10;
  return GetParams().GetCutTolerance() * (info.isCoarse ? kCoarse : 1);
}

measures::krUnitsFactory::Units krLayerTask::GetUnits() const {
  return GetParams().GetUnits();
}

// A wheel without a size, or with one next to zero, is measured by the length of its contour
// instead. That needs the contours, so this can't be asked while the constructor has yet to make
// them.
double krLayerTask::GetSize() const {
  const double size = GetWheel()->size;
  return size > 1e-12 ? size : contours->GetContour()->GetContour()->GetLength();
}

// With 0.2 from the layer, 0.3 from the job and 0.1 extra this gives 0.6. GetCenterOffset takes
// the extra off again: a radius of 5 gives 5.5.
double krLayerTask::GetBladeOffset() const {
  return info.GetBladeOffset() + impellerParams.GetOffsetAndClearanceParams().GetBladeOffset() +
         info.extraBladeOffset;
}

// None means that the tilter keeps its own range of axis angles.
std::optional<std::pair<double, double>> krLayerTask::GetAxisLimit() const {
  const krToolAxisControlParams& control = GetParams().GetToolAxisControlParams();
  std::pair<double, double> limit{0, mathdef::kPi};
  bool isLimited = control.GetWOrtAngleLimitFlg();
  if (isLimited) {
    limit = {control.GetWOrtAngleLimitStart() * mathdef::kDegToRad,
             control.GetWOrtAngleLimitEnd() * mathdef::kDegToRad};
  }
  const double lowest = research::kMinAxisLimit.Get(GetParams());
  const double highest = research::kMaxAxisLimit.Get(GetParams());
  // A switch above zero replaces its end of the range and turns the limit on even if the job has
  // none. With only the highest set, to 60 degrees, the range is 0 to a third of pi. Zero leaves
  // the job's value as it is.
  if (lowest > 0) isLimited = true, limit.first = lowest * mathdef::kDegToRad;
  if (highest > 0) isLimited = true, limit.second = highest * mathdef::kDegToRad;
  return isLimited ? std::optional(limit) : std::nullopt;
}

krLayerTask::Surfaces krLayerTask::GetSurfaces(std::initializer_list<krWheel::SurfaceKind> kinds) const {
  return GetWheel()->GetSurfaces(kinds, impellerParams.GetOffsetAndClearanceParams());
}

krLayerTask::Surfaces krLayerTask::GetAllSurfaces() const {
  Surfaces surfaces = GetSurfaces({krWheel::Blades, krWheel::BladeExtensions, krWheel::Fillets});
  std::ranges::copy(GetClamps(), std::back_inserter(surfaces));
  std::ranges::copy(GetSurfaces({krWheel::Hub}), std::back_inserter(surfaces));
  return surfaces;
}

// Unlike here, GetAllSurfaces keeps the fillets in both cases.
krLayerTask::Surfaces krLayerTask::GetFlanks() const {
  return checksFullTool ? GetSurfaces({krWheel::Blades, krWheel::BladeExtensions})
                        : GetSurfaces({krWheel::Blades, krWheel::BladeExtensions, krWheel::Fillets});
}

krLayerTask::Surfaces krLayerTask::GetClamps() const {
  return GetWheel()->GetSurfaces(krWheel::kClamps, impellerParams.GetOffsetAndClearanceParams());
}

krLayerTask::Trim krLayerTask::GetTrimStrategy() const {
  return Helper::IsTrimmedAtEdges(GetParams()) ? Trim::TsTrimSmart
                                               : impellerParams.GetTrimAndExtendParams().GetTrimStrategy();
}

bool krLayerTask::TiltsByLines() const {
  return Helper::IsSwarfTilt(GetParams()) ||
         impellerParams.GetTiltParams().GetTiltStrategy() == krImpellerTiltParams::TiltStrategy::TsTiltLines;
}

double krLayerTask::GetRailPlace() const {
  // A blend value of 0.25 gives 0.75, unless the switch keeps the old direction.
  return research::kKeepOldParameterDirection.Get(GetParams()) ? info.GetBlendValue()
                                                               : 1 - info.GetBlendValue();
}

void krLayerTask::AdvanceProgress(double fraction) const {
  const auto& step = shared.progress.GetProgressStep();
  // Where there is a step, its own value counts and the given fraction is ignored.
  progress->SetFraction(step ? step->Advance() : fraction);
}

}  // namespace RotConfSpace
