/*
 * Turns one layer of an impeller job into cuts that are ready for tilting or tilted already.
 * Create gets its walls in one of two ways: it slices the layer and arranges what it finds, or it
 * takes blades that the task already holds. Both ways then share PrepareTilting and FinishCuts.
 * The steps hand over a single layer object and change its blades and rough areas in place, so
 * each one relies on what the earlier ones left there. Beside the layer, reversesFinishedCuts_ is
 * carried from ArrangeCuts to FinishCuts. The task's last stage can end the work early.
 */
#include "toolpathstrategies/multiblade/layers/krimpellerlayercreator.h"

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "params/kr5axparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellersmoothparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/finishing/kranglechangeensurer.h"
#include "toolpathstrategies/multiblade/finishing/krfinishingcutcreator.h"
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"
#include "toolpathstrategies/multiblade/finishing/krsmoothhubnormals.h"
#include "toolpathstrategies/multiblade/finishing/orderblades.h"
#include "toolpathstrategies/multiblade/layers/krtvaluesfinder.h"
#include "toolpathstrategies/multiblade/layers/openhelicalcuts.h"
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"
#include "toolpathstrategies/multiblade/rails/settiltaround.h"
#include "toolpathstrategies/multiblade/roughing/krroughcutsmoother.h"
#include "toolpathstrategies/multiblade/roughing/krsplittercutshifter.h"
#include "toolpathstrategies/multiblade/roughing/setroughingdirections.h"
#include "toolpathstrategies/multiblade/roughing/sortroughingareas.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/showpositions.h"
#include "toolpathstrategies/multiblade/tool/krbarrelrests.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/tool/krretracttolayer.h"
#include "toolpathstrategies/multiblade/tool/narrowplaces.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;
using Stage = krImpellerLayerInfo::Stage;

namespace {

// From the position with the lowest t to the one with the highest.
void SetChord(krBlade& blade) {
  // The bounds start beyond any real t, so the first position sets both ends of the chord. With t
  // of 0.4, 0.1 and 0.9 the start moves from the first position to the second, and the end from
  // the first to the third. Of positions with equal t the first one stays. A blade without
  // positions keeps the chord it had.
  double lowest = 1e308, highest = -1e308;
  for (const auto& slice : blade) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) {
        const double t = position->GetT();
        if (t < lowest) blade.chord.SetStartPoint(position->GetSphereCenter());
        if (t > highest) blade.chord.SetEndPoint(position->GetSphereCenter());
        lowest = std::min(lowest, t);
        highest = std::max(highest, t);
      }
    }
  }
}

}  // namespace

misc::krAutoPointer<krImpellerLayer> krImpellerLayerCreator::Create() {
  task_.shared.progress.Advance();
  const kr5axParams& job = task_.GetParams();

  auto layer = misc::MakeAutoPointer<krImpellerLayer>();
  layer->SetPointCreator(tool_.staticPosCreator);
  layer->positionCreator = tool_.positionCreator;
  layer->retractToLayer = misc::MakeAutoPointer<krRetractToLayer>(
      task_.info, task_.contours, *task_.GetWheel()->space, task_.GetCalcTol(), tool_.bladeChecker);
  layer->contactAndNormalFinder =
      misc::MakeAutoPointer<krContactAndNormalFinder>(tool_.bladeChecker, task_.GetWheel()->hubContour,
                                                      task_.GetWheel()->space, task_.ball.GetCenterHeight());
  layer->contactAndNormalFinder->barrel = tool_.staticPosCreator->barrel;
  layer->contactAndNormalFinder->tips = task_.GetWheel()->topContour;
  if (tool_.staticPosCreator->bladeApproach || (task_.ball.cornerOffset > 0 && Helper::IsHubFinish(job)))
    layer->untouchedPlaces = tool_.MakeUntouchedPlaces();
  layer->contour = task_.contours->GetContour();
  // The layer goes back with its creators and finders set, but without cuts. This has to come
  // before ShowContour, which uses the inner contour without a test.
  if (!layer->contour->GetContour()) return layer;
  ShowContour();
  // Both lengths are in proportion to the impeller's size, so they suit small and large wheels
  // alike. Without channels the second one is 0.
  const double channelEnd = task_.cutsChannels ? krSetCutDir::kChannelEnd * task_.GetSize() : 0;
  const auto cutDirection =
      misc::MakeAutoPointer<krSetCutDir>(krSetCutDir::kLookLength * task_.GetSize(), channelEnd);
  if (task_.helicalMode != krHelicalMode::None) cutDirection->StayOnLayer();
  layer->cutDirection = cutDirection;

  // Given blades need no slicing and no ArrangeCuts, so reversesFinishedCuts_ stays false for
  // them. TakeGivenBlades also does its own trimming, as DoTrimSlices further down isn't reached.
  if (!task_.info.givenBlades.empty()) {
    TakeGivenBlades(*layer);
    PrepareTilting(*layer);
    FinishCuts(*layer);
    return layer;
  }

  // Both spaces must live until the end of the method, as chosen refers to one of them. The offset
  // one is made for adaptive paths alone, and if that fails the plain one is used.
  krRotaryConfigurationSpace space, offsetSpace;
  slicer_.DoCreateConfigurationSpace(space);
  const bool isOffset = task_.info.isAdaptive && slicer_.DoCreateOffsetConfigurationSpace(space, offsetSpace);
  krRotaryConfigurationSpace& chosen = isOffset ? offsetSpace : space;
  // The position creator is shared by the later steps, so this choice holds for them too and has
  // to be made before flows are converted.
  tool_.positionCreator->SetUseWitness(!isOffset);
  layer->SetData(chosen);
  if (task_.info.lastStage == Stage::Rays) return layer;

  task_.AdvanceProgress(0.25);
  if (task_.cutsChannels) {
    // Has to come before the conversion, which reads the areas from the same space.
    if (task_.info.isAdaptive) slicer_.DivideSharedAreas(chosen);
    slicer_.DoConvertRoughingFlows(chosen, *layer);
    if (research::kRotatePattern.Get(job)) shaper_.DoPrepareHubShiftPattern(*layer);
    shaper_.DoFindMaxSectionWidth(*layer, true);
  }
  // Blades are converted even if channels are cut: rails and tilt lines are made with their help,
  // and FinishCuts clears them afterwards.
  slicer_.DoConvertBladeFlows(chosen, *layer);
  Show(*layer, "01_AfterConversion");
  if (research::kGenericSlicing.Get(job)) {
    slicer_.DoCreateTiltRailsFromCuts(*layer);
    return layer;
  }

  ArrangeCuts(*layer);
  if (Helper::IsRoughing(job) && !Helper::IsSkipTilt(job)) tilting_.FindStock();
  PrepareTilting(*layer);
  // Trimmed only now, so that rails and rulings were still made for the full length of the cuts.
  shaper_.DoTrimSlices(*layer);
  task_.AdvanceProgress(0.5);
  FinishCuts(*layer);
  return layer;
}

// Helical paths go over to the next layer at places that the rails give.
bool krImpellerLayerCreator::NeedsRails() const {
  using OffsetMode = krImpellerOffsetAndClearanceParams::VariableOffsetMode;
  return task_.helicalMode != krHelicalMode::None || task_.TiltsByLines() || task_.info.isForRails ||
         task_.impellerParams.GetOffsetAndClearanceParams().GetVariableOffsetMode() ==
             OffsetMode::VomCreateRails;
}

void krImpellerLayerCreator::ArrangeCuts(krImpellerLayer& layer) {
  const kr5axParams& job = task_.GetParams();
  DoSortBladesByAngle(layer.GetBlades());
  if (!research::kSkipOffsettedToolSmoothing.Get(job)) shaper_.DoSmoothOffsettedTool(layer);
  Show(layer, "02_AfterSmoothing");

  const krImpellerSmoothParams& smooth = task_.impellerParams.GetSmoothParams();
  if (task_.cutsChannels) {
    // No job says yet where the order begins: the channels keep theirs.
    SortRoughingAreas(layer.GetRoughAreas(), {});
    // The length given here is 2 % of the impeller's size: 4 for a wheel of 200.
    krSplitterCutShifter(tool_.positionCreator, 0.02 * task_.GetSize()).ShiftCuts(layer);
    // Only remembered here. FinishCuts asks for it once the cuts are tilted, and then makes the
    // opposite direction from them.
    reversesFinishedCuts_ = DoSetRoughingDirections(job, task_.info.isForRails, layer.GetRoughAreas());
    // The percentage is a divisor, so the test also keeps out a division by zero. More smoothing
    // gives a smaller value: 10 % leads to 200, 50 % to 40.
    if (smooth.GetCutSmoothPercentage() > 1e-12) {
      krRoughCutSmoother(tool_.positionCreator, task_.GetSize(), 2000 / smooth.GetCutSmoothPercentage())
          .Do(layer.GetRoughAreas());
    }
  }
  // Rails come after channels are shifted and smoothed, so they fit the cuts as they are now. They
  // also have to be there before helical cuts are opened. NeedsRails is true for all helical
  // modes, so that order holds.
  if (NeedsRails()) rails_.DoCreateRails(layer);
  if (task_.helicalMode == krHelicalMode::BetweenLayers && task_.info.lastStage == Stage::Path)
    DoOpenHelicalCuts(task_.info, layer);
  if (smooth.GetSideTiltSmoothPercentage() > 0) {
    krSmoothHubNormals(tool_.positionCreator, 0.001 * smooth.GetSideTiltSmoothPercentage())
        .Do(layer.GetBlades());
  }
  // Done before OpenClosedCuts splits the cuts, in the same order as in TakeGivenBlades.
  DoSetTiltAround(layer.GetBlades(), task_.GetToolRadius());
  shaper_.OpenClosedCuts(layer);
  Show(layer, "03_AfterRotatingAndSorting");
}

void krImpellerLayerCreator::TakeGivenBlades(krImpellerLayer& layer) const {
  krBlades& blades = layer.GetBlades();
  // A copy, because the steps below turn, move and filter these blades.
  blades = task_.info.givenBlades.Clone();
  for (const auto& blade : blades) {
    // Only the first slice of a blade is compared with the task's direction and turned.
    if (!blade->empty() && blade->front()->IsClockwise() != task_.isClockwise)
      blade->front() = blade->front()->Reverse();
  }
  // The t values are needed by SetChord below. Projecting moves the positions, so after it they
  // are found a second time.
  krTValuesFinder(tool_.positionCreator).Do(layer);
  // Cuts from exact contacts touch the surfaces already.
  const bool isRolled = research::kNewBlendFinish.Get(task_.GetParams());
  // Decides whether cuts are moved onto the surfaces. Rolled cuts stay as they are, also in a
  // transition. Other transitions are placed, even where slicing is based on contacts. What
  // remains is projected unless it comes from contacts.
  const bool isExact = isRolled || krImpellerParamsHelper::IsContactBasedSlicing(task_.GetParams());
  if (!isRolled && task_.info.transition) {
    for (const auto& blade : blades) placer_.DoPlaceTransition(*blade);
  } else if (!isExact) {
    placer_.DoProjectCuts(blades);
    krTValuesFinder(tool_.positionCreator).Do(layer);
  }
  for (const auto& blade : blades) {
    // Kept before the helix is opened further down, while the slice is still whole.
    if (task_.helicalMode != krHelicalMode::None && !task_.info.transition && !blade->empty())
      KeepCompleteSlice(layer, *blade->front());
    SetChord(*blade);
  }
  DoSetTiltAround(blades, task_.GetToolRadius());
  blades.Filter();
  const bool needsHelix =
      task_.helicalMode == krHelicalMode::BetweenLayers && Helper::IsContactBasedSlicing(task_.GetParams());
  // A transition gets rails for tilt lines alone. Other given blades also get them where a helix
  // between layers is sliced by contacts.
  if (task_.info.transition) {
    if (task_.TiltsByLines()) rails_.CreateRailsOfTransition(blades);
  } else if (needsHelix || task_.TiltsByLines()) {
    rails_.CreateRailsOfGivenBlades(layer);
  }
  // A piece that leads from one layer to the next is open already.
  if (task_.helicalMode == krHelicalMode::BetweenLayers && !blades.empty() && !blades.front()->empty() &&
      blades.front()->front()->front()->IsClosed())
    DoOpenHelicalCuts(task_.info, layer);
  // Helical cuts and exact ones keep their ends. For the others this stands in for the opening in
  // ArrangeCuts and the trimming in Create.
  if (task_.helicalMode == krHelicalMode::None && !isExact) {
    shaper_.OpenClosedCuts(layer);
    shaper_.DoTrimSlices(layer);
  }
  // The layer still meets the blades where tools have no room, and nothing is left of its cuts.
  layer.SetData(blades.Clone());
}

// The order matters: cuts behind material go first, so that lead and rulings are set for the
// remaining ones. Rails by tilting in advance come last, as they build on both.
void krImpellerLayerCreator::PrepareTilting(krImpellerLayer& layer) const {
  if (!Helper::IsContactBasedSlicing(task_.GetParams())) rails_.DoEraseCutsBehindMaterial(layer);
  tilting_.SetLead(layer);
  rails_.DoAssignRulings(layer);
  if (task_.info.isForRails) rails_.DoCreateTiltRailsByPreTilting(shaper_, tilting_, layer);
}

void krImpellerLayerCreator::PlanContacts(krImpellerLayer& layer) const {
  const double radius = task_.GetToolRadius();
  // Contacts have to be found on the blades before they can be collected from them.
  rails_.DoFindContacts(layer);
  layer.plan.contacts = GetBarrelContacts(layer.GetBlades(), radius / 2);
  // Narrow places are added after this filter, so they aren't tested against the tip. Where the
  // trim strategy makes the method return early, the plan holds the filtered contacts alone.
  std::erase_if(layer.plan.contacts, [&](const krBarrelContact& contact) {
    return layer.contactAndNormalFinder->IsOnTip(contact.point, contact.normal, radius);
  });
  // Where the host has cuts end earlier, nothing is to be cut beyond.
  using Trim = krLayerTask::Trim;
  if (task_.GetTrimStrategy() == Trim::TsTrimAtLength || task_.GetTrimStrategy() == Trim::TsTrimAngleFromTip)
    return;
  std::ranges::move(FindNarrowPlaces(layer, radius), std::back_inserter(layer.plan.contacts));
}

void krImpellerLayerCreator::FinishCuts(krImpellerLayer& layer) {
  if (task_.info.givenBlades.empty()) shaper_.DoFindFilletRadius(layer);
  // Ends with cuts that are neither thinned out nor extended, and without a plan or a tilter.
  if (task_.info.lastStage == Stage::UntiltedCuts) return;
  const kr5axParams& job = task_.GetParams();
  const bool isTilted = !Helper::IsSkipTilt(job);
  // Adaptive paths follow the walls on other ways.
  if (!task_.info.isAdaptive) shaper_.DoDistributePoints(layer, true);
  task_.AdvanceProgress(0.75);
  // Three ways to lean the tool: tilt lines go before the others, and the older tilt leans aside
  // here. The new tilt has to wait until cut directions are set below.
  if (task_.TiltsByLines()) {
    rails_.DoApplyTiltLines(layer);
  } else if (isTilted && !Helper::IsNewTilt(job)) {
    tilting_.LeanAside(layer);
  }
  // Not earlier, as tilt lines were just applied with the blades still there. From here on a job
  // for channels works on its rough areas alone.
  if (task_.cutsChannels) layer.GetBlades().clear();
  shaper_.DoExtendSlices(layer);
  // Arcs go on beside collars as far as they are free.
  if (task_.cutsChannels && !task_.info.isAdaptive) shaper_.DoEndBesideCollars(layer);
  // After the extension, so that the added ends get their direction as well.
  layer.cutDirection->Do(layer);
  if (Helper::IsNewTilt(job) && !task_.TiltsByLines())
    krUpdateToolDirections(tool_.positionCreator).Do(layer);
  // The second pass also covers what was added by the extension, but this time without
  // createsPositions.
  if (!task_.info.isAdaptive) shaper_.DoDistributePoints(layer, false);
  if (research::kRotatePattern.Get(job)) shaper_.DoRotatePatterns(layer);
  Show(layer, "04_BeforeTilting");
  if (task_.ball.IsBarrel()) {
    PlanContacts(layer);
  } else {
    layer.plan.ways = layer.GetBlades().GetWays();
  }
  // Flat tips touch the blades elsewhere than the ball that stands for them.
  if (task_.info.referenceRadius > 0 && task_.ball.cornerOffset == 0)
    neededPlaces_.DoLeaveOutCutPlaces(layer);
  // The plan is taken before tilting, which may drop or change cuts. Channels are cloned for the
  // same reason: the plan keeps what was asked for.
  layer.plan.length = layer.MeasureLength();
  for (const auto& area : layer.GetRoughAreas())
    layer.plan.channels.push_back({area->Clone(), layer.positionCreator});
  // By what is planned: right below a shroud the tool has no room, but on the layers that follow.
  shaper_.DoCheckHubCutsOnly(layer);
  // With tilting skipped nothing is set up here, which is why the tilter is tested before use.
  // Where tilting comes later, the layer carries the tilter along without running it.
  if (isTilted) tilting_.SetUpTilter(layer);
  // Adaptive paths are tilted as soon as they are made.
  if (layer.tilter && !task_.info.isAdaptive && !Helper::IsTiltLater(job)) layer.tilter->Do(layer);
  if (task_.helicalMode != krHelicalMode::None) tilting_.DoStoreEndToolDirs(layer);
  task_.AdvanceProgress(0.85);
  if (isTilted && tool_.checkSurfaceChecker && !research::kSkipCollCheck.Get(job))
    tilting_.EraseCutsInClamps(layer);
  // They aren't worth a way down: beside them as much stays.
  layer.GetBlades().EraseShreds(task_.GetToolRadius() / 2);
  // After tilting, as the way back is made from finished cuts, and before the filters and the
  // limit on angle changes, so that the reversed areas pass through these too.
  if (reversesFinishedCuts_ || Helper::IsHubFinish(job)) tilting_.DoCutFromBothEnds(layer);
  layer.GetRoughAreas().Filter();
  layer.GetBlades().Filter();
  // The job gives degrees, the ensurer takes radians: 3 degrees become about 0.052. Where tilting
  // comes later this is left out, as directions aren't final yet.
  if (!Helper::IsTiltLater(job)) krAngleChangeEnsurer(job.GetMaxAngleChange() * mathdef::kDegToRad).Do(layer);
  if (task_.info.isAdaptive) clearing_.DoCreateAdaptiveRoughCuts(layer);
  Show(layer, "05_AfterTilting");
}

void krImpellerLayerCreator::ShowContour() const {
  constexpr auto kStage = krMultibladeDebugVisualizer::Slicing;
  constexpr double kTolerance = 0.1;
  const auto& visualizer = task_.shared.job.visualizer;
  // Asked first, as revolving the contour into a mesh is work that nobody would see otherwise.
  if (!visualizer->IsShown(kStage)) return;
  const auto contour = task_.contours->GetContour()->GetContour();
  const auto& space = *task_.GetWheel()->space;
  visualizer->ShowContour(contour, visualizer->NumberName("Layers/2D"), kStage);
  visualizer->ShowMeshes(
      {meshtools::RevolveProfileAroundAxis(contour->ToPolyLine(), space.GetRotationAxis(), space.GetOrigin(),
                                           kTolerance, task_.GetUnits(), true)},
      visualizer->NumberName("Layers/3D"), kStage);
}

void krImpellerLayerCreator::Show(const krImpellerLayer& layer, const std::string& step) const {
  const krMultibladeDebugVisualizer& visualizer = *task_.shared.job.visualizer;
  if (!visualizer.IsShown()) return;
  // The name is made once, so that channels and blades of a step appear under the same one.
  const std::string name = visualizer.NumberName(step);
  ShowRoughingAreas({visualizer, krMultibladeDebugVisualizer::Roughing, name}, layer.GetRoughAreas());
  ShowBlades({visualizer, krMultibladeDebugVisualizer::FinishingCuts, name}, layer.GetBlades());
}

}  // namespace RotConfSpace
