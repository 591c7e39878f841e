// The last steps of a layer: how tools lean along its cuts.
#include "collision/collmap/krtiltrotarymapcreator.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "params/kr5axparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellersmoothparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krresearchproject.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayercreator.h"
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"
#include "toolpathstrategies/multiblade/rails/krsidetiltreportcreator.h"
#include "toolpathstrategies/multiblade/rails/krtiltcuts.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tool/krcheckcutcollisions.h"
#include "toolpathstrategies/multiblade/tool/krtemporarypositions.h"
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// The numbers by which collisions are traced back to their surfaces. The first ones repeat themselves round
// the wheel, see krRotaryConfigurationSpaceGeo::sectorCount.
enum MeshId : uint32_t {
  Blades,
  BladeExtensions,
  Fillets,
  Stock,
  CheckSurfaces,
  Check2Surfaces,
  Collars,
  Hub
};

// Where the hub is finished. A flat tip that leans aside cuts with the side of its rim alone: it leaves steps
// between cuts, and a wedge below blades that lean over the hub. Leaning forwards, too, it is as round across
// the cut as a ball a little larger.
constexpr double kLargestSideTiltOfFlatTips = 5 * mathdef::kDegToRad;
constexpr double kLeadOfFlatTips = 20 * mathdef::kDegToRad;

// Turns the tool at an end of a cut, and on the way to it as far as the ramp reaches.
void TurnEnd(krCut& cut, bool isStart, const krToolPosition::Point& direction, double ramp,
             const krToolPositionCreator& creator) {
  if (direction == krToolPosition::Point()) return;
  krToolPosition& end = isStart ? *cut.front() : *cut.back();
  krToolPositionCreator::UpdateToolDirReverse(end);
  const double lead = end.GetLeadTilt(), side = end.GetSideTilt();
  end.SetToolDir(direction);
  krToolPositionCreator::UpdateToolDirReverse(end);
  const double leadChange = end.GetLeadTilt() - lead;
  const double sideChange = mathdef::NormalizeAngleSigned(end.GetSideTilt() - side);
  for (const auto& position : cut) {
    const double distance = std::abs(position->GetHeight() - end.GetHeight());
    if (position.get() == &end || distance >= ramp) continue;
    const double s = 1 - distance / ramp, share = (3 - 2 * s) * s * s;
    krToolPositionCreator::UpdateToolDirReverse(*position);
    position->SetLeadTilt(position->GetLeadTilt() + share * leadChange);
    position->SetSideTilt(position->GetSideTilt() + share * sideChange);
    creator.UpdateToolDir(*position);
  }
}

// The tool comes from one layer and goes over to the next as it leans there.
void SetEndDirections(const krImpellerLayerInfo& info, double ramp, const krToolPositionCreator& creator,
                      krImpellerLayer& layer) {
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        if (cut->empty()) continue;
        cut->SetHeights();
        const krToolPosition::Point& start = cut->front()->GetSphereCenter();
        const bool isForward = cadcam::Distance(start, info.startReference.point) <
                               cadcam::Distance(start, info.endReference.point);
        const double length = std::min(ramp, cut->GetLength() / 2);
        const auto &first = isForward ? info.startReference : info.endReference,
                   &last = isForward ? info.endReference : info.startReference;
        TurnEnd(*cut, true, first.direction, length, creator);
        TurnEnd(*cut, false, last.direction, length, creator);
      }
    }
  }
}

}  // namespace

// What shanks and holders meet when the tool leans far over the channels.
void krImpellerLayerCreator::FindStock() {
  const bool isRoughing =
      impellerParams_.GetPatternParams().GetPattern() == krImpellerPatternParams::Pattern::IpRoughing;
  if ((!isRoughing && !info_.isAdaptivePreFinish) || Helper::IsSkipTilt(*GetParams())) return;
  // Holders are large, also those of fine mills.
  const double detail = std::max(GetToolRadius(), GetSize() / 100), tolerance = 0.02 * detail;
  const cadcam::krTCylCoordSpace<double>& space = *GetCylCoordSpace();
  meshtools::krMeshes meshes;
  for (const auto& outline : contours_->GetStandingOutlines(info_, tolerance)) {
    meshes.push_back(meshtools::RevolveProfileAroundAxis(outline, space.GetRotationAxis(), space.GetOrigin(),
                                                         tolerance, GetUnits(), true));
    const auto& points = meshes.back()->GetPoints();
    stockKey_.Calc(points.data(), points.size() * sizeof points[0]);
  }
  if (meshes.empty()) return;
  stock_ = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshes);
  stockPoints_ = SamplePoints(2 * detail, *GetVr(), meshes);
}

std::optional<krSetTiltInfo> krImpellerLayerCreator::MakeSetTiltInfo(const krImpellerLayer& layer) const {
  using Strategy = krImpellerTiltParams::TiltStrategy;
  const krImpellerTiltParams& tilt = impellerParams_.GetTiltParams();
  const double up = tilt.GetLeadAngleTrailingToLeadingEdge() * mathdef::kDegToRad;
  const double down = tilt.GetLeadAngleLeadingToTrailingEdge() * mathdef::kDegToRad;
  krSetTiltInfo::LeadTilts trailingToLeading{{0, 0}}, leadingToTrailing{{0, 0}};
  if (tilt.GetTiltStrategy() == Strategy::TsFixedLeadLagAngle) {
    const double lead = tilt.GetLeadAngle() * mathdef::kDegToRad;
    trailingToLeading = {{0, tilt.GetSeparateZigZagLeadAngleFlg() ? up : lead}};
    leadingToTrailing = {{0, tilt.GetSeparateZigZagLeadAngleFlg() ? down : lead}};
    const bool asksForNoLead =
        trailingToLeading.begin()->second == 0 && leadingToTrailing.begin()->second == 0;
    if (asksForNoLead && GetBullMajor() > 0 && Helper::IsHubFinish(*GetParams()))
      trailingToLeading = leadingToTrailing = {{0, kLeadOfFlatTips}};
  } else if (tilt.GetTiltStrategy() == Strategy::TsLeadLagAngleSplitterAndTrailingEdge) {
    double lowest, highest;
    if (!layer.GetTBounds(lowest, highest)) return {};
    lowest = highest - GetSize();
    leadingToTrailing = {{lowest, tilt.GetLeadAngleTrailingEdge() * mathdef::kDegToRad},
                         {highest, tilt.GetLeadAngleLeadingEdge() * mathdef::kDegToRad}};
    trailingToLeading = leadingToTrailing;
    if (tilt.GetSeparateZigZagLeadAngleFlg()) trailingToLeading = {{lowest, up}, {highest, down}};
  }
  return krSetTiltInfo(positionCreator_, trailingToLeading, leadingToTrailing);
}

void krImpellerLayerCreator::DoSetTiltInfo(krImpellerLayer& layer) const {
  if (auto setTiltInfo = MakeSetTiltInfo(layer)) setTiltInfo->Do(layer);
}

// Channels of a hub that are blocked on the way are cut from both ends, whatever the job's direction. Only
// there the tool has to find its way anew: it would lean back where it leant forwards.
void krImpellerLayerCreator::DoCutFromBothEnds(krImpellerLayer& layer) const {
  auto setTiltInfo = MakeSetTiltInfo(layer);
  for (const auto& area : layer.GetRoughAreas()) {
    if (!area->first == !area->second) continue;
    const krDirRoughingArea& known = area->first ? *area->first : *area->second;
    const auto reversed = known.Reverse();
    if (Helper::IsHubFinish(*GetParams()) && layer.tilter && setTiltInfo && known.IsIncomplete()) {
      const auto untilted = known.untilted ? known.untilted->Reverse() : reversed->Clone();
      setTiltInfo->krForEachSlice::Do(*untilted);
      layer.cutDirection->krForEachSlice::Do(*untilted);
      reversed->untilted = untilted;
      layer.tilter->Do(*reversed, area->GetCutStep());
    }
    (area->first ? area->second : area->first) = reversed;
  }
}

krNewTilterParams krImpellerLayerCreator::MakeTilterParams(double extraClearance) const {
  const krRotaryConfigurationSpaceGeo& geo = *GetGeo();
  const krImpellerTiltParams& tilt = impellerParams_.GetTiltParams();
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  // Degrees by which tools keep more away than they must, so that cuts can be refined afterwards.
  const double clearance = extraClearance + (Helper::NeedRoughAreas(*GetParams()) ? 0.2 : 0);
  const cc::krCollOpPartsParams parts = MakeToolPartsBlock(clearance, 0);
  cc::krCollOpPartsParams mapParts = MakeToolPartsBlock(clearance, 0.25 * GetParams()->GetCutTolerance());

  krNewTilterParams params;
  const auto maps = misc::MakeAutoPointer<collMap::krTiltRotaryMapCreator>(*GetVr(), 180);
  const auto checker = misc::MakeAutoPointer<cc::krCollOpMeshSet>(GetTool(), parts);
  const auto add = [&](MeshId id, const krRotaryConfigurationSpaceGeo::CollMesh& mesh,
                       const collMap::krObstacles& points, double offset,
                       const std::optional<cc::krCollOpPartsParams>& checked = {}) {
    if (!mesh) return;
    params.mapMeshes.AddMesh(id, maps->GetToolCount());
    const double mapOffset = info_.extraBladeOffset + offset;
    maps->AddTool(points, GetTool(),
                  {GetToolRadius(),
                   GetToolCenterToTipDist(),
                   mapParts,
                   {0, mapOffset, mapOffset},
                   0.25 * GetCalcTol(),
                   GetMinConeAngle()});
    params.checkedMeshes.AddMesh(id, checker->GetTriangleCount());
    checker->AddMesh(mesh, {GetCalcTol(), offset, offset}, GetCalcTol(), checked);
  };
  add(Blades, geo.GetBladeSurfacesCollOpt(), geo.bladePoints, offsets.GetBladeOffset());
  add(BladeExtensions, geo.GetBladeExtensionSurfacesCollOpt(), geo.bladeExtensionPoints,
      offsets.GetBladeOffset());
  if (!checksFullTool_) add(Fillets, geo.filletMesh, geo.filletPoints, offsets.GetBladeOffset());
  add(CheckSurfaces, geo.GetCheckSurfacesCollOpt(), geo.checkPoints, offsets.GetCheckSurfacesClearance());
  add(Check2Surfaces, geo.GetCheck2SurfacesMesh(), geo.check2Points, offsets.GetCheck2SurfacesClearance());
  add(Collars, geo.collarMesh, geo.collarPoints, offsets.GetHubOffset());
  if (geo.hubMesh) {
    // The ball touches the hub on purpose, but not the flutes above it.
    cc::krCollOpPartsParams body = parts;
    body.checkTip = false;
    add(Hub, geo.hubMesh, geo.hubPoints, offsets.GetHubOffset(), body);
  }
  if (stock_ && parts.checkHolder) {
    // The flutes cut. Where they are hardly longer than their slot is deep, a shank stands in it whenever the
    // tool leans. Kept out of it, the tool would lose most cuts, and go down into what these leave.
    constexpr double kLongFlutes = 2;
    cc::krCollOpPartsParams body = parts;
    for (auto* all : {&body, &mapParts}) {
      all->checkCuttingPart = all->checkTip = false;
      all->checkShoulder = GetTool()->GetFluteLength() > kLongFlutes * info_.depth;
    }
    add(Stock, stock_, stockPoints_, 0, body);
    params.layerMeshes = stockKey_;
  }
  for (cc::krCollOpMeshSet::Entry& entry : checker->GetEntries()) {
    const double offset = entry.offsets.GetOffsetValue();
    entry.manager.InitOffsetLadder(offset - GetToolRadius(), offset, offset + 0.5 * GetSize(), 1000);
  }

  const auto besideBlades = misc::MakeAutoPointer<cc::krCollOpMeshSet>(*checker);
  std::erase_if(besideBlades->GetEntries(), [&](const cc::krCollOpMeshSet::Entry& entry) {
    return params.checkedMeshes.GetMeshId(entry.firstTriangle) < CheckSurfaces;
  });

  params.progress = surroundings_.progress;
  params.mapCreator = maps;
  params.recentMaps = surroundings_.recentMaps;
  params.besideBlades = besideBlades;
  params.collisionChecker = checker;
  params.staticPosCreator = staticPosCreator_;
  auto obstacles = std::make_shared<std::vector<krToolPosition::Point>>(geo.checkPoints.GetPoints());
  for (const auto* others : {&geo.check2Points, &geo.collarPoints})
    obstacles->insert(obstacles->end(), others->GetPoints().begin(), others->GetPoints().end());
  params.obstacles = obstacles;
  params.sectorCount = geo.sectorCount;
  params.likeSectorCount = surroundings_.likeSectorCount;
  params.minLeadAngle = info_.isAdaptive ? kLeastAdaptiveLead : tilt.GetMinLeadAngle() * mathdef::kDegToRad;
  params.maxLeadAngle = tilt.GetMaxLeadAngle() * mathdef::kDegToRad;
  params.maxSideTiltAngle = tilt.GetMaxSideTiltAngle() * mathdef::kDegToRad;
  // On its way from blade to blade the tool has no side.
  if (info_.isAdaptive) params.maxSideTiltAngle = 0;
  params.standsUpright = info_.isAdaptive;
  // On the other side a flat tip that leans away from a blade is high above the hub.
  if (GetBullMajor() > 0 && Helper::IsHubFinish(*GetParams()))
    params.maxSideTiltAngle = std::min(params.maxSideTiltAngle, kLargestSideTiltOfFlatTips);
  if (const auto limit = GetAxisLimit()) std::tie(params.minAxisAngle, params.maxAxisAngle) = *limit;
  params.calcTolerance = GetCalcTol();
  params.impellerSize = GetSize();
  // The finest mills cut wheels that are as small.
  const double millimetre =
      measures::krUnitsFactory::GetScaleFactor(measures::krUnitsFactory::Metric, GetUnits());
  params.leastShortWay = std::min(GetToolRadius(), millimetre);
  params.tipDescent = std::max(0.0, GetToolRadius() - GetToolCenterToTipDist());
  params.levelsFinalCuts = !info_.isAdaptive && Helper::NeedRoughAreas(*GetParams());
  params.sideTiltSmoothDistance =
      GetSize() * impellerParams_.GetSmoothParams().GetSideTiltSmoothPercentage() * 0.01;
  params.swellDistance = 4 * GetToolRadius();
  params.comesFromBothEnds = Helper::IsHubFinish(*GetParams());
  params.keepCutEnds = helicalMode_ != krHelicalMode::None && info_.hasReferences;
  const int smoothing = krResearchProject::GetIntParam(*GetParams(), L"SmoothMethod", 0);
  if (smoothing >= 1 && smoothing <= 3) params.smoothing = static_cast<krTiltSmoothing>(smoothing);
  params.closedCutsAllowed = !krResearchProject::GetBoolParam(*GetParams(), L"SeparateTilting", false);
  // Directions that were chosen before are only left where something is in the way. Adaptive paths are made
  // afterwards, and have none.
  params.swarfTilt =
      !info_.isAdaptive && (Helper::IsSwarfTilt(*GetParams()) || (TiltsByLines() && info_.railMode != 2) ||
                            !Helper::IsNewTilt(*GetParams()));
  params.checkPositionsOnly = !krResearchProject::GetBoolParam(*GetParams(), L"PointDistByTol", true);
  params.visualizer = surroundings_.visualizer;
  return params;
}

// What is chosen by these reports is checked once more, and mustn't fail by a rounding.
misc::krAutoPointer<krSideTiltReportCreator> krImpellerLayerCreator::MakeSideTiltReportCreator() const {
  const double margin = Helper::IsSwarfTilt(*GetParams()) ? 0.05 : 0.5;
  return misc::MakeAutoPointer<krSideTiltReportCreator>(
      positionCreator_, staticPosCreator_,
      krSideTiltReportCreator::Checks{MakeTilterParams(margin).collisionChecker, checkSurfaceChecker_});
}

// The older way to tilt, which keeps the lead. What it can't solve is left to the tilter.
void krImpellerLayerCreator::DoTiltCuts(krImpellerLayer& layer) const {
  const kr5axParams& job = *GetParams();
  if (Helper::IsNewTilt(job) || TiltsByLines() || Helper::IsSkipTilt(job)) return;
  const double smoothing = impellerParams_.GetSmoothParams().GetSideTiltSmoothPercentage();
  krTiltCuts(positionCreator_, MakeSideTiltReportCreator(),
             {.maxSideTilt = impellerParams_.GetTiltParams().GetMaxSideTiltAngle() * mathdef::kDegToRad,
              .smoothingLength = 0.002 * GetSize() * smoothing,
              .progress = surroundings_.progress})
      .krForEachSlice::Do(layer);
}

void krImpellerLayerCreator::DoTilt(krImpellerLayer& layer) const {
  if (krResearchProject::GetBoolParam(*GetParams(), L"SkipTilt", false)) return;
  krNewTilterParams params = MakeTilterParams();
  // Along helices turns are spread once more when all layers are known.
  if (helicalMode_ == krHelicalMode::None) params.contactFinder = layer.contactAndNormalFinder;
  // Directions that are only changed where something is in the way have to meet those at the ends.
  if (params.keepCutEnds)
    SetEndDirections(info_, params.swarfTilt ? params.swellDistance : 0, *positionCreator_, layer);
  const bool leavesGivenDirections = !Helper::IsNewTilt(*GetParams()) && TiltsByLines() &&
                                     krResearchProject::GetBoolParam(*GetParams(), L"SkipTiltAway", false);
  if (leavesGivenDirections && info_.railMode != 2) return;
  layer.tilter =
      misc::MakeAutoPointer<krNewTilterInterface>(params, positionCreator_, surroundings_.tiltCache);
  if ((!Helper::IsTiltLater(*GetParams()) && !info_.isAdaptive) || info_.railMode == 2)
    layer.tilter->Do(layer);
}

void krImpellerLayerCreator::DoStoreEndToolDirs(krImpellerLayer& layer) const {
  if (helicalMode_ == krHelicalMode::None) return;
  layer.GetBlades().Filter();
  for (const auto& blade : layer.GetBlades()) {
    blade->startToolDir = blade->front()->front()->front()->GetToolDir();
    blade->endToolDir = blade->back()->back()->back()->GetToolDir();
  }
}

void krImpellerLayerCreator::DoCheckCollisions(krImpellerLayer& layer) const {
  if (!checkSurfaceChecker_ || krResearchProject::GetBoolParam(*GetParams(), L"SkipTilt", false) ||
      krResearchProject::GetBoolParam(*GetParams(), L"SkipCollCheck", false))
    return;
  krCreateTemporaryPositionsBasedOnAngleChange(10 * mathdef::kDegToRad).Do(layer);
  krCheckCutCollisions(checkSurfaceChecker_, GetCalcTol()).Do(layer);
  krRemoveTemporaryPositions().Do(layer);
}

}  // namespace RotConfSpace
