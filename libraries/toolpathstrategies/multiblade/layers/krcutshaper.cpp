/*
 * Turns the raw cuts of a layer into cuts ready for tool positions: finds section widths, opens
 * and partitions closed cuts, trims and lengthens their ends, ends them beside collars and spreads
 * points along them. The methods change the layer in place and read their settings from the task
 * and the tool. What one step finds reaches the next through the layer. So OpenClosedCuts has to
 * come before DoTrimSlices when trimming by angle, since it looks for the twist angles which that
 * reads. Jobs that cut channels work mainly on the rough areas, others on the blades.
 */
#include "toolpathstrategies/multiblade/layers/krcutshaper.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "params/kr5axparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellerrotationparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslicecutandpos.h"
#include "toolpathstrategies/multiblade/cuts/krlayerqueue.h"
#include "toolpathstrategies/multiblade/finishing/krfilletradiusfinder.h"
#include "toolpathstrategies/multiblade/finishing/krmovefinishingpositionsintoreservoir.h"
#include "toolpathstrategies/multiblade/finishing/kroffsettedtoolsmoother.h"
#include "toolpathstrategies/multiblade/finishing/krsliceextender.h"
#include "toolpathstrategies/multiblade/finishing/krsmarttrimmer.h"
#include "toolpathstrategies/multiblade/finishing/krtrimslices.h"
#include "toolpathstrategies/multiblade/finishing/orderblades.h"
#include "toolpathstrategies/multiblade/finishing/partitionblades.h"
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"
#include "toolpathstrategies/multiblade/roughing/endbesidecollars.h"
#include "toolpathstrategies/multiblade/roughing/findtwistangles.h"
#include "toolpathstrategies/multiblade/roughing/krfindmaxsectionwidth.h"
#include "toolpathstrategies/multiblade/roughing/krhubshiftpatterncreator.h"
#include "toolpathstrategies/multiblade/roughing/krmoveroughingpairsintoreservoir.h"
#include "toolpathstrategies/multiblade/roughing/krroughingcutcorrector.h"
#include "toolpathstrategies/multiblade/tool/krcheckcutcollisions.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;
using Trim = krLayerTask::Trim;

namespace {

// Takes out positions beyond a profile, on its right.
class krTrimSlicesByShroud : public krForEachSliceCutAndPos {
 public:
  explicit krTrimSlicesByShroud(const krContour& shroud) : shroud_(shroud) {}

  using krForEachSliceCutAndPos::operator();
  // Slices and cuts that end at the shroud are as complete as before.
  void operator()(krSlice& slice) override {
    const bool wasIncomplete = slice.IsIncomplete();
    krForEachSliceCutAndPos::operator()(slice);
    slice.SetIncomplete(wasIncomplete);
  }
  void operator()(krSlice& slice, krCut& cut) override {
    const bool isStartComplete = cut.isStartComplete, isEndComplete = cut.isEndComplete;
    // The base may split the cut, and is relied on to leave currentCut_ at the last part. Outer
    // ends keep their old flags, ends made by the split count as complete. With an incomplete
    // start and a split into three, only the first part's start stays incomplete. A cut left whole
    // is first and last at once, and gets both flags back.
    const auto first = currentCut_;
    krForEachSliceCutAndPos::operator()(slice, cut);
    const auto last = currentCut_;
    // The test for the last part comes after the work, so that this part gets its flags too.
    for (auto part = first;; ++part) {
      (*part)->isStartComplete = part != first || isStartComplete;
      (*part)->isEndComplete = part != last || isEndComplete;
      if (part == last) return;
    }
  }
  void operator()(krSlice&, krCut&, krToolPosition& position) override {
    // The side is told by the normal at the contour point found for the position. With that point
    // at (10, 5) and the normal (0, 1), a position at (10, 6) gives 1 and goes, one at (10, 4)
    // gives -1 and stays. One right on the contour gives 0 and stays as well.
    const krContourElement nearest = shroud_.FindT(shroud_.GetTAtPoint(position.GetR(), position.GetH()));
    const krContour::Point way(position.GetR() - nearest.x, position.GetH() - nearest.y);
    removesPosition_ = way.Dot(nearest.GetUnitNormal()) > 0;
  }

 private:
  // Only a reference, so the contour has to outlive the trimmer.
  const krContour& shroud_;
};

}  // namespace

void krCutShaper::DoFindMaxSectionWidth(krImpellerLayer& layer, bool withOffset) const {
  const krImpellerCutParams& cut = task_.impellerParams.GetCutParams();
  krFindMaxSectionWidth::Options options;
  options.definition = task_.contours->GetLayerDefinition();
  if (withOffset) options.endMargin = task_.GetCenterOffset();
  // On a finished hub they would leave ridges at its rim.
  options.leavesOutBladeEnds = !Helper::IsHubFinish(task_.GetParams());
  options.stepover = cut.GetStepover();
  options.finalCutWidth = Helper::GetFinalCutWidth(task_.GetParams());
  options.finalCutSides = Helper::GetFinalCutSide(task_.GetParams()) == Helper::BothWalls ? 2 : 1;
  // In the other modes fixedCutCount keeps its default, and the count in the parameters has no
  // effect.
  if (cut.GetCutsPerSectionMode() == krImpellerCutParams::CutsPerSectionMode::CpsFixedCount)
    options.fixedCutCount = cut.GetNoCutsPerSection();
  krFindMaxSectionWidth(options).Do(layer.GetRoughAreas());
  if (!task_.info.isAdaptive) return;
  // Paths in arcs need both walls, however many cuts there would be.
  for (const auto& area : layer.GetRoughAreas()) {
    // Areas without a count stay without one. A count of 1 becomes 2, a count of 5 stays.
    if (area->cutCount) area->cutCount = std::max(2u, *area->cutCount);
  }
}

void krCutShaper::DoPrepareHubShiftPattern(krImpellerLayer& layer) const {
  // Checked before anything else, so the layer is still unchanged when this throws.
  if (!Helper::IsSkipTilt(task_.GetParams())) {
    throw misc::krException(0,
                            L"RotConfSpace::krImpellerLayerCreator::DoPrepareHubShiftPattern: "
                            L"RotatePattern=1 has to be combined with SkipTilt=1");
  }
  // This creator is gone after the call, and DoRotatePatterns makes its own. What is prepared here
  // can't be handed on in the creator itself.
  krHubShiftPatternCreator(tool_.positionCreator, task_.GetParams()).Prepare(layer);
}

void krCutShaper::DoRotatePatterns(krImpellerLayer& layer) const {
  krHubShiftPatternCreator(tool_.positionCreator, task_.GetParams()).RotatePatterns(layer);
  // Comes after the rotation, so that the widths are those of the areas as they lie now. No margin
  // is set at the ends here.
  DoFindMaxSectionWidth(layer, false);
}

void krCutShaper::OpenClosedCuts(krImpellerLayer& layer) const {
  using Finishing = krImpellerCutParams::BladeFinishingMode;
  using Direction = krImpellerCutParams::CutDirection;
  const kr5axParams& job = task_.GetParams();
  const krImpellerCutParams& cut = task_.impellerParams.GetCutParams();
  const Finishing mode = task_.finishingMode;
  const bool isClimb = cut.GetCutMethod() == krImpellerCutParams::CutMethod::CmClimb;
  const bool startsZigAtLeadingEdge = task_.cutDirection == Direction::CdZigStartFromLeadEdge;

  krBladePartition partition;
  // Helical cuts and cuts kept whole need both flanks, so there the partition keeps its defaults.
  // Otherwise BfmRightSide drops the left flank, BfmLeftSide the right one, and other modes keep
  // both.
  if (task_.helicalMode == krHelicalMode::None && !task_.info.keepsCutsWhole) {
    partition.keepsLeft = mode != Finishing::BfmRightSide;
    partition.keepsRight = mode != Finishing::BfmLeftSide;
  }
  // A cut along a single flank can't go on around an edge. Therefore both edges are opened then,
  // even if the task has them closed.
  const bool isOneSided = !partition.keepsLeft || !partition.keepsRight;
  partition.opensLeadingEdge = isOneSided || task_.IsOpenAtLeadingEdge();
  partition.opensTrailingEdge = isOneSided || task_.IsOpenAtTrailingEdge();
  if (!partition.opensLeadingEdge && !partition.opensTrailingEdge) {
    krClosedCutStart start;
    start.isAtLeadingEdge = Helper::IsStartFromLeadingEdge(job);
    // True for climb cuts that start at the leading edge and for other cuts that start at the
    // trailing edge. Changing only one of the two moves the start to the other end of the angles.
    start.hasLargestAngle = start.isAtLeadingEdge == isClimb;
    start.tolerance = 0.001 * task_.GetSize();
    DoRotateClosedCuts(layer.GetBlades(), start);
  }

  const bool trimsByAngle = task_.GetTrimStrategy() == Trim::TsTrimAngleFromTip;
  const bool tiltsAroundToolpath =
      task_.impellerParams.GetTiltParams().GetTiltAroundToolpathFlg() && task_.cutsChannels;
  // Both uses need the same angles, so they are found once, ahead of the tilt update and the
  // partition.
  if (trimsByAngle || tiltsAroundToolpath) {
    DoFindTwistAngles(layer, *tool_.positionCreator, task_.GetToolRadius(),
                      research::kClampTiltDirection.Get(job));
  }
  if (tiltsAroundToolpath) krUpdateTiltAroundForRoughing(tool_.positionCreator).Do(layer);

  partition.toolRadius = task_.GetToolRadius();
  partition.usesTwistAngle = trimsByAngle;
  // Counts only together with usesTwistAngle. Without trimming by angle this method may not have
  // looked for the angle at all.
  partition.twistAngle = layer.twistAngle;
  partition.isPocket = mode == Finishing::BfmPocket;
  const bool clearsAllChannels = task_.info.isAdaptivePreFinish &&
                                 task_.impellerParams.GetRotationParams().GetMachineSegmentsMode() !=
                                     krImpellerRotationParams::MachineSegmentsMode::MsmMachineByGeometry;
  // Given blades stand alone, and know their sides.
  if (partition.isPocket && !clearsAllChannels && task_.info.givenBlades.empty())
    MarkOuterSides(layer.GetBlades());
  if (partition.isPocket || mode == Finishing::BfmFullTrimTrailLeadEdge) {
    // The two modes run opposite ways. When zigs start at the leading edge, a pocket goes from
    // trailing to leading and a full trim from leading to trailing; otherwise both turn around. In
    // other modes the default stays.
    partition.first = startsZigAtLeadingEdge == partition.isPocket
                          ? krBladePartition::First::TrailingToLeading
                          : krBladePartition::First::LeadingToTrailing;
  }
  // Asks for the trailing edge by name, because not starting at the leading edge doesn't imply it:
  // with any other cut direction nothing is reversed.
  partition.reversesBlades =
      partition.isPocket && ((startsZigAtLeadingEdge && !isClimb) ||
                             (task_.cutDirection == Direction::CdZigStartFromTrailEdge && isClimb));
  DoPartitionBlades(layer.GetBlades(), partition);
}

void krCutShaper::DoSmoothOffsettedTool(krImpellerLayer& layer) const {
  // Smooths only where hub and blades have nearly the same offset and there is next to no blend.
  // With a tool radius of 4, offsets that differ by 1 or more leave the layer as it is.
  if (std::abs(task_.info.hubOffset - task_.info.bladeOffset) >= 0.25 * task_.GetToolRadius() ||
      task_.info.blendValue >= 0.01)
    return;
  krOffsettedToolSmoother::Options options;
  // Steps and lifts go by the calculation tolerance, the wave length by the size of the part. A
  // tolerance of 0.01 and a size of 200 give steps of 0.0025, lifts up to 1 and waves up to 8.
  options.minStep = 0.25 * task_.GetCalcTol();
  options.tolerance = 0.5 * task_.GetCalcTol();
  options.longestWave = 0.04 * task_.GetSize();
  options.maxLift = 100 * task_.GetCalcTol();
  krOffsettedToolSmoother(tool_.positionCreator, tool_.bladeChecker, options).Do(layer);
}

void krCutShaper::DoTrimSlices(krImpellerLayer& layer) const {
  const krImpellerTrimAndExtendParams& trim = task_.impellerParams.GetTrimAndExtendParams();
  const double offset = task_.GetCenterOffset();
  double leading = 0, trailing = 0;
  // Trimming by angle stands alone: it returns before the trimming by length and the one at the
  // shroud. The parameters are in degrees, the trimmer takes radians.
  if (task_.GetTrimStrategy() == Trim::TsTrimAngleFromTip) {
    krTrimSlicesByAngle::Options options;
    options.leading = {task_.IsOpenAtLeadingEdge(), trim.GetLeadTrimAngleFromTip() * mathdef::kDegToRad};
    options.trailing = {task_.IsOpenAtTrailingEdge(), trim.GetTrailTrimAngleFromTip() * mathdef::kDegToRad};
    options.maxLength = 10 * task_.GetToolRadius();
    options.lookAhead = 0.25 * task_.GetToolRadius();
    options.flankLength = task_.GetToolRadius();
    krTrimSlicesByAngle(layer.twistAngle, options).krForEachSlice::Do(layer);
    return;
  }
  if (task_.GetTrimStrategy() == Trim::TsTrimAutomatic) {
    leading = trailing = offset;
  } else if (task_.GetTrimStrategy() == Trim::TsTrimAtLength) {
    leading = trim.GetLeadTrimLen();
    trailing = trim.GetTrailTrimLen();
  } else if (task_.GetTrimStrategy() == Trim::TsTrimSmart) {
    krSmartTrimmer::Options options;
    options.bladeChecker = tool_.bladeChecker;
    options.edges = task_.GetWheel().bladeEdges;
    options.impellerSize = task_.GetSize();
    options.toolRadius = task_.GetToolRadius();
    options.offset = offset;
    options.opensLeadingEdge = task_.IsOpenAtLeadingEdge();
    options.opensTrailingEdge = task_.IsOpenAtTrailingEdge();
    options.usesSystemPoints = research::kNewUParametrization.Get(task_.GetParams());
    krSmartTrimmer(options).krForEachSlice::Do(layer);
  }
  // After the smart trimmer both lengths are still 0, so this takes off no further length. A
  // closed edge gets 0 whatever was set: lengths of 3 and 2 with a closed trailing edge become 3
  // and 0.
  krTrimSlices(task_.IsOpenAtLeadingEdge() ? leading : 0, task_.IsOpenAtTrailingEdge() ? trailing : 0)
      .krForEachSlice::Do(layer);
  if (task_.GetWheel().shroud.empty() || !task_.contours->GetShroudContour() ||
      task_.impellerParams.GetPatternParams().GetSubPattern() !=
          krImpellerPatternParams::SubPattern::IspOffsetFromHub)
    return;
  // Cuts offset from the hub don't follow the shroud, and may run past it. The test above also
  // makes sure that there is a contour to dereference.
  krTrimSlicesByShroud(*task_.contours->GetShroudContour()).Do(layer);
}

// With more stock on one of them, the surfaces of hub and blades don't run into each other in a fillet.
void krCutShaper::DoFindFilletRadius(krImpellerLayer& layer) const {
  constexpr double kSame = 1e-12;
  // The extra offset doesn't count in the comparison: 0.5 on the blades, 0.2 of it extra, matches
  // 0.3 on the hub. If the offsets differ, the layer's filletHubOffset stays as it was.
  const double bladeOffset = task_.GetBladeOffset() - task_.info.extraBladeOffset;
  if (std::abs(bladeOffset - task_.info.hubOffset) > kSame || std::abs(task_.info.blendValue) > kSame) return;
  // Facets of a fillet stand out of it. A ball that touched them beside the fillet's end would seem to fit.
  const double setBack = task_.GetParams().GetCutTolerance();
  // An offset of 0.3 and a cut tolerance of 0.01 give 0.29. Without an offset this is negative,
  // and the ball may sink into the facets by the tolerance.
  const double clearance = bladeOffset - setBack;
  // A blend's reference tool left nothing to cut only if it fits into the fillets of both flanks.
  constexpr auto kReference = krImpellerBlendFinishParams::RangeDeterminationMode::RdmReferenceTool;
  const krImpellerBlendFinishParams& blend = task_.impellerParams.GetBlendFinishParams();
  const bool hasReference = blend.GetBladeRangeDeterminationMode() == kReference ||
                            blend.GetHubRangeDeterminationMode() == kReference;
  // Without a reference tool the huge value sets no limit. With one, the radius is at least that
  // of the tool itself: a reference of 3 and a tool of 4 give 4.
  const double referenceRadius =
      hasReference && Helper::IsBlendFinish(task_.GetParams())
          ? std::max(Helper::GetRefToolRadius(task_.GetParams(), krReferenceTool::OnHub),
                     task_.GetToolRadius())
          : 1e308;
  const double radius = krFilletRadiusFinder(tool_.MakeBladeChecker(clearance), task_.contours->GetContour(),
                                             task_.GetWheel().space, setBack)
                            .FindFilletRadius(layer, referenceRadius);
  // Measured from the bare hub, so the offset is added: 0.3 and a radius of 5 give 5.3. Zero
  // stands for no fillet found.
  layer.filletHubOffset = radius > 0 ? task_.info.hubOffset + radius : 0;
}

// Only open edges leave room for longer cuts. Channels are always open, whatever the job does with blades.
void krCutShaper::DoExtendSlices(krImpellerLayer& layer) const {
  const krImpellerTrimAndExtendParams& lengths = task_.impellerParams.GetTrimAndExtendParams();
  const auto getLengths = [](double tangential, double radial) {
    // The middle length is the radial one, but at most a fifth of both together. Tangential 10 and
    // radial 5 give 3, tangential 20 and radial 2 leave it at 2.
    return krSliceExtender::Lengths{tangential, std::min(radial, 0.2 * (radial + tangential)), radial};
  };
  krSliceExtender::Options options;
  // After smart trimming the radial lengths count as 0, which makes the middle one 0 too.
  const bool extendsTangentially = task_.GetTrimStrategy() == Trim::TsTrimSmart;
  const bool followsChannels = task_.cutsChannels;
  if (followsChannels || task_.IsOpenAtLeadingEdge()) {
    options.atLeadingEdge = getLengths(lengths.GetLeadTangentialExtensionLen(),
                                       extendsTangentially ? 0 : lengths.GetLeadRadialExtensionLen());
  }
  if (followsChannels || task_.IsOpenAtTrailingEdge()) {
    options.atTrailingEdge = getLengths(lengths.GetTrailTangentialExtensionLen(),
                                        extendsTangentially ? 0 : lengths.GetTrailRadialExtensionLen());
  }
  options.stepLength = task_.GetCalcTol();
  options.samplingDistance = 0.5 * task_.GetToolRadius();
  options.reachesUntrimmedRange = task_.info.isAdaptive;
  krSliceExtender(task_.contours->GetContour(), tool_.bladeChecker, tool_.checkSurfaceChecker,
                  tool_.positionCreator, options)
      .Do(layer);
  // Has to follow the extender, as the rough cuts get their new ends there.
  krRoughingCutCorrector(tool_.positionCreator).Do(layer.GetRoughAreas());
}

void krCutShaper::DoEndBesideCollars(krImpellerLayer& layer) const {
  const krLayerTask::Surfaces collars = task_.GetSurfaces({krWheel::Collars});
  if (collars.empty()) return;
  krBallOnContourCollisionChecker checker(task_.GetWheel().space, task_.GetToolRadius());
  // Some only go on from the floor: the ball touches them as it does the floor.
  const double tolerance = task_.GetParams().GetCutTolerance();
  // With a clearance of 0.5 and a tolerance of 0.01 the ball is checked at 0.49, so that one
  // resting at the exact clearance doesn't count as colliding.
  for (const auto& collar : collars) checker.AddMesh(collar.mesh, collar.clearance - tolerance);
  // The tool has to stay clear of the others while it leans.
  EndBesideCollars(checker, *task_.contours->GetContour(), 3 * tolerance, layer.GetRoughAreas());
}

void krCutShaper::DoDistributePoints(krImpellerLayer& layer, bool createsPositions) const {
  double maxSpacing = 0.1 * task_.GetSize();
  // The job's distance can only make the spacing smaller. At a size of 200 the limit is 20: a
  // distance of 5 gives 5, one of 30 still gives 20.
  if (task_.GetParams().GetDistanceFlag()) maxSpacing = std::min(maxSpacing, task_.GetParams().GetDistance());
  std::optional<double> tolerance;
  if (research::kPointDistByTol.Get(task_.GetParams())) tolerance = 0.5 * task_.GetCalcTol();
  layer.GetRoughAreas().SetHeights();
  layer.GetBlades().SetHeights();
  if (task_.cutsChannels) {
    krMoveRoughingPairsIntoReservoir({maxSpacing, tolerance}).Do(layer.GetRoughAreas());
  } else {
    // The positions go into a store shared with others, so the layer waits for its turn before it
    // adds any. Channels don't use this store and don't wait.
    if (task_.info.queue) task_.info.queue->Await(task_.info.placeInQueue);
    krMoveFinishingPositionsIntoReservoir({maxSpacing, tolerance, task_.GetToolRadius(), createsPositions},
                                          task_.shared.positions)
        .Do(layer.GetBlades());
    // With createsPositions the layer still holds its place on return, and the caller has to see
    // to it that it's given up.
    if (task_.info.queue && !createsPositions) task_.info.queue->Leave(task_.info.placeInQueue);
  }
}

void krCutShaper::DoCheckHubCutsOnly(krImpellerLayer& layer) const {
  const krContour& contour = *layer.contour->GetContour();
  // Without boundary points there is no range to check against, so the answer is no.
  if (!contour.HasBoundaryPoints()) return layer.SetHubCutsOnly(false);
  const auto getT = [&](const krContour::Point& point) { return contour.GetTAtPoint(point.x, point.y); };
  krCheckHubCutsOnly check(getT(contour.GetFirstBoundaryPoint()), getT(contour.GetSecondBoundaryPoint()));
  check.Do(layer);
  // The result is there only after the check has gone through the layer.
  layer.SetHubCutsOnly(check.GetResult());
}

}  // namespace RotConfSpace
