/*
 * Collects what the job's parameter groups say about a turn-mill operation into one
 * TurnMillSettings. ReadTurnMillParams first runs the checks that can raise, then copies the
 * values, resolves those that may be given relative to the tool, and reduces the job's
 * enumerations to flags and small constants. ReadLimits and ReadResearchSwitches fill their own
 * groups of fields. Options whose flag is off leave the defaults of the struct in place. The
 * result points to the tool that was passed in, so the tool has to outlive it.
 */
#include "toolpathstrategies/turnmill/turnmillsettings.h"

#include <algorithm>
#include <tuple>

#include "engine/job/c5axistool.h"
#include "engine/job/rotationaxis.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krlinkparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "params/researchswitches.h"

namespace {

// In either order, since the axis may point either way.
void ReadLimits(const krRotaryMachiningBasedTpCalcParams& rotary, TurnMillSettings& settings) {
  // Limits given as 30 and 10 become 10 and 30. The lower one also becomes minV, from which the
  // levels are counted, so that the first level lies right on it.
  if (rotary.GetRadialLimitFlg()) {
    std::tie(settings.radialLimitStart, settings.radialLimitEnd) =
        std::minmax({rotary.GetRadialLimitStart(), rotary.GetRadialLimitEnd()});
    settings.minV = settings.radialLimitStart;
  }
  if (rotary.GetAxialLimitFlg()) {
    std::tie(settings.axialLimitStart, settings.axialLimitEnd) =
        std::minmax({rotary.GetAxialLimitStart(), rotary.GetAxialLimitEnd()});
  }
}

// Lengths passed to Get are scaled from millimetres to the units of the job. The transition radius
// needs no factor, because the tool's diameter is in these units already.
void ReadResearchSwitches(const kr5axParams& params, double toolDiameter, TurnMillSettings& settings) {
  const double millimetre =
      measures::krUnitsFactory::GetScaleFactor(measures::krUnitsFactory::Metric, params.GetUnits());

  settings.useRampDownAngle = research::kUseRampDownAngle.Get(params);
  settings.preventExitChattering = research::kPreventExitChattering.Get(params);
  settings.spiralStepdown = research::kSpiralStepdown.Get(params, 10 * millimetre);
  settings.spiralStepup = research::kSpiralStepup.Get(params, 50 * millimetre);
  settings.fastStepover = research::kFastStepover.Get(params, 400 * millimetre);
  settings.transitionRadius = research::kTransitionRadius.Get(params, toolDiameter * 0.5);
  settings.slicesWholeMeshes = research::kSlicesWholeMeshes.Get(params);
  settings.onlySlicerOutput = research::kOnlySlicerOutput.Get(params);
  settings.topPolylineOutput = research::kTopPolylineOutput.Get(params);
  settings.doFinishing = research::kDoFinishing.Get(params);
  settings.tiltingAngle = research::kTurnMillTiltingAngle.Get(params);
}

}  // namespace

bool IsProfilePart(const kr5axParams& params) {
  return params.GetTpCalculationMethodsParams().GetTurnMillingBasedTpCalcParams().GetPartType() ==
         krTurnMillingBasedTpCalcParams::PD_PartType::PdPtTurnProfile;
}

void RequireFeedDistance(const kr5axParams& params) {
  // Written as a negated comparison so that NaN raises as well. Zero is allowed.
  if (!(params.GetLinkParams().GetFeedPlaneIncremental() >= 0))
    throw misc::krException(0,
                            L"The feed distance FeedPlaneIncremental must not be negative: the tool would "
                            L"move into the part");
}

// The finite check is needed besides the one for zero, because NaN compares unequal to zero and
// would pass that one.
void RequireAxis(const kr5axParams& params) {
  RequireFiniteRotationAxis(params);
  const krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  if (methods.GetRotaryMachiningBasedTpCalcParams().GetRotationAxisDirection() ==
      cadcam::krTPoint3d<double>())
    throw misc::krException(0, L"ReadTurnMillParams: Axis direction vector must not be zero!");
}

TurnMillSettings ReadTurnMillParams(const kr5axParams& params, const C5AxisTool& tool) {
  const krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  const krTurnMillingBasedTpCalcParams& turnMill = methods.GetTurnMillingBasedTpCalcParams();
  const krRotaryMachiningBasedTpCalcParams& rotary = methods.GetRotaryMachiningBasedTpCalcParams();
  const krCollCtrlOpStockParams& stock = params.GetCollCtrlOpStockParams();
  const krLinkParams& links = params.GetLinkParams();
  const double diameter = tool.GetDiameter();

  // Both checks come before any value is used: a zero direction has no unit vector for Normalized
  // to return.
  RequireFeedDistance(params);
  RequireAxis(params);

  TurnMillSettings settings;
  settings.tool = &tool;
  settings.units = params.GetUnits();
  settings.axisBasePoint = rotary.GetRotationAxisBasePoint();
  settings.axisDirection = rotary.GetRotationAxisDirection().Normalized();
  ReadLimits(rotary, settings);
  settings.wallStockToLeave = rotary.GetWallSurfacesStockToLeave();
  // The job holds an amount and a mode, the settings one signed number: 0.5 becomes 0.5 for
  // SomExpand and -0.5 for any other mode.
  settings.stockOffset = stock.GetStockOffsetMode() == krCollCtrlOpStockParams::StockOffsetMode::SomExpand
                             ? stock.GetStockDefTolerance()
                             : -stock.GetStockDefTolerance();
  settings.stockType = static_cast<uint32_t>(stock.GetStockType());

  settings.cutTolerance = params.GetCutTolerance();
  // Without their flags these two stay at no limit and at 90 degrees.
  if (params.GetDistanceFlag()) settings.maxPointDistance = params.GetDistance();
  if (params.GetMaxAngleChangeFlg()) settings.maxAngleChange = params.GetMaxAngleChange();
  settings.depthStep = rotary.GetMachiningAreaRoughingParams().GetDepthStep();

  const bool isStepoverOfTool =
      turnMill.GetStepover() != krTurnMillingBasedTpCalcParams::Stepover::SoMaxStepover;
  // The value relative to the tool is a percentage: a diameter of 20 at 40 gives a stepover of 8.
  // Only SoMaxStepover takes the distance of the job as it is.
  settings.stepover = isStepoverOfTool ? diameter * turnMill.GetStepoverToolDiameter() * 0.01
                                       : params.GetMaxStepoverDistance();
  const bool isOffsetOfTool =
      turnMill.GetAxisOffset() != krTurnMillingBasedTpCalcParams::AxisOffset::AoDistances;
  // A percentage of the diameter again, unless the job gives a distance: 25 with a diameter of 20
  // gives 5.
  settings.axisOffset = isOffsetOfTool ? diameter * turnMill.GetAxisOffsetToolDiameter() * 0.01
                                       : turnMill.GetAxisOffsetDistance();
  settings.rampAngle = methods.GetTriangleMeshBasedTpCalcParams().GetRampAngle();

  settings.feedRate = params.GetFeedRate();
  settings.plungeFeedRate = params.GetPlungeFeedRate();
  settings.retractFeedRate = params.GetRetractFeedRate();
  settings.feedPlaneDistance = links.GetFeedPlaneIncremental();
  // Links retract at least as far as the feed distance: 3 and an air move safety distance of 10
  // give 10, while 3 and 1 give 3.
  settings.retractDistance = std::max(settings.feedPlaneDistance, links.GetAirMoveSafetyDistance());

  // The comparison gives 1 or 0, which have to stay the values of kClimb and kConventional. Any
  // direction other than climb counts as conventional.
  settings.cuttingMode = params.GetMachDirForOneWay() == kr5axParams::direction::DirClimb;
  // Every link type except LtTopSpiral leads around the part.
  settings.linkType = turnMill.GetLinkType() == krTurnMillingBasedTpCalcParams::LinkType::LtTopSpiral
                          ? TurnMillSettings::kOverPart
                          : TurnMillSettings::kAroundPart;
  settings.biDirectional =
      turnMill.GetAxialMoves() == krTurnMillingBasedTpCalcParams::AxialMoves::AmBiDirectional;
  settings.machByLanes = params.GetMachiningAreaMode() == kr5axParams::machiningAreaMode::MachByLanes;
  settings.negativeCutDirection =
      turnMill.GetCutDirection() == krTurnMillingBasedTpCalcParams::CutDirection::CdNegative;
  settings.profilePart = IsProfilePart(params);
  ReadResearchSwitches(params, diameter, settings);
  return settings;
}
