#include "toolpathstrategies/multiblade/output/krroughingstock.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "engine/link/collectplaces.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/computemeridiansilhouette.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krimpellerrotationparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/output/findbarends.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {

namespace {

using Space = cadcam::krTCylCoordSpace<double>;

const krImpellerOffsetAndClearanceParams& GetOffsets(const kr5axParams& params) {
  return krImpellerParamsHelper::GetImpellerParams(params).GetOffsetAndClearanceParams();
}

// Other jobs leave stock on purpose, or don't know what stands beside their channels.
bool ClearsAllChannels(const kr5axParams& params) {
  const krImpellerParams& impeller = krImpellerParamsHelper::GetImpellerParams(params);
  return impeller.GetRotationParams().GetMachineSegmentsMode() !=
             krImpellerRotationParams::MachineSegmentsMode::MsmMachineByGeometry &&
         (krImpellerParamsHelper::IsAdaptive(params) ||
          impeller.GetCutParams().GetCutsPerSectionMode() ==
              krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
}

// What the job begins on: its stock, or else all that the blades sweep when they turn, with the hub.
krTurnedBlank FindBlank(const kr5axGeoSet& surfaces, const Space& axis, double tolerance) {
  const kr5axImpellerGeos& wheel = surfaces.ImpellerGeos;
  meshtools::krMeshes meshes;
  const auto add = [&](const kr5axMeshes& some) {
    if (some) meshes.insert(meshes.end(), some->begin(), some->end());
  };
  add(surfaces.StockDefinition);
  if (meshes.empty()) {
    for (const kr5axMeshes& some :
         {wheel.HubSurfaces, wheel.BladeSurfaces, wheel.FilletSurfaces, wheel.ShroudSurfaces})
      add(some);
  }
  return MakeTurnedBlank(axis, meshes, tolerance);
}

// As jobs do that follow others.
bool LeavesOutUpperLayers(const kr5axParams& params) {
  using Helper = krImpellerParamsHelper;
  const krImpellerMachLayerDefParams& layers = Helper::GetImpellerParams(params).GetMachLayerDefParams();
  if (research::kStripe.Get(params)) return true;
  if (Helper::IsOffsetFromHub(params)) return layers.GetLimitNumberOfLayersFlg();
  return GetOffsets(params).GetShroudOffset() < 0 ||
         (Helper::IsBlendBetweenHubAndShroud(params) && layers.GetBlendStartPercent() > 0);
}

cadcam::kr2dPolyLine<double> Close(cadcam::kr2dPolyLine<double> outline, double tolerance) {
  if (outline.GetPoints().empty()) return outline;
  outline.AddPoint(cadcam::krTPoint2d<double>(outline.GetPoints().front()));
  cadcam::kr2dPolyLineCleaner::Clean(outline, tolerance);
  return outline;
}

}  // namespace

krRoughingStock::krRoughingStock(const kr5axParams& params, const kr5axGeoSet& surfaces,
                                 const C5AxisTool& tool, const krWheel& wheel,
                                 const krMultiLayerRotConfSpace::Layers& layers)
    : params_(params),
      tool_(tool),
      outline_(tool),
      tips_(StraightenEnds(*wheel.topContour, tool.GetDiameter() / 2)),
      blank_(FindBlank(surfaces, *wheel.space, 0.01 * tool.GetDiameter())) {
  const Space& axis = *wheel.space;
  const auto first = std::ranges::find_if(layers, [](const auto& layer) { return layer && layer->contour; });
  if (first == layers.end()) return;
  firstLayer_ = lastLayer_ = (*first)->contour->GetContour();
  for (const auto& layer : layers) {
    if (layer && layer->contour) lastLayer_ = layer->contour->GetContour();
  }
  layerHeight_ = (*first)->layerHeight;
  if ((*first)->tilter) shortWay_ = (*first)->tilter->GetShortWay();
  hasStock_ = HasNonEmptyGeometry(surfaces.StockDefinition);
  if (hasStock_) {
    const auto hub =
        ComputeMeridianTop(axis.GetOrigin(), axis.GetRotationAxis() * GetFacing(*tips_), wheel.hub);
    front_ = FindFront(*tips_, wheel.bladeSilhouette, hub, blank_,
                       {.toolRadius = tool.GetDiameter() / 2,
                        .hubOffset = GetOffsets(params).GetHubOffset(),
                        .bladeOffset = GetOffsets(params).GetBladeOffset()});
  }
  // Tips that are nearer to a boss than to the hub below them may stand above all layers, too.
  beginsOnBlank_ = AreBladesAboveFirstLayer(wheel) ? !LeavesOutUpperLayers(params) : hasStock_;
  const auto getHeightAboveRest = [&](const cadcam::krTPoint2d<double>& place) {
    return firstLayer_->GetSignedDistance(axis, axis.ToCartesian({place.x, place.y, 0})) - layerHeight_;
  };
  // Links also beware of the room between hub and shroud in front of the blades, which was turned out before.
  solid_ = krBlankMap(
      hasStock_ ? blank_ : krTurnedBlank{axis, Close(wheel.bladeSilhouette, 0.005 * tool.GetDiameter())},
      [this](const Point& p) { return WasCutBefore(p); },
      beginsOnBlank_ ? krBlankMap::GetHeightAboveRest() : getHeightAboveRest);
  // Of layers that are too deep for the flutes the host has been told.
  if (!solid_.IsEmpty() && layerHeight_ <= outline_.GetFluteLength() + params.GetCutTolerance())
    body_.emplace(solid_, outline_, GetBodyOptions());
}

// Farther than what this layer is to take.
bool krRoughingStock::AreBladesAboveFirstLayer(const krWheel& wheel) const {
  constexpr double kSlack = 1.5;  // the next layer would leave twice its height
  const Space& axis = blank_.space;
  return std::ranges::any_of(wheel.bladeSilhouette.GetPoints(), [&](const auto& place) {
    return firstLayer_->GetSignedDistance(axis, axis.ToCartesian({place.x, place.y, 0})) >
           kSlack * layerHeight_;
  });
}

// Jobs that begin lower down follow others. They are handed the first blank, too. Those that begin at the
// blades' tips find all that a bar or a casting has above these.
bool krRoughingStock::WasCutBefore(const Point& p) const {
  return !beginsOnBlank_ && firstLayer_->GetSignedDistance(blank_.space, p) > layerHeight_;
}

// Tools are tilted as if the layers above were cleared. These leave something where the tool had no room, and
// between cuts that lie far apart; and short flutes may not reach up to them.
krBodyInStock::Options krRoughingStock::GetBodyOptions() const {
  krBodyInStock::Options options;
  if (!krImpellerParamsHelper::GetImpellerParams(params_).GetTiltParams().GetCheckArborAndHolderFlg())
    options.length = tool_.GetTool()->GetShoulderLength();
  if (shortWay_ > 0) options.fastestTurn = kSharpTurn / shortWay_;
  return options;
}

krStepOptions krRoughingStock::GetStepOptions() const {
  const double highest = 1.5 * layerHeight_;  // layers may lie unevenly
  krStepOptions options{.depth = std::max(highest, tool_.GetDiameter()), .layerHeight = highest};
  if (shortWay_ > 0) options.fastestTurn = kSharpTurn / shortWay_;
  return options;
}

krRoundsOptions krRoughingStock::GetRoundsOptions() const {
  const krImpellerParams& impeller = krImpellerParamsHelper::GetImpellerParams(params_);
  const krImpellerTrimAndExtendParams& lengths = impeller.GetTrimAndExtendParams();
  const krImpellerOffsetAndClearanceParams& offsets = GetOffsets(params_);
  const krToolAxisControlParams& axis = params_.GetToolAxisControlParams();
  const double highest = std::min(0.85 * GetStepOptions().depth, 0.9 * outline_.GetFluteLength());
  krRoundsOptions options{
      .depth = std::min(layerHeight_, highest),  // also in hard metal, where layers are thin for the mill
      .stepover = std::min(impeller.GetCutParams().GetStepover(), 0.8 * tool_.GetDiameter()),
      // Shanks and holders of later tools pass closely above the blades.
      .lowest = 0.1 * layerHeight_ + offsets.GetBladeOffset(),
      .beyondTrailingEdge = lengths.GetTrailTangentialExtensionLen(),
      .beyondLeadingEdge = lengths.GetLeadTangentialExtensionLen(),
      .tolerance = params_.GetCutTolerance(),
      .maxTurn = (params_.GetMaxAngleChange() > 0 ? params_.GetMaxAngleChange() : 10) * mathdef::kDegToRad,
      .isClimb = impeller.GetCutParams().GetCutMethod() == krImpellerCutParams::CutMethod::CmClimb,
      .front = front_};
  if (axis.GetWOrtAngleLimitFlg()) {
    options.leastTilt = axis.GetWOrtAngleLimitStart() * mathdef::kDegToRad;
    options.greatestTilt = axis.GetWOrtAngleLimitEnd() * mathdef::kDegToRad;
  }
  return options;
}

void krRoughingStock::MillBarDown(TPCuts& cuts, krLinkCollisionUtils& collisions,
                                  interact::krUpdateHandlerExecutant& progress) const {
  using Attributes = cadcam::krTPGenericAttributes;
  if (!hasStock_ || !beginsOnBlank_ || cuts.GetPassList().empty()) return;
  const auto isFree = [&](const CContour& round) {
    progress.CheckAbort();
    return !collisions.IsCollide(round);
  };
  pass rounds;
  for (const auto& round : MillDownToTips(blank_, *tips_, outline_, GetRoundsOptions(), isFree)) {
    round->SetAttribute<Attributes::LayerIndex>(0);
    rounds.GetSliceList().emplace_back().GetContList().push_back(round);
  }
  if (rounds.GetSliceList().empty()) return;
  const auto getFirst = [](const pass& some) -> CContour& {
    return *some.GetSliceList().front().GetContList().front();
  };
  getFirst(rounds).SetAttribute<Attributes::LostChannels>(
      getFirst(cuts.GetPassList().front()).GetAttribute<Attributes::LostChannels>());
  cuts.GetPassList().push_front(std::move(rounds));
}

void krRoughingStock::ClearWays(TPCuts& cuts, krCartesianLinker& linker, krLinkCollisionUtils& collisions,
                                interact::krUpdateHandlerExecutant& progress) {
  if (shortWay_ > 0) linker.SetSharpTurn(kTurnOnTheSpot, shortWay_);
  linker.SetBlank(blank_, outline_,
                  [this](const Point& p) { return solid_.GetDistance(p) <= 0 && solid_.IsInside(p); });
  if (solid_.IsEmpty()) return;
  keepsBodyOut_ = body_ && ClearsAllChannels(params_);
  if (keepsBodyOut_) MillBarDown(cuts, collisions, progress);
  {
    krShrinkingStock stock(solid_, outline_, GetContours(cuts));
    planned_.emplace(outline_, stock.GetStops());
    if (!body_) return;
    const auto part = progress.CreateChild(L"krBodyInStock::CutWayForShank", 0, 0, 0.8);
    wasBodyInStock_ = body_->CutWayForShank(cuts, stock, collisions, *part) == krBodyInStock::Ways::All;
  }
  if (!keepsBodyOut_) return;
  // Others take what their cuts have left on purpose, mostly with the tool's side.
  CutInSteps(solid_, outline_, GetStepOptions(), cuts, collisions,
             *progress.CreateChild(L"CutInSteps", 0, 0.8, 1));
  linker.KeepOutOfStock(*body_);
}

// Lower than a layer above the tips nothing is in the way of a shank, and on the blades the flutes take some
// more: the skin of a casting stays where clamps stop rounds. Beyond an edge tools lean out over what stands
// there, by up to 45 degrees from the lowest layer on. Farther out a chuck may hold the rest.
krRoughingStock::Rests krRoughingStock::SampleAboveTips() const {
  Rests rests;
  if (!hasStock_ || !beginsOnBlank_) return rests;
  // Others leave something between their cuts that no longer ones would take.
  const double lowestShank = ClearsAllChannels(params_) ? 2 * tool_.GetDiameter() : 1e308;
  cadcam::kr2dBoundingBox<double> box;
  for (const auto& p : blank_.outline.GetPoints()) box.Extend(p);
  // Of the blank's size where the tool is thin: there would be too many.
  const double step = std::max(tool_.GetDiameter() / 4, box.GetDiagonalLength() / 100);
  for (double radius = step / 2; radius < box.max.x; radius += step) {
    const int count = std::max(1, static_cast<int>(2 * mathdef::kPi * radius / step));
    const double volume = step * step * 2 * mathdef::kPi * radius / count;
    for (double height = box.min.y + step / 2; height < box.max.y; height += step) {
      const krContour::Point place(radius, height);
      if (!blank_.IsInside(place) || (front_ && front_->IsInHub(place))) continue;
      const double t = tips_->GetTAtPoint(radius, height), beyond = std::max(-t, t - tips_->GetLength());
      const double aboveTips = GetHeightAboveTips(*tips_, place);
      if (beyond <= 0) {
        if (aboveTips <= layerHeight_ + tool_.GetDiameter() / 2) continue;
      } else {
        const double aboveLayers = GetHeightAboveTips(*lastLayer_, place);
        if ((aboveTips <= layerHeight_ && aboveLayers <= lowestShank) || aboveLayers <= beyond) continue;
      }
      Rest& rest = beyond <= 0 ? rests.aboveBlades
                   : t < 0     ? rests.beyondTrailingEdge
                               : rests.beyondLeadingEdge;
      rest.width = std::max(rest.width, beyond + step / 2);
      for (int i = 0; i < count; ++i)
        rest.samples.push_back(
            {blank_.space.ToCartesian({radius, height, 2 * mathdef::kPi * i / count}), volume});
    }
  }
  return rests;
}

void krRoughingStock::Compare(const TPCuts& cuts, const std::function<bool(const Point&)>& hasRoom,
                              interact::krUpdateHandlerExecutant& progress, krLeftovers& leftovers) const {
  using Ways = krBodyInStock::Ways;
  if (!planned_) return;
  krShrinkingStock stock(solid_, outline_, GetContours(cuts));
  if (body_) {
    const bool areCutsClear = keepsBodyOut_ || (!wasBodyInStock_ && !leftovers.hasEnclosedCuts);
    leftovers.isInWay =
        body_->Occurs(cuts, stock, progress, areCutsClear ? Ways::Links : Ways::All, &leftovers.inWay);
  }
  const auto isLumpLeft = [&](const std::vector<krPlannedStock::Sample>& samples, krLeftovers::Place& place,
                              double size) {
    krLeftovers::Place found;
    if (samples.empty() ||
        krPlannedStock::MeasureLeft(samples, stock, hasRoom, progress, &found) <= std::pow(size, 3))
      return false;
    place = found;
    return true;
  };
  const krImpellerTrimAndExtendParams& lengths =
      krImpellerParamsHelper::GetImpellerParams(params_).GetTrimAndExtendParams();
  // Who types in the lengths as they are shown isn't asked for more.
  const double digits = params_.GetUnits() == measures::krUnitsFactory::Inch ? 1e4 : 100;
  const Rests rests = SampleAboveTips();
  const bool clearsAll = ClearsAllChannels(params_);
  leftovers.isAboveTips =
      clearsAll && isLumpLeft(rests.aboveBlades.samples, leftovers.aboveTips, tool_.GetDiameter());
  for (const auto& [rest, length, needed] :
       {std::tuple(&rests.beyondLeadingEdge, lengths.GetLeadTangentialExtensionLen(),
                   &leftovers.beyondLeadingEdge),
        {&rests.beyondTrailingEdge, lengths.GetTrailTangentialExtensionLen(),
         &leftovers.beyondTrailingEdge}}) {
    const double enough = std::ceil((tool_.GetDiameter() / 2 + rest->width) * digits) / digits;
    // There, no flutes take the rest. Between cuts that are long enough thin ridges stay, which add up.
    const bool mayStand = clearsAll && length < enough;
    if (!isLumpLeft(rest->samples, leftovers.aboveTips, tool_.GetDiameter() / (mayStand ? 2 : 1))) continue;
    leftovers.isAboveTips = true;
    if (length < enough) *needed = enough;
  }
  if ((leftovers.hasEnclosedCuts || leftovers.hasShortenedCuts) &&
      planned_->IsLeftBy(stock, progress, &leftovers.offWays))
    return;
  leftovers.hasEnclosedCuts = leftovers.hasShortenedCuts = false;
  if (isLumpLeft(leftovers.doubtful, leftovers.inChannels, tool_.GetDiameter()))
    leftovers.isInChannels = true;
}

}  // namespace RotConfSpace
