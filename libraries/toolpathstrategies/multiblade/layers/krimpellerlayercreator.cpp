#include "toolpathstrategies/multiblade/layers/krimpellerlayercreator.h"

#include "collision/checking/krtoolmanager.h"
#include "engine/cuts/collisioncontrol.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlparams.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellersmoothparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "params/krresearchproject.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/finishing/kranglechangeensurer.h"
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"
#include "toolpathstrategies/multiblade/layers/krprogressstep.h"
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"
#include "toolpathstrategies/multiblade/tool/krretracttolayer.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;
using Geo = krRotaryConfigurationSpaceGeo;

namespace {

// Whether a floor rises so steeply somewhere that a flat tip, which touches it beside there, may have the
// tool's side in it.
bool HasSteps(const krContour& floor, double toolDiameter) {
  constexpr double kSteep = 0.5;  // the sine, from the surface beside it
  const auto& elements = floor.GetElements();
  const auto isSteep = [](const krContourElement& from, const krContourElement& to) {
    const krContour::Point way = to.GetPoint() - from.GetPoint();
    return way.Dot(from.GetUnitNormal()) > kSteep * way.Length();
  };
  for (size_t i = 1; i < elements.size(); ++i) {
    for (size_t k = i; k-- > 0;) {
      if (isSteep(elements[i], elements[k]) || isSteep(elements[k], elements[i])) return true;
      if (elements[i].t - elements[k].t > toolDiameter) break;
    }
  }
  return false;
}

}  // namespace

krImpellerLayerCreator::krImpellerLayerCreator(const krImpellerLayerCreatorParams& params,
                                               const krImpellerLayerInfo& info,
                                               const Surroundings& surroundings)
    : task_(params, info, surroundings) {
  SetUpPositions();
}

void krImpellerLayerCreator::SetUpPositions() {
  staticPosCreator_ = misc::MakeAutoPointer<krStaticPosCreator>();
  staticPosCreator_->toolCenterToTipDist = task_.GetToolCenterToTipDist();
  if (task_.IsBarrel()) SetUpBarrelPositionCreator(*staticPosCreator_);
  if (task_.IsBarrel() || task_.checksFullTool) {
    toolRetractor_ = misc::MakeAutoPointer<krImpellerToolRetractor>(
        task_.info, task_.contours, *task_.GetCylCoordSpace(), task_.GetBullMajor(), task_.GetBullMinor(),
        task_.GetCalcTol());
    staticPosCreator_->retractor = toolRetractor_;
  }

  const Geo& geo = *task_.GetGeo();
  const krLayerTask::Surfaces blades = task_.GetSurfaces({Geo::Blades}), clamps = task_.GetClamps(),
                              hub = task_.GetSurfaces({Geo::Hub});
  if (task_.IsBarrel() || task_.checksFullTool) AddToRetractor(task_.GetSurfaces({Geo::Fillets}), false);
  // Below the ball that stands for it, a flat tip comes closer to walls that lean.
  if (task_.GetBullMajor() > 0) {
    AddToRetractor(blades, true);
    AddToRetractor(clamps, true, true);
    if (!hub.empty() && HasSteps(*geo.GetFloorContour(), 2 * task_.GetToolRadius()))
      AddToRetractor(hub, false, false, task_.GetCalcTol());
  }
  if (task_.IsBarrel()) AddToRetractor(blades, false);
  if (task_.IsBarrel() || geo.checksFullToolAgainstHub) AddToRetractor(hub, false);
  const bool isInChannels = Helper::NeedRoughAreas(*task_.GetParams());
  if (task_.GetBullMajor() > 0 && isInChannels) {
    AddToolBodyToRetractor();
    if (clamps.empty() && !geo.checksFullToolAgainstHub) toolRetractor_->SetSectorCount(geo.sectorCount);
  }
  if (toolRetractor_) AddWaysToRetractor();
  if (task_.GetBullMajor() > 0 && !isInChannels) SetUpBladeApproach();
  bladeChecker_ = MakeBladeChecker(task_.GetBladeOffset());
  const bool isFlatRoughing =
      task_.GetBullMajor() > 0 && isInChannels && !Helper::IsHubFinish(*task_.GetParams());
  if (toolRetractor_ && (isFlatRoughing || task_.info.isAdaptive))
    toolRetractor_->GoOffWalls(bladeChecker_, task_.GetToolCenterToTipDist());
  if (!clamps.empty()) {
    checkSurfaceChecker_ = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(task_.GetCylCoordSpace(),
                                                                                  task_.GetToolRadius());
    for (const auto& clamp : clamps) checkSurfaceChecker_->AddMesh(clamp.mesh, clamp.clearance);
  }

  krToolPositionCreator::Layer layer;
  layer.cylCoordSpace = task_.GetCylCoordSpace();
  layer.definition = task_.contours->GetLayerDefinition();
  layer.contour = task_.contours->GetContour();
  layer.bladeChecker = bladeChecker_;
  layer.toolRadius = task_.GetToolRadius();
  layer.tiltsAroundToolpath = task_.impellerParams.GetTiltParams().GetTiltAroundToolpathFlg() &&
                              Helper::NeedRoughAreas(*task_.GetParams());
  layer.hasReferences = task_.info.hasReferences;
  positionCreator_ = misc::MakeAutoPointer<krToolPositionCreator>(layer);
  const auto limit = task_.GetAxisLimit();
  if (limit && !Helper::IsNewTilt(*task_.GetParams())) {
    positionCreator_->SetAxisLimit(krToolPositionCreator::AxisLimit{
        task_.GetCylCoordSpace()->GetRotationAxis(), limit->first, limit->second});
  }
}

misc::krAutoPointer<krBallOnContourCollisionChecker> krImpellerLayerCreator::MakeBladeChecker(
    double clearance) const {
  auto checker =
      misc::MakeAutoPointer<krBallOnContourCollisionChecker>(task_.GetCylCoordSpace(), task_.GetToolRadius());
  for (const auto& flank : task_.GetFlanks()) checker->AddMesh(flank.mesh, clearance);
  return checker;
}

krToolObstacle krImpellerLayerCreator::MakeObstacle(const Geo::CollMesh& mesh,
                                                    const cc::krCollOpPartsParams& parts, double tolerance,
                                                    double clearance) const {
  cc::krToolManager manager(tolerance);
  manager.SetTool(task_.GetTool(), parts, task_.GetUnits(), false);
  return {mesh, manager.GetCollTool(cc::krCollOpToolParams::FromOffset(clearance))};
}

// The tool may come closer to them than the job asks for.
void krImpellerLayerCreator::AddToRetractor(const krLayerTask::Surfaces& surfaces, bool isOnTheWayDown,
                                            bool areClamps, double closer) {
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = true;
  for (const auto& [kind, mesh, points, clearance] : surfaces) {
    toolRetractor_->AddSurface(MakeObstacle(mesh, parts, task_.GetCalcTol(), clearance - closer),
                               isOnTheWayDown, areClamps);
  }
}

// Tools stand on what they cut but for the tolerance, and on their way they may pass as deep again. Clamps
// are also in the way of their holders.
void krImpellerLayerCreator::AddWaysToRetractor() {
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = true;
  const double tolerance = toolRetractor_->GetAccuracy().tolerance;
  const auto make = [&](const Geo::CollMesh& mesh, double clearance) {
    return MakeObstacle(mesh, parts, 0.1 * task_.GetCalcTol(), clearance - tolerance);
  };
  for (const auto& [kind, mesh, points, clearance] : task_.GetSurfaces({Geo::Blades, Geo::Fillets}))
    toolRetractor_->AddToWays(make(mesh, clearance));
  for (const auto& [kind, mesh, points, clearance] : task_.GetSurfaces({Geo::Hub}))
    toolRetractor_->AddToLeaps(make(mesh, clearance - tolerance));
  parts = MakeLoweredToolBlock();
  for (const auto& [kind, mesh, points, clearance] : task_.GetClamps()) {
    toolRetractor_->AddToWays(make(mesh, clearance));
    toolRetractor_->AddToLeaps(make(mesh, clearance));
  }
}

// Of a flat tip that stands where it cuts: nothing comes down any more.
cc::krCollOpPartsParams krImpellerLayerCreator::MakeLoweredToolBlock() const {
  cc::krCollOpPartsParams tool = MakeToolPartsBlock(0, 0);
  for (auto* parts : {&tool.holderOffsets, &tool.arborOffsets, &tool.shoulderOffsets}) parts->axial = 0;
  return tool;
}

void krImpellerLayerCreator::AddToolBodyToRetractor() {
  cc::krCollOpPartsParams body = MakeLoweredToolBlock();
  body.checkCuttingPart = body.checkTip = false;
  for (const auto& [kind, mesh, points, clearance] : task_.GetAllSurfaces())
    toolRetractor_->AddToBody(MakeObstacle(mesh, body, task_.GetCalcTol(), clearance));
}

void krImpellerLayerCreator::SetUpBladeApproach() {
  const Geo& geo = *task_.GetGeo();
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  // Blends stand off the blade where they cut the hub.
  const double bladeOffset = task_.GetBladeOffset() - task_.info.GetBladeOffset();
  // Less is no more than what cuts leave between them. Where the tool is to cut deeper than its corner is
  // round, the corner passes over edges that the ball touches.
  const double left = 10 * task_.GetCalcTol() + std::max(0.0, -task_.GetBullMinor() - bladeOffset);
  auto approach = misc::MakeAutoPointer<krBladeApproach>(
      task_.GetBullMajor(), task_.GetToolRadius() + bladeOffset, task_.GetCalcTol());
  if (task_.info.isAdaptivePreFinish) approach->StayOnLayer();
  const bool cutsHub = Helper::IsBlendFinish(*task_.GetParams());
  if (cutsHub) approach->CutHub(task_.GetToolRadius() + offsets.GetHubOffset());
  // Hubs needn't be alike beside all blades: where they are cut, each way has to be found by itself.
  if (!cutsHub) approach->SetSectorCount(geo.sectorCount);
  cc::krCollOpPartsParams flutes;
  flutes.checkCuttingPart = true;
  const cc::krCollOpPartsParams tool = MakeLoweredToolBlock();
  cc::krCollOpPartsParams body = tool;
  body.checkCuttingPart = body.checkTip = false;
  const auto add = [&](const Geo::Surface& surface, double distance) {
    approach->AddSurface(MakeObstacle(surface.mesh, flutes, 0.1 * task_.GetCalcTol(), distance),
                         MakeObstacle(surface.mesh, flutes, 0.1 * task_.GetCalcTol(), distance + left));
    approach->AddObstacle(MakeObstacle(surface.mesh, body, task_.GetCalcTol(), surface.clearance));
  };
  for (const Geo::Surface& flank : task_.GetSurfaces({Geo::Blades, Geo::BladeExtensions, Geo::Fillets}))
    add(flank, bladeOffset);
  for (const Geo::Surface& hub : task_.GetSurfaces({Geo::Hub})) {
    // It may stand there already.
    const double onHub = hub.clearance - task_.GetCalcTol() / 2;
    if (cutsHub) {
      add(hub, onHub);
    } else {
      approach->AddFloor(MakeObstacle(hub.mesh, flutes, 0.1 * task_.GetCalcTol(), onHub));
      approach->AddObstacle(MakeObstacle(hub.mesh, body, task_.GetCalcTol(), hub.clearance));
    }
  }
  for (const Geo::Surface& clamp : task_.GetClamps())
    approach->AddClamp(MakeObstacle(clamp.mesh, tool, task_.GetCalcTol(), clamp.clearance));
  staticPosCreator_->bladeApproach = approach;
}

void krImpellerLayerCreator::SetUpBarrelPositionCreator(krStaticPosCreator& creator) const {
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  for (const Geo::Surface& surface : task_.GetSurfaces({Geo::Blades, Geo::Fillets})) {
    creator.barrelChecks.push_back(MakeObstacle(surface.mesh, parts, 0.1 * task_.GetCalcTol(),
                                                task_.GetBladeOffset() - task_.info.GetBladeOffset()));
  }
}

cc::krCollOpPartsParams krImpellerLayerCreator::MakeToolPartsBlock(double angle,
                                                                   double extraClearance) const {
  cc::krCollOpPartsParams parts = GetToolClearances(task_.GetParams()->GetCollControl());
  for (auto* offsets : {&parts.holderOffsets, &parts.arborOffsets, &parts.shoulderOffsets}) {
    offsets->lower += extraClearance;
    offsets->upper += extraClearance;
  }
  // A flat tip is lowered onto its layer after it was tilted: all that hangs above comes down with it.
  const double descent = std::max(0.0, task_.GetToolRadius() - task_.GetToolCenterToTipDist());
  parts.holderOffsets.axial = parts.arborOffsets.axial = descent;
  const auto getReach = [&](int toolParts) { return task_.GetTool()->GetBoundingBox(toolParts).max.x; };
  if (getReach(cadcam::ShoulderParts) > getReach(cadcam::CuttingPart)) parts.shoulderOffsets.axial = descent;
  parts.clearance += angle;
  parts.checkArbor = parts.checkHolder = task_.impellerParams.GetTiltParams().GetCheckArborAndHolderFlg();
  parts.checkCuttingPart = parts.checkTip = !task_.IsBarrel();
  parts.checkShoulder = true;
  return parts;
}

misc::krAutoPointer<krUntouchedPlaces> krImpellerLayerCreator::MakeUntouchedPlaces() const {
  using Cuts = krUntouchedPlaces::Cuts;
  const Cuts cuts = Helper::IsHubFinish(*task_.GetParams())     ? Cuts::OnHub
                    : Helper::IsBlendFinish(*task_.GetParams()) ? Cuts::InBlends
                                                                : Cuts::OnBlades;
  const auto places = misc::MakeAutoPointer<krUntouchedPlaces>(cuts, task_.GetBullMajor(),
                                                               task_.GetBullMinor(), task_.GetCalcTol());
  const Geo& geo = *task_.GetGeo();
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  // Blends stand off the blade where they cut the hub.
  const double onBlades = task_.GetBladeOffset() - task_.info.GetBladeOffset(),
               onHub = offsets.GetHubOffset();
  for (const Geo::Surface& surface : task_.GetSurfaces({Geo::Blades, Geo::Fillets, Geo::Hub}))
    places->AddObstacle(surface.mesh, surface.kind == Geo::Hub ? onHub : onBlades);
  if (cuts != Cuts::OnBlades) places->AddSurfaces(geo.GetFloorSurface(), onHub);
  if (cuts == Cuts::OnHub) {
    krTurnedBlank channels{*task_.GetCylCoordSpace(), geo.bladeSilhouette};
    if (!channels.outline.GetPoints().empty())
      channels.outline.AddPoint(channels.outline.GetPoints().front());
    places->SetChannels(std::move(channels));
    return places;
  }
  for (const auto* meshes : {&geo.GetBladeSurfaces(), &geo.fillets}) places->AddSurfaces(*meshes, onBlades);
  // Where the cuts of blends are spread by their number, the stepover may be anything.
  places->AllowSpacing(
      cuts == Cuts::InBlends
          ? std::min(task_.impellerParams.GetBlendFinishParams().GetStepover(), task_.GetToolRadius())
          : task_.info.depth);
  return places;
}

misc::krAutoPointer<krImpellerLayer> krImpellerLayerCreator::Create() {
  const kr5axParams& job = *task_.GetParams();
  const bool isSlicedOnly = krResearchProject::GetBoolParam(job, L"GenericSlicing", false);

  auto layer = misc::MakeAutoPointer<krImpellerLayer>();
  layer->SetPointCreator(staticPosCreator_);
  layer->toolRetractor = toolRetractor_;
  layer->positionCreator = positionCreator_;
  layer->retractToLayer = misc::MakeAutoPointer<krRetractToLayer>(
      task_.info, task_.contours, *task_.GetCylCoordSpace(), task_.GetCalcTol(), bladeChecker_);
  layer->contactAndNormalFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
      bladeChecker_, task_.GetGeo()->GetFloorContour(), task_.GetCylCoordSpace(),
      task_.GetToolCenterToTipDist());
  if (staticPosCreator_->bladeApproach || (task_.GetBullMajor() > 0 && Helper::IsHubFinish(job)))
    layer->untouchedPlaces = MakeUntouchedPlaces();
  layer->contour = task_.contours->GetContour();
  if (!layer->contour->GetContour()) return layer;
  const double channelEnd = Helper::NeedRoughAreas(job) ? krSetCutDir::kChannelEnd * task_.GetSize() : 0;
  const auto cutDirection =
      misc::MakeAutoPointer<krSetCutDir>(krSetCutDir::kLookLength * task_.GetSize(), channelEnd);
  if (task_.helicalMode != krHelicalMode::None) cutDirection->StayOnLayer();
  layer->cutDirection = cutDirection;

  if (!task_.info.givenBlades.empty()) {
    TakeGivenBlades(*layer);
    PrepareTilting(*layer);
    FinishCuts(*layer);
    return layer;
  }

  krRotaryConfigurationSpace space, offsetSpace;
  DoCreateConfigurationSpace(space);
  const bool isOffset = DoCreateOffsetConfigurationSpace(space, offsetSpace);
  krRotaryConfigurationSpace& chosen = isOffset ? offsetSpace : space;
  positionCreator_->SetUseWitness(!isOffset);
  layer->SetData(chosen);
  if (task_.NeedsRaysOnly()) return layer;

  task_.AdvanceProgress(0.25);
  if (Helper::NeedRoughAreas(job)) {
    DivideSharedAreas(chosen);
    DoConvertRoughingFlows(chosen, *layer);
    DoPrepareHubShiftPattern(*layer);
    DoFindMaxSectionWidth(*layer, true);
  }
  if (Helper::NeedBlades(job)) {
    DoConvertBladeFlows(chosen, *layer);
    Show(*layer, "01_AfterConversion");
  }
  DoCreateTiltRailsFromCuts(*layer);
  if (isSlicedOnly) return layer;

  ArrangeCuts(*layer);
  FindStock();
  PrepareTilting(*layer);
  DoTrimSlices(*layer);
  task_.AdvanceProgress(0.5);
  FinishCuts(*layer);
  return layer;
}

void krImpellerLayerCreator::PrepareTilting(krImpellerLayer& layer) const {
  if (!Helper::IsContactBasedSlicing(*task_.GetParams())) DoEraseCutsBehindMaterial(layer);
  DoSetTiltInfo(layer);
  DoAssignRulings(layer);
  DoCreateTiltRailsByPreTilting(layer);
}

void krImpellerLayerCreator::FinishCuts(krImpellerLayer& layer) {
  DoFindFilletRadius(layer);
  if (task_.info.GetFindUntiltedCutsOnly()) return;
  const kr5axParams& job = *task_.GetParams();
  DoDistributePoints(layer, true);
  task_.AdvanceProgress(0.75);
  DoApplyTiltLines(layer);
  DoTiltCuts(layer);
  if (Helper::NeedRoughAreas(job)) layer.GetBlades().clear();
  DoExtendSlices(layer);
  layer.cutDirection->Do(layer);
  if (Helper::IsNewTilt(job) && !task_.TiltsByLines()) krUpdateToolDirections(positionCreator_).Do(layer);
  DoDistributePoints(layer, false);
  DoRotatePatterns(layer);
  Show(layer, "04_BeforeTilting");
  if (task_.IsBarrel()) DoFindContacts(layer);

  layer.plannedWays = layer.GetBlades().GetWays();
  // Flat tips touch the blades elsewhere than the ball that stands for them.
  if (task_.info.referenceRadius > 0 && task_.GetBullMajor() == 0) DoLeaveOutCutPlaces(layer);
  layer.plannedLength = layer.MeasureLength();
  if (!Helper::IsHubFinish(job)) layer.plannedAreas = layer.GetRoughAreas().Clone();
  // By what is planned: right below a shroud the tool has no room, but on the layers that follow.
  DoCheckHubCutsOnly(layer);
  DoTilt(layer);
  DoStoreEndToolDirs(layer);
  task_.AdvanceProgress(0.85);
  DoCheckCollisions(layer);
  // They aren't worth a way down: beside them as much stays.
  layer.GetBlades().EraseShreds(task_.GetToolRadius() / 2);
  if (reversesFinishedCuts_ || Helper::IsHubFinish(job)) DoCutFromBothEnds(layer);
  layer.GetRoughAreas().Filter();
  layer.GetBlades().Filter();
  if (!Helper::IsTiltLater(job)) krAngleChangeEnsurer(job.GetMaxAngleChange() * mathdef::kDegToRad).Do(layer);
  DoCreateAdaptiveRoughCuts(layer);
  Show(layer, "05_AfterTilting");
}

// Barrels lie along the blade that they touch.
void krImpellerLayerCreator::DoFindContacts(krImpellerLayer& layer) const {
  const double reach =
      task_.GetToolRadius() + std::max(task_.GetBladeOffset(), 0.0) + 10 * task_.GetCalcTol();
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        for (const auto& position : *cut) {
          const auto& center = position->GetSphereCenter();
          const auto contact = layer.contactAndNormalFinder->FindNearestBladePoint(center);
          if (!contact || cadcam::Distance(*contact, center) > reach) continue;
          position->referencePoint = *contact;
          position->referenceNormal = (center - *contact).Normalized();
        }
      }
    }
  }
}

void krImpellerLayerCreator::Show(const krImpellerLayer& layer, const std::string& stage) const {
  if (!task_.surroundings.visualizer) return;
  const krMultibladeDebugVisualizer& visualizer = *task_.surroundings.visualizer;
  const auto show = [&](const krSlice& slice, krMultibladeDebugVisualizer::Stage kind) {
    for (const auto& cut : slice) {
      cadcam::kr3dPolyLine<double> line;
      for (const auto& position : *cut) line.AddPoint(position->GetSphereCenter());
      visualizer.ShowPolyline(line, stage, kind, false);
    }
  };
  if (visualizer.IsShown(krMultibladeDebugVisualizer::Roughing)) {
    for (const auto& area : layer.GetRoughAreas()) {
      for (const auto& direction : {area->first, area->second}) {
        if (!direction) continue;
        for (const auto& [place, slice] : *direction) show(*slice, krMultibladeDebugVisualizer::Roughing);
      }
    }
  }
  if (visualizer.IsShown(krMultibladeDebugVisualizer::FinishingCuts)) {
    for (const auto& blade : layer.GetBlades()) {
      for (const auto& slice : *blade) show(*slice, krMultibladeDebugVisualizer::FinishingCuts);
    }
  }
}

}  // namespace RotConfSpace
