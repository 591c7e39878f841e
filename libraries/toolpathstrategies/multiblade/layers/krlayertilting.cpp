#include "toolpathstrategies/multiblade/layers/krlayertilting.h"

#include <algorithm>
#include <cmath>

#include "collision/collmap/krtiltrotarymapcreator.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "params/kr5axparams.h"
#include "params/krimpellersmoothparams.h"
#include "params/krimpellertiltparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/rails/krsidetiltreportcreator.h"
#include "toolpathstrategies/multiblade/rails/krtiltcuts.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tool/krcheckcutcollisions.h"
#include "toolpathstrategies/multiblade/tool/krtemporarypositions.h"
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// Where the hub is finished. A flat tip that leans aside cuts with the side of its rim alone: it leaves steps
// between cuts, and a wedge below blades that lean over the hub. Leaning forwards, too, it is as round across
// the cut as a ball a little larger.
constexpr double kLargestSideTiltOfFlatTips = 5 * mathdef::kDegToRad;
constexpr double kLeadOfFlatTips = 20 * mathdef::kDegToRad;

// How far above the tip the ball that stands for a barrel lies beside it while the tool leans as it may. The
// flank of conical barrels touches below its end then: they stand that much higher than their ball, and their
// shank and holder pass above what would be in their way.
double GetHeightOfBall(const krBarrelFlank& barrel) {
  constexpr double kMeanRoom = 3 * mathdef::kDegToRad;  // see krNewTilter::GetLeastLean
  if (barrel.smallestLean <= 0) return barrel.widestHeight;
  const double lean = barrel.largestLean - kMeanRoom;
  const krToolPosition::Point normal(1, 0, 0), axis(std::sin(lean), 0, std::cos(lean));
  return barrel.widestHeight - std::max(0.0, barrel.GetShift(normal, axis).Dot(axis));
}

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
void SetEndDirections(const krImpellerLayerInfo::Transition& transition, double ramp,
                      const krToolPositionCreator& creator, krImpellerLayer& layer) {
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        if (cut->empty()) continue;
        cut->SetHeights();
        const krToolPosition::Point& start = cut->front()->GetSphereCenter();
        const bool isForward =
            cadcam::Distance(start, transition.start.point) < cadcam::Distance(start, transition.end.point);
        const double length = std::min(ramp, cut->GetLength() / 2);
        const auto &first = isForward ? transition.start : transition.end,
                   &last = isForward ? transition.end : transition.start;
        TurnEnd(*cut, true, first.direction, length, creator);
        TurnEnd(*cut, false, last.direction, length, creator);
      }
    }
  }
}

}  // namespace

void krLayerTilting::FindStock() {
  // Holders are large, also those of fine mills.
  const double detail = std::max(task_.GetToolRadius(), task_.GetSize() / 100), tolerance = 0.02 * detail;
  const cadcam::krTCylCoordSpace<double>& space = *task_.GetWheel().space;
  meshtools::krMeshes meshes;
  for (const auto& outline : task_.contours->GetStandingOutlines(task_.info, tolerance)) {
    meshes.push_back(meshtools::RevolveProfileAroundAxis(outline, space.GetRotationAxis(), space.GetOrigin(),
                                                         tolerance, task_.GetUnits(), true));
    const auto& points = meshes.back()->GetPoints();
    stockKey_.Calc(points.data(), points.size() * sizeof points[0]);
  }
  if (meshes.empty()) return;
  stock_ = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshes);
  stockPoints_ = SamplePoints(2 * detail, *task_.GetWheel().rotator, meshes);
}

std::optional<krSetTiltInfo> krLayerTilting::MakeSetTiltInfo(const krImpellerLayer& layer) const {
  using Strategy = krImpellerTiltParams::TiltStrategy;
  const krImpellerTiltParams& tilt = task_.impellerParams.GetTiltParams();
  const double up = tilt.GetLeadAngleTrailingToLeadingEdge() * mathdef::kDegToRad;
  const double down = tilt.GetLeadAngleLeadingToTrailingEdge() * mathdef::kDegToRad;
  krSetTiltInfo::LeadTilts trailingToLeading{{0, 0}}, leadingToTrailing{{0, 0}};
  if (tilt.GetTiltStrategy() == Strategy::TsFixedLeadLagAngle) {
    const double lead = tilt.GetLeadAngle() * mathdef::kDegToRad;
    trailingToLeading = {{0, tilt.GetSeparateZigZagLeadAngleFlg() ? up : lead}};
    leadingToTrailing = {{0, tilt.GetSeparateZigZagLeadAngleFlg() ? down : lead}};
    const bool asksForNoLead =
        trailingToLeading.begin()->second == 0 && leadingToTrailing.begin()->second == 0;
    if (asksForNoLead && task_.ball.cornerOffset > 0 && Helper::IsHubFinish(task_.GetParams()))
      trailingToLeading = leadingToTrailing = {{0, kLeadOfFlatTips}};
  } else if (tilt.GetTiltStrategy() == Strategy::TsLeadLagAngleSplitterAndTrailingEdge) {
    double lowest, highest;
    if (!layer.GetTBounds(lowest, highest)) return {};
    lowest = highest - task_.GetSize();
    leadingToTrailing = {{lowest, tilt.GetLeadAngleTrailingEdge() * mathdef::kDegToRad},
                         {highest, tilt.GetLeadAngleLeadingEdge() * mathdef::kDegToRad}};
    trailingToLeading = leadingToTrailing;
    if (tilt.GetSeparateZigZagLeadAngleFlg()) trailingToLeading = {{lowest, up}, {highest, down}};
  }
  return krSetTiltInfo(tool_.positionCreator, trailingToLeading, leadingToTrailing);
}

void krLayerTilting::SetLead(krImpellerLayer& layer) const {
  if (auto setTiltInfo = MakeSetTiltInfo(layer)) setTiltInfo->Do(layer);
}

// Only in blocked ones the tool has to find its way anew: it would lean back where it leant forwards.
void krLayerTilting::DoCutFromBothEnds(krImpellerLayer& layer) const {
  auto setTiltInfo = MakeSetTiltInfo(layer);
  for (const auto& area : layer.GetRoughAreas()) {
    if (!area->first == !area->second) continue;
    const krDirRoughingArea& known = area->GetDirection();
    const auto reversed = known.Reverse();
    if (Helper::IsHubFinish(task_.GetParams()) && layer.tilter && setTiltInfo && known.IsIncomplete()) {
      const auto untilted = known.untilted ? known.untilted->Reverse() : reversed->Clone();
      setTiltInfo->krForEachSlice::Do(*untilted);
      layer.cutDirection->krForEachSlice::Do(*untilted);
      reversed->untilted = untilted;
      layer.tilter->Do(*reversed, area->GetCutStep());
    }
    (area->first ? area->second : area->first) = reversed;
  }
}

// All that the tool keeps off.
void krLayerTilting::AddSurfaces(double extraClearance, krNewTilterParams& params) const {
  // Degrees by which tools keep more away than they must, so that cuts can be refined afterwards.
  const double clearance = extraClearance + (task_.cutsChannels ? 0.2 : 0);
  const cc::krCollOpPartsParams parts = tool_.MakeToolPartsBlock(clearance, 0);
  cc::krCollOpPartsParams mapParts =
      tool_.MakeToolPartsBlock(clearance, 0.25 * task_.GetParams().GetCutTolerance());

  const auto maps = misc::MakeAutoPointer<collMap::krTiltRotaryMapCreator>(*task_.GetWheel().rotator, 180);
  const auto checker = misc::MakeAutoPointer<cc::krCollOpMeshSet>(task_.GetTool(), parts);
  const auto& barrel = tool_.staticPosCreator->barrel;
  const double centerHeight = barrel ? GetHeightOfBall(*barrel) : task_.ball.GetCenterHeight();
  // Their kinds are the numbers by which collisions are traced back to them.
  const auto add = [&](const krWheel::Surface& surface,
                       const std::optional<cc::krCollOpPartsParams>& checked) {
    const double offset = surface.clearance, mapOffset = task_.info.extraBladeOffset + offset;
    params.mapMeshes.AddMesh(surface.kind, maps->GetToolCount());
    maps->AddTool(surface.points, task_.GetTool(),
                  {task_.GetToolRadius(),
                   centerHeight,
                   mapParts,
                   {0, mapOffset, mapOffset},
                   0.25 * task_.GetCalcTol(),
                   task_.ball.profileAngle});
    params.checkedMeshes.AddMesh(surface.kind, checker->GetTriangleCount());
    checker->AddMesh(surface.mesh, {task_.GetCalcTol(), offset, offset}, task_.GetCalcTol(), checked);
  };
  for (const krWheel::Surface& flank : task_.GetFlanks()) add(flank, {});
  // Barrels touch blades with their flutes on purpose, but no clamps.
  cc::krCollOpPartsParams withFlutes = parts;
  withFlutes.checkCuttingPart = true;
  for (const krWheel::Surface& clamp : task_.GetClamps()) add(clamp, withFlutes);
  // The ball touches the hub on purpose, but not the flutes above it.
  cc::krCollOpPartsParams aboveTip = parts;
  aboveTip.checkTip = false;
  for (const krWheel::Surface& hub : task_.GetSurfaces({krWheel::Hub})) add(hub, aboveTip);
  if (stock_ && parts.checkHolder) {
    // The flutes cut. Where they are hardly longer than their slot is deep, a shank stands in it whenever the
    // tool leans. Kept out of it, the tool would lose most cuts, and go down into what these leave.
    constexpr double kLongFlutes = 2;
    cc::krCollOpPartsParams body = parts;
    for (auto* all : {&body, &mapParts}) {
      all->checkCuttingPart = all->checkTip = false;
      all->checkShoulder = task_.GetTool()->GetFluteLength() > kLongFlutes * task_.info.depth;
    }
    add({krWheel::Stock, stock_, stockPoints_, 0}, body);
    params.layerMeshes = stockKey_;
  }
  for (cc::krCollOpMeshSet::Entry& entry : checker->GetEntries()) {
    const double offset = entry.offsets.GetOffsetValue();
    entry.manager.InitOffsetLadder(offset - task_.GetToolRadius(), offset, offset + 0.5 * task_.GetSize(),
                                   1000);
  }

  const auto besideBlades = misc::MakeAutoPointer<cc::krCollOpMeshSet>(*checker);
  std::erase_if(besideBlades->GetEntries(), [&](const cc::krCollOpMeshSet::Entry& entry) {
    const uint32_t kind = params.checkedMeshes.GetMeshId(entry.firstTriangle);
    return kind != krWheel::Hub && !krWheel::IsClamp(kind);
  });

  params.mapCreator = maps;
  params.besideBlades = besideBlades;
  params.collisionChecker = checker;
  const auto obstacles = std::make_shared<std::vector<krToolPosition::Point>>();
  for (const krWheel::Surface& clamp : task_.GetClamps())
    obstacles->insert(obstacles->end(), clamp.points.GetPoints().begin(), clamp.points.GetPoints().end());
  params.obstacles = obstacles;
}

void krLayerTilting::SetAngles(krNewTilterParams& params) const {
  const krImpellerTiltParams& tilt = task_.impellerParams.GetTiltParams();
  params.minLeadAngle =
      task_.info.isAdaptive ? kLeastAdaptiveLead : tilt.GetMinLeadAngle() * mathdef::kDegToRad;
  params.maxLeadAngle = tilt.GetMaxLeadAngle() * mathdef::kDegToRad;
  params.maxSideTiltAngle = tilt.GetMaxSideTiltAngle() * mathdef::kDegToRad;
  // On its way from blade to blade the tool has no side.
  if (task_.info.isAdaptive) params.maxSideTiltAngle = 0;
  params.standsUpright = task_.info.isAdaptive;
  // On the other side a flat tip that leans away from a blade is high above the hub.
  if (task_.ball.cornerOffset > 0 && Helper::IsHubFinish(task_.GetParams()))
    params.maxSideTiltAngle = std::min(params.maxSideTiltAngle, kLargestSideTiltOfFlatTips);
  if (const auto limit = task_.GetAxisLimit()) {
    std::tie(params.minAxisAngle, params.maxAxisAngle) = *limit;
    // Machines stop at the limit itself.
    constexpr double kSlack = krNewTilter::kAxisSlack;
    if (limit->second - limit->first > 10 * kSlack) {
      if (limit->first > 0) params.minAxisAngle += kSlack;
      params.maxAxisAngle -= kSlack;
    }
  }
}

krNewTilterParams krLayerTilting::MakeTilterParams(double extraClearance) const {
  krNewTilterParams params;
  AddSurfaces(extraClearance, params);
  SetAngles(params);
  params.progress = task_.progress;
  params.recentMaps = task_.shared.recentMaps;
  params.staticPosCreator = tool_.staticPosCreator;
  params.sectors = task_.GetWheel().sectors;
  params.calcTolerance = task_.GetCalcTol();
  params.impellerSize = task_.GetSize();
  // The finest mills cut wheels that are as small.
  const double millimetre =
      measures::krUnitsFactory::GetScaleFactor(measures::krUnitsFactory::Metric, task_.GetUnits());
  params.leastShortWay = std::min(task_.GetToolRadius(), millimetre);
  params.tipDescent = std::max(0.0, task_.GetToolRadius() - task_.ball.GetCenterHeight());
  params.levelsFinalCuts = !task_.info.isAdaptive && task_.cutsChannels;
  params.sideTiltSmoothDistance =
      task_.GetSize() * task_.impellerParams.GetSmoothParams().GetSideTiltSmoothPercentage() * 0.01;
  params.swellDistance = 4 * task_.GetToolRadius();
  params.comesFromBothEnds = Helper::IsHubFinish(task_.GetParams());
  params.keepCutEnds = task_.helicalMode != krHelicalMode::None && task_.info.transition;
  const int smoothing = research::kSmoothMethod.Get(task_.GetParams());
  if (smoothing >= 1 && smoothing <= 3) params.smoothing = static_cast<krTiltSmoothing>(smoothing);
  params.closedCutsAllowed = !research::kSeparateTilting.Get(task_.GetParams());
  // Directions that were chosen before are only left where something is in the way. Adaptive paths are made
  // afterwards, and have none.
  params.swarfTilt = !task_.info.isAdaptive && (Helper::IsSwarfTilt(task_.GetParams()) ||
                                                (task_.TiltsByLines() && !task_.info.tiltsForRails) ||
                                                !Helper::IsNewTilt(task_.GetParams()));
  params.checkPositionsOnly = !research::kPointDistByTol.Get(task_.GetParams());
  params.visualizer = task_.shared.job.visualizer;
  return params;
}

// What is chosen by these reports is checked once more, and mustn't fail by a rounding.
misc::krAutoPointer<krSideTiltReportCreator> krLayerTilting::MakeSideTiltReportCreator() const {
  const double margin = Helper::IsSwarfTilt(task_.GetParams()) ? 0.05 : 0.5;
  return misc::MakeAutoPointer<krSideTiltReportCreator>(
      tool_.positionCreator, tool_.staticPosCreator,
      krSideTiltReportCreator::Checks{MakeTilterParams(margin).collisionChecker, tool_.checkSurfaceChecker});
}

void krLayerTilting::LeanAside(krImpellerLayer& layer) const {
  const double smoothing = task_.impellerParams.GetSmoothParams().GetSideTiltSmoothPercentage();
  krTiltCuts(tool_.positionCreator, MakeSideTiltReportCreator(),
             {.maxSideTilt = task_.impellerParams.GetTiltParams().GetMaxSideTiltAngle() * mathdef::kDegToRad,
              .smoothingLength = 0.002 * task_.GetSize() * smoothing,
              .progress = task_.progress})
      .krForEachSlice::Do(layer);
}

void krLayerTilting::SetUpTilter(krImpellerLayer& layer) const {
  krNewTilterParams params = MakeTilterParams();
  // Along helices turns are spread once more when all layers are known.
  if (task_.helicalMode == krHelicalMode::None) params.contactFinder = layer.contactAndNormalFinder;
  // Directions that are only changed where something is in the way have to meet those at the ends.
  if (params.keepCutEnds)
    SetEndDirections(*task_.info.transition, params.swarfTilt ? params.swellDistance : 0,
                     *tool_.positionCreator, layer);
  const bool leavesGivenDirections = !Helper::IsNewTilt(task_.GetParams()) && task_.TiltsByLines() &&
                                     research::kSkipTiltAway.Get(task_.GetParams());
  if (leavesGivenDirections && !task_.info.tiltsForRails) return;
  layer.tilter =
      misc::MakeAutoPointer<krNewTilterInterface>(params, tool_.positionCreator, task_.shared.tiltCache);
}

void krLayerTilting::DoStoreEndToolDirs(krImpellerLayer& layer) const {
  layer.GetBlades().Filter();
  for (const auto& blade : layer.GetBlades()) {
    blade->startToolDir = blade->front()->front()->front()->GetToolDir();
    blade->endToolDir = blade->back()->back()->back()->GetToolDir();
  }
}

void krLayerTilting::EraseCutsInClamps(krImpellerLayer& layer) const {
  krCreateTemporaryPositionsBasedOnAngleChange(10 * mathdef::kDegToRad).Do(layer);
  krCheckCutCollisions(tool_.checkSurfaceChecker, task_.GetCalcTol()).Do(layer);
  krRemoveTemporaryPositions().Do(layer);
}

}  // namespace RotConfSpace
