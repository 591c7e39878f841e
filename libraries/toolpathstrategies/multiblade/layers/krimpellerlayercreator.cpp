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
    : krImpellerLayerCreatorParams(params),
      impellerParams_(Helper::GetImpellerParams(*GetParams())),
      info_(info),
      surroundings_(surroundings),
      helicalMode_(Helper::GetHelicalMode(*GetParams())),
      isClockwise_(!Helper::IsCounterClockwise(*GetParams(), info.IsSecondCut())),
      checksFullTool_(GetBullMajor() > 0 || GetGeo()->checksFullToolAgainstHub) {
  if (info_.isAdaptivePreFinish) SetUpPreFinish();
  if (IsBarrel()) {
    // The tip goes along the layer, deeper than the ball that stands for the barrel.
    const double lift = std::max(0.0, GetToolCenterToTipDist() - GetToolRadius());
    for (double* offset : {&info_.upperHubOffset, &info_.upperShroudOffset}) *offset += lift;
    info_.SetHubOffset(info_.GetHubOffset() + lift);
    info_.SetShroudOffset(info_.GetShroudOffset() + lift);
  }
  contours_ = misc::MakeAutoPointer<krContourCreator>(impellerParams_, *GetGeo(), info_, GetCylCoordSpace(),
                                                      GetToolRadius(), GetCalcTol());
  SetUpPositions();
}

// The walls are finished all round each channel, a little above what was roughed.
void krImpellerLayerCreator::SetUpPreFinish() {
  using Direction = krImpellerCutParams::CutDirection;
  preFinishJob_ = misc::MakeAutoPointer<kr5axParams>(*GetParams());
  SetParams(preFinishJob_.Get());
  krImpellerParams& impeller = preFinishJob_->GetTpCalculationMethodsParams().GetImpellerParams();
  krImpellerCutParams& cut = impeller.GetCutParams();
  impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpBladeFinishing);
  cut.SetBladeFinishingMode(krImpellerCutParams::BladeFinishingMode::BfmPocket);
  cut.SetCutDirection(cut.GetCutDirection() == Direction::CdZigStartFromTrailEdge
                          ? Direction::CdZigStartFromLeadEdge
                          : Direction::CdZigStartFromTrailEdge);
  impellerParams_ = impeller;
  const double lift = krResearchProject::GetDoubleParam(*GetParams(), L"apfshift",
                                                        impeller.GetAdaptiveParams().GetPreFinishLift());
  info_.SetHubOffset(info_.GetHubOffset() + lift);
  info_.SetShroudOffset(info_.GetShroudOffset() + lift);
  // By then all channels are cleared down to here.
  info_.upperHubOffset = info_.GetHubOffset();
  info_.upperShroudOffset = info_.GetShroudOffset();
  info_.upperBlendValue = info_.GetBlendValue();
}

std::optional<std::pair<double, double>> krImpellerLayerCreator::GetAxisLimit() const {
  const krToolAxisControlParams& control = GetParams()->GetToolAxisControlParams();
  std::pair<double, double> limit{0, mathdef::kPi};
  bool isLimited = control.GetWOrtAngleLimitFlg();
  if (isLimited) {
    limit = {control.GetWOrtAngleLimitStart() * mathdef::kDegToRad,
             control.GetWOrtAngleLimitEnd() * mathdef::kDegToRad};
  }
  const double lowest = krResearchProject::GetDoubleParam(*GetParams(), L"MinAxisLimit", -1);
  const double highest = krResearchProject::GetDoubleParam(*GetParams(), L"MaxAxisLimit", -1);
  if (lowest > 0) isLimited = true, limit.first = lowest * mathdef::kDegToRad;
  if (highest > 0) isLimited = true, limit.second = highest * mathdef::kDegToRad;
  return isLimited ? std::optional(limit) : std::nullopt;
}

double krImpellerLayerCreator::GetBladeOffset() const {
  return info_.GetBladeOffset() + impellerParams_.GetOffsetAndClearanceParams().GetBladeOffset() +
         info_.extraBladeOffset;
}

void krImpellerLayerCreator::SetUpPositions() {
  staticPosCreator_ = misc::MakeAutoPointer<krStaticPosCreator>();
  staticPosCreator_->toolCenterToTipDist = GetToolCenterToTipDist();
  if (IsBarrel()) SetUpBarrelPositionCreator(*staticPosCreator_);
  if (IsBarrel() || checksFullTool_) {
    toolRetractor_ = misc::MakeAutoPointer<krImpellerToolRetractor>(
        info_, contours_, *GetCylCoordSpace(), GetBullMajor(), GetBullMinor(), GetCalcTol());
    staticPosCreator_->retractor = toolRetractor_;
  }

  const krRotaryConfigurationSpaceGeo& geo = *GetGeo();
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  if ((IsBarrel() || checksFullTool_) && geo.filletMesh)
    AddToRetractor(geo.filletMesh, offsets.GetBladeOffset(), false);
  // Below the ball that stands for it, a flat tip comes closer to walls that lean.
  if (GetBullMajor() > 0) {
    AddToRetractor(geo.GetBladeSurfacesCollOpt(), offsets.GetBladeOffset(), true);
    for (const auto& [mesh, clearance] : GetCheckSurfaces()) AddToRetractor(mesh, clearance, true, true);
    if (geo.hubMesh && HasSteps(*geo.GetFloorContour(), 2 * GetToolRadius()))
      AddToRetractor(geo.hubMesh, offsets.GetHubOffset() - GetCalcTol(), false);
  }
  if (IsBarrel()) AddToRetractor(geo.GetBladeSurfacesCollOpt(), offsets.GetBladeOffset(), false);
  if ((IsBarrel() || geo.checksFullToolAgainstHub) && geo.hubMesh)
    AddToRetractor(geo.hubMesh, offsets.GetHubOffset(), false);
  const bool isInChannels = Helper::NeedRoughAreas(*GetParams());
  if (GetBullMajor() > 0 && isInChannels) {
    AddToolBodyToRetractor();
    if (GetCheckSurfaces().empty() && !geo.checksFullToolAgainstHub)
      toolRetractor_->SetSectorCount(geo.sectorCount);
  }
  if (toolRetractor_) AddWaysToRetractor();
  if (GetBullMajor() > 0 && !isInChannels) SetUpBladeApproach();
  bladeChecker_ = MakeBladeChecker(GetBladeOffset());
  const bool isFlatRoughing = GetBullMajor() > 0 && isInChannels && !Helper::IsHubFinish(*GetParams());
  if (toolRetractor_ && (isFlatRoughing || info_.isAdaptive))
    toolRetractor_->GoOffWalls(bladeChecker_, GetToolCenterToTipDist());
  if (const auto surfaces = GetCheckSurfaces(); !surfaces.empty()) {
    checkSurfaceChecker_ =
        misc::MakeAutoPointer<krBallOnContourCollisionChecker>(GetCylCoordSpace(), GetToolRadius());
    for (const auto& [mesh, clearance] : surfaces) checkSurfaceChecker_->AddMesh(mesh, clearance);
  }

  krToolPositionCreator::Layer layer;
  layer.cylCoordSpace = GetCylCoordSpace();
  layer.definition = contours_->GetLayerDefinition();
  layer.contour = contours_->GetContour();
  layer.bladeChecker = bladeChecker_;
  layer.toolRadius = GetToolRadius();
  layer.tiltsAroundToolpath =
      impellerParams_.GetTiltParams().GetTiltAroundToolpathFlg() && Helper::NeedRoughAreas(*GetParams());
  layer.hasReferences = info_.hasReferences;
  positionCreator_ = misc::MakeAutoPointer<krToolPositionCreator>(layer);
  const auto limit = GetAxisLimit();
  if (limit && !Helper::IsNewTilt(*GetParams())) {
    positionCreator_->SetAxisLimit(
        krToolPositionCreator::AxisLimit{GetCylCoordSpace()->GetRotationAxis(), limit->first, limit->second});
  }
}

misc::krAutoPointer<krBallOnContourCollisionChecker> krImpellerLayerCreator::MakeBladeChecker(
    double clearance) const {
  const krRotaryConfigurationSpaceGeo& geo = *GetGeo();
  auto checker = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(GetCylCoordSpace(), GetToolRadius());
  checker->AddMesh(geo.GetBladeSurfacesCollOpt(), clearance);
  if (geo.GetBladeExtensionSurfacesCollOpt())
    checker->AddMesh(geo.GetBladeExtensionSurfacesCollOpt(), clearance);
  if (geo.filletMesh && !checksFullTool_) checker->AddMesh(geo.filletMesh, clearance);
  return checker;
}

krToolObstacle krImpellerLayerCreator::MakeObstacle(const krRotaryConfigurationSpaceGeo::CollMesh& mesh,
                                                    const cc::krCollOpPartsParams& parts, double tolerance,
                                                    double clearance) const {
  cc::krToolManager manager(tolerance);
  manager.SetTool(GetTool(), parts, GetUnits(), false);
  return {mesh, manager.GetCollTool(cc::krCollOpToolParams::FromOffset(clearance))};
}

std::vector<std::pair<krRotaryConfigurationSpaceGeo::CollMesh, double>>
krImpellerLayerCreator::GetCheckSurfaces() const {
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  std::vector<std::pair<krRotaryConfigurationSpaceGeo::CollMesh, double>> surfaces{
      {GetGeo()->GetCheckSurfacesCollOpt(), offsets.GetCheckSurfacesClearance()},
      {GetGeo()->GetCheck2SurfacesMesh(), offsets.GetCheck2SurfacesClearance()},
      {GetGeo()->collarMesh, offsets.GetHubOffset()}};
  std::erase_if(surfaces, [](const auto& surface) { return !surface.first; });
  return surfaces;
}

void krImpellerLayerCreator::AddToRetractor(const krRotaryConfigurationSpaceGeo::CollMesh& mesh,
                                            double clearance, bool isOnTheWayDown, bool isClamp) {
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = true;
  toolRetractor_->AddSurface(MakeObstacle(mesh, parts, GetCalcTol(), clearance), isOnTheWayDown, isClamp);
}

// Tools stand on what they cut but for the tolerance, and on their way they may pass as deep again. Clamps
// are also in the way of their holders.
void krImpellerLayerCreator::AddWaysToRetractor() {
  const krRotaryConfigurationSpaceGeo& geo = *GetGeo();
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = true;
  const double tolerance = toolRetractor_->GetAccuracy().tolerance;
  const auto make = [&](const krRotaryConfigurationSpaceGeo::CollMesh& mesh, double clearance) {
    return MakeObstacle(mesh, parts, 0.1 * GetCalcTol(), clearance - tolerance);
  };
  for (const auto& mesh : {geo.GetBladeSurfacesCollOpt(), geo.filletMesh})
    if (mesh) toolRetractor_->AddToWays(make(mesh, offsets.GetBladeOffset()));
  if (geo.hubMesh) toolRetractor_->AddToLeaps(make(geo.hubMesh, offsets.GetHubOffset() - tolerance));
  parts = MakeLoweredToolBlock();
  for (const auto& [mesh, clearance] : GetCheckSurfaces()) {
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
  const krRotaryConfigurationSpaceGeo& geo = *GetGeo();
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  cc::krCollOpPartsParams body = MakeLoweredToolBlock();
  body.checkCuttingPart = body.checkTip = false;
  const auto add = [&](const krRotaryConfigurationSpaceGeo::CollMesh& mesh, double clearance) {
    if (mesh) toolRetractor_->AddToBody(MakeObstacle(mesh, body, GetCalcTol(), clearance));
  };
  for (const auto& mesh :
       {geo.GetBladeSurfacesCollOpt(), geo.GetBladeExtensionSurfacesCollOpt(), geo.filletMesh})
    add(mesh, offsets.GetBladeOffset());
  add(geo.hubMesh, offsets.GetHubOffset());
  for (const auto& [mesh, clearance] : GetCheckSurfaces()) add(mesh, clearance);
}

void krImpellerLayerCreator::SetUpBladeApproach() {
  const krRotaryConfigurationSpaceGeo& geo = *GetGeo();
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  // Blends stand off the blade where they cut the hub.
  const double bladeOffset = GetBladeOffset() - info_.GetBladeOffset();
  // Less is no more than what cuts leave between them. Where the tool is to cut deeper than its corner is
  // round, the corner passes over edges that the ball touches.
  const double left = 10 * GetCalcTol() + std::max(0.0, -GetBullMinor() - bladeOffset);
  auto approach =
      misc::MakeAutoPointer<krBladeApproach>(GetBullMajor(), GetToolRadius() + bladeOffset, GetCalcTol());
  if (info_.isAdaptivePreFinish) approach->StayOnLayer();
  const bool cutsHub = Helper::IsBlendFinish(*GetParams());
  if (cutsHub) approach->CutHub(GetToolRadius() + offsets.GetHubOffset());
  // Hubs needn't be alike beside all blades: where they are cut, each way has to be found by itself.
  if (!cutsHub) approach->SetSectorCount(geo.sectorCount);
  cc::krCollOpPartsParams flutes;
  flutes.checkCuttingPart = true;
  const cc::krCollOpPartsParams tool = MakeLoweredToolBlock();
  cc::krCollOpPartsParams body = tool;
  body.checkCuttingPart = body.checkTip = false;
  const auto add = [&](const krRotaryConfigurationSpaceGeo::CollMesh& mesh, double distance,
                       double clearance) {
    if (!mesh) return;
    approach->AddSurface(MakeObstacle(mesh, flutes, 0.1 * GetCalcTol(), distance),
                         MakeObstacle(mesh, flutes, 0.1 * GetCalcTol(), distance + left));
    approach->AddObstacle(MakeObstacle(mesh, body, GetCalcTol(), clearance));
  };
  for (const auto& mesh :
       {geo.GetBladeSurfacesCollOpt(), geo.GetBladeExtensionSurfacesCollOpt(), geo.filletMesh})
    add(mesh, bladeOffset, offsets.GetBladeOffset());
  // On the hub it may stand already.
  const double onHub = offsets.GetHubOffset() - GetCalcTol() / 2;
  if (cutsHub) {
    add(geo.hubMesh, onHub, offsets.GetHubOffset());
  } else if (geo.hubMesh) {
    approach->AddFloor(MakeObstacle(geo.hubMesh, flutes, 0.1 * GetCalcTol(), onHub));
    approach->AddObstacle(MakeObstacle(geo.hubMesh, body, GetCalcTol(), offsets.GetHubOffset()));
  }
  for (const auto& [mesh, clearance] : GetCheckSurfaces())
    approach->AddClamp(MakeObstacle(mesh, tool, GetCalcTol(), clearance));
  staticPosCreator_->bladeApproach = approach;
}

void krImpellerLayerCreator::SetUpBarrelPositionCreator(krStaticPosCreator& creator) const {
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  for (const auto& mesh : {GetGeo()->GetBladeSurfacesCollOpt(), GetGeo()->filletMesh}) {
    if (!mesh) continue;
    creator.barrelChecks.push_back(
        MakeObstacle(mesh, parts, 0.1 * GetCalcTol(), GetBladeOffset() - info_.GetBladeOffset()));
  }
}

cc::krCollOpPartsParams krImpellerLayerCreator::MakeToolPartsBlock(double angle,
                                                                   double extraClearance) const {
  cc::krCollOpPartsParams parts = GetToolClearances(GetParams()->GetCollControl());
  for (auto* offsets : {&parts.holderOffsets, &parts.arborOffsets, &parts.shoulderOffsets}) {
    offsets->lower += extraClearance;
    offsets->upper += extraClearance;
  }
  // A flat tip is lowered onto its layer after it was tilted: all that hangs above comes down with it.
  const double descent = std::max(0.0, GetToolRadius() - GetToolCenterToTipDist());
  parts.holderOffsets.axial = parts.arborOffsets.axial = descent;
  const auto getReach = [&](int toolParts) { return GetTool()->GetBoundingBox(toolParts).max.x; };
  if (getReach(cadcam::ShoulderParts) > getReach(cadcam::CuttingPart)) parts.shoulderOffsets.axial = descent;
  parts.clearance += angle;
  parts.checkArbor = parts.checkHolder = impellerParams_.GetTiltParams().GetCheckArborAndHolderFlg();
  parts.checkCuttingPart = parts.checkTip = !IsBarrel();
  parts.checkShoulder = true;
  return parts;
}

void krImpellerLayerCreator::AdvanceProgress(double fraction) const {
  if (!surroundings_.progress) return;
  surroundings_.progress->SetFraction(surroundings_.progressStep ? surroundings_.progressStep->Advance()
                                                                 : fraction);
}

misc::krAutoPointer<krUntouchedPlaces> krImpellerLayerCreator::MakeUntouchedPlaces() const {
  using Cuts = krUntouchedPlaces::Cuts;
  const Cuts cuts = Helper::IsHubFinish(*GetParams())     ? Cuts::OnHub
                    : Helper::IsBlendFinish(*GetParams()) ? Cuts::InBlends
                                                          : Cuts::OnBlades;
  const auto places =
      misc::MakeAutoPointer<krUntouchedPlaces>(cuts, GetBullMajor(), GetBullMinor(), GetCalcTol());
  const krRotaryConfigurationSpaceGeo& geo = *GetGeo();
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  // Blends stand off the blade where they cut the hub.
  const double onBlades = GetBladeOffset() - info_.GetBladeOffset(), onHub = offsets.GetHubOffset();
  for (const auto& mesh : {geo.GetBladeSurfacesCollOpt(), geo.filletMesh})
    places->AddObstacle(mesh, onBlades);
  places->AddObstacle(geo.hubMesh, onHub);
  if (cuts != Cuts::OnBlades) places->AddSurfaces(geo.GetFloorSurface(), onHub);
  if (cuts == Cuts::OnHub) {
    krTurnedBlank channels{*GetCylCoordSpace(), geo.bladeSilhouette};
    if (!channels.outline.GetPoints().empty())
      channels.outline.AddPoint(channels.outline.GetPoints().front());
    places->SetChannels(std::move(channels));
    return places;
  }
  for (const auto* meshes : {&geo.GetBladeSurfaces(), &geo.fillets}) places->AddSurfaces(*meshes, onBlades);
  // Where the cuts of blends are spread by their number, the stepover may be anything.
  places->AllowSpacing(cuts == Cuts::InBlends
                           ? std::min(impellerParams_.GetBlendFinishParams().GetStepover(), GetToolRadius())
                           : info_.depth);
  return places;
}

misc::krAutoPointer<krImpellerLayer> krImpellerLayerCreator::Create() {
  const kr5axParams& job = *GetParams();
  const bool isSlicedOnly = krResearchProject::GetBoolParam(job, L"GenericSlicing", false);

  auto layer = misc::MakeAutoPointer<krImpellerLayer>();
  layer->SetPointCreator(staticPosCreator_);
  layer->toolRetractor = toolRetractor_;
  layer->positionCreator = positionCreator_;
  layer->retractToLayer = misc::MakeAutoPointer<krRetractToLayer>(info_, contours_, *GetCylCoordSpace(),
                                                                  GetCalcTol(), bladeChecker_);
  layer->contactAndNormalFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
      bladeChecker_, GetGeo()->GetFloorContour(), GetCylCoordSpace(), GetToolCenterToTipDist());
  if (staticPosCreator_->bladeApproach || (GetBullMajor() > 0 && Helper::IsHubFinish(job)))
    layer->untouchedPlaces = MakeUntouchedPlaces();
  layer->contour = contours_->GetContour();
  if (!layer->contour->GetContour()) return layer;
  const double channelEnd = Helper::NeedRoughAreas(job) ? krSetCutDir::kChannelEnd * GetSize() : 0;
  const auto cutDirection =
      misc::MakeAutoPointer<krSetCutDir>(krSetCutDir::kLookLength * GetSize(), channelEnd);
  if (helicalMode_ != krHelicalMode::None) cutDirection->StayOnLayer();
  layer->cutDirection = cutDirection;

  if (!info_.givenBlades.empty()) {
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
  if (NeedsRaysOnly()) return layer;

  AdvanceProgress(0.25);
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
  AdvanceProgress(0.5);
  FinishCuts(*layer);
  return layer;
}

void krImpellerLayerCreator::PrepareTilting(krImpellerLayer& layer) const {
  if (!Helper::IsContactBasedSlicing(*GetParams())) DoEraseCutsBehindMaterial(layer);
  DoSetTiltInfo(layer);
  DoAssignRulings(layer);
  DoCreateTiltRailsByPreTilting(layer);
}

void krImpellerLayerCreator::FinishCuts(krImpellerLayer& layer) {
  DoFindFilletRadius(layer);
  if (info_.GetFindUntiltedCutsOnly()) return;
  const kr5axParams& job = *GetParams();
  DoDistributePoints(layer, true);
  AdvanceProgress(0.75);
  DoApplyTiltLines(layer);
  DoTiltCuts(layer);
  if (Helper::NeedRoughAreas(job)) layer.GetBlades().clear();
  DoExtendSlices(layer);
  layer.cutDirection->Do(layer);
  if (Helper::IsNewTilt(job) && !TiltsByLines()) krUpdateToolDirections(positionCreator_).Do(layer);
  DoDistributePoints(layer, false);
  DoRotatePatterns(layer);
  Show(layer, "04_BeforeTilting");
  if (IsBarrel()) DoFindContacts(layer);

  layer.plannedWays = layer.GetBlades().GetWays();
  // Flat tips touch the blades elsewhere than the ball that stands for them.
  if (info_.referenceRadius > 0 && GetBullMajor() == 0) DoLeaveOutCutPlaces(layer);
  layer.plannedLength = layer.MeasureLength();
  if (!Helper::IsHubFinish(job)) layer.plannedAreas = layer.GetRoughAreas().Clone();
  // By what is planned: right below a shroud the tool has no room, but on the layers that follow.
  DoCheckHubCutsOnly(layer);
  DoTilt(layer);
  DoStoreEndToolDirs(layer);
  AdvanceProgress(0.85);
  DoCheckCollisions(layer);
  // They aren't worth a way down: beside them as much stays.
  layer.GetBlades().EraseShreds(GetToolRadius() / 2);
  if (reversesFinishedCuts_ || Helper::IsHubFinish(job)) DoCutFromBothEnds(layer);
  layer.GetRoughAreas().Filter();
  layer.GetBlades().Filter();
  if (!Helper::IsTiltLater(job)) krAngleChangeEnsurer(job.GetMaxAngleChange() * mathdef::kDegToRad).Do(layer);
  DoCreateAdaptiveRoughCuts(layer);
  Show(layer, "05_AfterTilting");
}

// Barrels lie along the blade that they touch.
void krImpellerLayerCreator::DoFindContacts(krImpellerLayer& layer) const {
  const double reach = GetToolRadius() + std::max(GetBladeOffset(), 0.0) + 10 * GetCalcTol();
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
  if (!surroundings_.visualizer) return;
  const krMultibladeDebugVisualizer& visualizer = *surroundings_.visualizer;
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
