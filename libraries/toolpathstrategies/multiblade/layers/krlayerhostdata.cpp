/*
 * Builds layers just for their rails, turns these into proposals of how tools lean, and sets up
 * offsets that vary over the blades. For the tilt, a layer at the hub and sometimes one at the
 * shroud are merged blade by blade, reduced to the channels between blades if rough areas are
 * needed, shown to the host if its tilt lines are wanted, checked, and stored in the on-the-fly
 * data. Offsets come from a file or from that same data; in a third mode, rails are made and
 * stored there instead, and the job ends.
 */
#include "toolpathstrategies/multiblade/layers/krlayerhostdata.h"

#include <algorithm>
#include <cmath>

#include "engine/job/kronthefly5axdata.h"
#include "engine/job/kronthefly5axdatahandler.h"
#include "params/kr5axparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krtpengineex.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"
#include "toolpathstrategies/multiblade/layers/trimlayers.h"
#include "toolpathstrategies/multiblade/rails/createswarftiltrails.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

template <class T>
using BothSides = krBladeBothSidesTiltInfo<T>;

// Appends the second blade's entries side by side, so that those of the first stay in front and
// keep their indices.
template <class T>
BothSides<T> Join(BothSides<T> first, const BothSides<T>& second) {
  const auto join = [](auto list, const auto& more) {
    list.insert(list.end(), more.begin(), more.end());
    return list;
  };
  return {join(first.GetTiltInfoLeft(), second.GetTiltInfoLeft()),
          join(first.GetTiltInfoRight(), second.GetTiltInfoRight()),
          join(first.GetTiltInfoTop(), second.GetTiltInfoTop())};
}

// Channels lie between the first blade and the last one: these have one side to give, the others both.
template <class T, class Roughing>
void ShareOut(const std::vector<BothSides<T>>& blades, Roughing& roughing,
              void (Roughing::*setFirst)(const krBladeOneSideTiltInfo<T>&),
              void (Roughing::*setBetween)(const std::vector<BothSides<T>>&),
              void (Roughing::*setLast)(const krBladeOneSideTiltInfo<T>&)) {
  (roughing.*setFirst)(blades.front().GetTiltInfoRight());
  (roughing.*setBetween)({blades.begin() + 1, blades.end() - 1});
  (roughing.*setLast)(blades.back().GetTiltInfoLeft());
}

// The second layer may be missing.
void CollectFinishingTiltData(const krImpellerLayer& first, const krImpellerLayer* second,
                              krImpellerFinishingTiltPositions& positions,
                              krImpellerFinishingTiltLines& lines) {
  // Both lists get one entry per blade of the first layer, in the same order, so that one index
  // serves positions and lines alike.
  std::vector<BothSides<krTiltPosition>> allPositions;
  std::vector<BothSides<krTiltLine>> allLines;
  for (const auto& blade : first.GetBlades()) {
    allPositions.push_back(blade->GetTiltRail()->railPositions);
    allLines.push_back(blade->GetTiltRail()->tiltLines);
  }
  // The copy keeps the search on the first layer's own positions. Without it, points joined in an
  // earlier round would shift which blade counts as nearest for the later ones.
  const std::vector<BothSides<krTiltPosition>> firstPositions = allPositions;
  for (const auto& blade : second ? second->GetBlades() : krBlades()) {
    const auto& rail = blade->GetTiltRail();
    // A blade of the second layer without a rail or without a match is dropped: the first layer
    // alone decides how many blades there are.
    const auto i = rail ? FindNearestBlade(firstPositions, rail->railPositions) : std::nullopt;
    if (!i) continue;
    allPositions[*i] = Join(allPositions[*i], rail->railPositions);
    allLines[*i] = Join(allLines[*i], rail->tiltLines);
  }
  positions.SetBladesBothSidePositions(allPositions);
  lines.SetBladesBothSideLines(allLines);
}

void DeriveRoughingTiltData(const krImpellerFinishingTiltPositions& finishingPositions,
                            const krImpellerFinishingTiltLines& finishingLines,
                            krImpellerRoughingTiltPositions& positions, krImpellerRoughingTiltLines& lines) {
  using Positions = krImpellerRoughingTiltPositions;
  using Lines = krImpellerRoughingTiltLines;
  // A channel needs two blades. With one, the range from begin + 1 to end - 1 would run backwards,
  // and with none, front() would have nothing to return. The results then stay as they came in.
  // Four blades give the right side of the first, both sides of the second and third, and the left
  // side of the fourth.
  if (finishingPositions.GetBladesBothSidePositions().size() < 2) return;
  ShareOut(finishingPositions.GetBladesBothSidePositions(), positions, &Positions::SetLeftBladeTiltPositions,
           &Positions::SetBladesBothSidePositions, &Positions::SetRightBladeTiltPositions);
  ShareOut(finishingLines.GetBladesBothSideLines(), lines, &Lines::SetLeftBladeTiltLines,
           &Lines::SetBladesBothSideLines, &Lines::SetRightBladeTiltLines);
}

// Tools are to lean along them. Blades and lines count from 1.
void RequireDirections(size_t blade, const BothSides<krTiltLine>& lines) {
  const auto require = [&](const wchar_t* side, size_t i, const krTiltLine& line) {
    const auto getReason = [&](const wchar_t* fault) {
      return misc::krException(0, L"Tilt line " + misc::ToString(i + 1) + L" at the " + side + L" of blade " +
                                      misc::ToString(blade) + fault);
    };
    // The specific reason, with side, blade and line, travels inside the general exception, so
    // callers still meet the general one.
    if (!line || !line->first || !line->second) {
      const misc::krException reason = getReason(L" lacks an end.");
      throw misc::krException(0, L"Accessing KR_NULL pointer", &reason);
    }
    // One sum covers all six coordinates: an infinite or NaN one makes its difference infinite or
    // NaN, and adding the others can't make that finite again. The comparison below thus only sees
    // finite ends.
    const auto way = *line->second - *line->first;
    if (!std::isfinite(way.x + way.y + way.z)) throw getReason(L" has an end that isn't finite.");
    if (*line->first != *line->second) return;
    const misc::krException reason = getReason(L" has equal ends.");
    throw krcadcamException(2189, &reason);
  };
  const auto requireAll = [&](const wchar_t* side, const auto& all) {
    for (size_t i = 0; i < all.size(); ++i) require(side, i, all[i].second);
  };
  requireAll(L"left", lines.GetTiltInfoLeft());
  requireAll(L"right", lines.GetTiltInfoRight());
  requireAll(L"top", lines.GetTiltInfoTop());
}

void RequireDirections(const krImpellerFinishingTiltLines& lines) {
  const auto& blades = lines.GetBladesBothSideLines();
  for (size_t i = 0; i < blades.size(); ++i) RequireDirections(i + 1, blades[i]);
}

// Blades are numbered as in the finishing data: the first gives only its right side, the last only
// its left. With two blades between them, these are 2 and 3, and the last is 4.
void RequireDirections(const krImpellerRoughingTiltLines& lines) {
  const auto& between = lines.GetBladesBothSideLines();
  RequireDirections(1, {{}, lines.GetLeftBladeTiltLines().GetTiltInfo(), {}});
  for (size_t i = 0; i < between.size(); ++i) RequireDirections(i + 2, between[i]);
  RequireDirections(between.size() + 2, {lines.GetRightBladeTiltLines().GetTiltInfo(), {}, {}});
}

}  // namespace

// Layers at the hub and at the shroud give the places, and a first proposal.
krLayerHostData::Layer krLayerHostData::CreateTiltRailLayer(bool isAtShroud, bool isCoarse) {
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  const auto& range = task_.impellerParams.GetMachLayerDefParams();
  // At the shroud the offset is at most minus the tool's radius: for a diameter of 10, an offset
  // of 2 becomes -5, while -8 stays.
  const double shroudOffset = isAtShroud ? std::min(offsets.GetShroudOffset(), -task_.tool.GetDiameter() / 2)
                                         : offsets.GetShroudOffset();
  krImpellerLayerInfo info;
  info.SetHubOffset(offsets.GetHubOffset());
  info.SetShroudOffset(shroudOffset);
  info.SetBlendValue(isAtShroud ? 1 : 0);
  // The percentages run against the blend value, which is 1 at the shroud. A start of 20 percent
  // gives 0.8 there, an end of 90 percent gives 0.1 at the hub.
  if (Helper::IsBlendBetweenHubAndShroud(task_.params))
    info.SetBlendValue(1 - 0.01 * (isAtShroud ? range.GetBlendStartPercent() : range.GetBlendEndPercent()));
  info.lastStage = krImpellerLayerInfo::Stage::UntiltedCuts;
  info.isForRails = true;
  info.tiltsForRails = !Helper::IsSwarfTilt(task_.params) && research::kNewInterpolateMode.Get(task_.params);
  info.isCoarse = isCoarse;
  return maker_.CreateLayer(info);
}

bool krLayerHostData::ExchangeTiltDataWithHost() {
  const bool asksHost = task_.impellerParams.GetTiltParams().GetTiltStrategy() ==
                        krImpellerTiltParams::TiltStrategy::TsTiltLines;
  // Layers are costly, so none is made if neither the host nor a swarf tilt needs the rails.
  if (!asksHost && !Helper::IsSwarfTilt(task_.params)) return true;
  const Layer atHub = CreateTiltRailLayer(false, true);
  Layer atShroud;
  // Only a proposal to the host gets a second layer; for a swarf tilt alone the one at the hub has
  // to do.
  if (asksHost && wheel_.geo->shroudContour && !research::kGenericSlicing.Get(task_.params)) {
    atShroud = CreateTiltRailLayer(true, true);
    // A coarse layer can miss blades. Fewer than at the hub means that some would get no lines
    // from the shroud, so the layer is made once more, finely.
    if (atShroud->GetBlades().size() < atHub->GetBlades().size()) atShroud = CreateTiltRailLayer(true, false);
  }
  krImpellerFinishingTiltPositions positions;
  krImpellerFinishingTiltLines lines;
  CollectFinishingTiltData(*atHub, atShroud.Get(), positions, lines);
  if (!Helper::NeedRoughAreas(task_.params)) {
    // The host comes first, then the check, then the storing: a refusal or a line without
    // direction leaves the on-the-fly data as it was.
    if (asksHost && !onTheFlyDataHandler_.ExchangeImpellerFinishingTiltData(positions, lines)) return false;
    if (asksHost) RequireDirections(lines);
    // With no blades, tilt data that is stored already stays in place instead of being replaced by
    // empty lists.
    if (lines.GetBladesBothSideLines().empty()) return true;
    onTheFlyData_.SetFinishingTiltPositions(positions);
    onTheFlyData_.SetFinishingTiltLines(lines);
    return true;
  }
  krImpellerRoughingTiltPositions roughingPositions;
  krImpellerRoughingTiltLines roughingLines;
  // The roughing data is derived before the host is asked, so in this branch the host sees only
  // the channels' sides, and the finishing data stored below is the proposal as collected.
  DeriveRoughingTiltData(positions, lines, roughingPositions, roughingLines);
  if (asksHost && !onTheFlyDataHandler_.ExchangeImpellerRoughingTiltData(roughingPositions, roughingLines))
    return false;
  if (asksHost) RequireDirections(roughingLines);
  // Fewer than two blades lead here unless the host adds lines. Nothing is stored then, not even
  // the finishing data.
  if (roughingLines.GetLeftBladeTiltLines().GetTiltInfo().empty() &&
      roughingLines.GetBladesBothSideLines().empty() &&
      roughingLines.GetRightBladeTiltLines().GetTiltInfo().empty())
    return true;
  onTheFlyData_.SetFinishingTiltPositions(positions);
  onTheFlyData_.SetFinishingTiltLines(lines);
  onTheFlyData_.SetRoughingTiltPositions(roughingPositions);
  onTheFlyData_.SetRoughingTiltLines(roughingLines);
  return true;
}

bool krLayerHostData::SetupVariableOffsets(krMultiLayerRotConfSpace& space) {
  using Mode = krImpellerOffsetAndClearanceParams::VariableOffsetMode;
  const Mode mode = task_.impellerParams.GetOffsetAndClearanceParams().GetVariableOffsetMode();
  // A file given by the research switch wins over the mode in the parameters, whatever that is.
  if (research::kVariableOffsets.Get(task_.params) != research::kVariableOffsets.defaultValue) {
    const misc::krFileName file(research::kVariableOffsets.GetExpanded(task_.params));
    const auto offsetter = MakeVariableOffsetter();
    krVariableOffsetterFactory::ParseFile(file, *offsetter);
    space.SetVariableOffsetter(offsetter);
  } else if (mode == Mode::VomApplyOffsets) {
    const std::vector<krImpellerOffsetValues>& values = onTheFlyData_.GetImpellerOffsetValuesVec();
    // Only the first entry is looked into; the others may have no offsets and still get past this
    // test.
    if (values.empty() || values.front().GetOffsets().empty())
      throw krTpengineEx(30409, L"Offset values missing during variable offset calculation.");
    const auto offsetter = MakeVariableOffsetter();
    krVariableOffsetterFactory::CopyOffsetValues(values, *offsetter);
    space.SetVariableOffsetter(offsetter);
  } else if (mode == Mode::VomCreateRails) {
    if (onTheFlyData_.GetImpellerOffsetRailVec().empty())
      throw krTpengineEx(30408, L"Rails missing during variable offset rail creation.");
    std::vector<krImpellerOffsetRail> rails;
    std::vector<krImpellerOffsetValues> values;
    // The host gives only the places. New rails are gathered in lists of their own, since the loop
    // still reads the vector that SetImpellerOffsetRailVec replaces.
    for (const krImpellerOffsetRail& rail : onTheFlyData_.GetImpellerOffsetRailVec())
      CreateVariableOffsetRail(rail.GetV(), rails, values);
    onTheFlyData_.SetImpellerOffsetRailVec(rails);
    onTheFlyData_.SetImpellerOffsetValuesVec(values);
    return false;
  }
  return true;
}

// Places on the blades count from the hub, also where v falls on the way from there.
misc::krAutoPointer<krVariableOffsetter> krLayerHostData::MakeVariableOffsetter() const {
  // Counted from the hub, a stripe from 0.2 to 0.8 passes; counted the other way, it has to be 0.8
  // to 0.2. Equal ends are refused both ways.
  const krLayerCoverageSettings stripe(task_.params);
  if (stripe.isFromHub ? stripe.bottom >= stripe.top : stripe.bottom <= stripe.top)
    throw misc::krException(
        0, L"Variable offsets need a stripe whose bottom lies nearer to the hub than its top");
  const auto offsetter = misc::MakeAutoPointer<krVariableOffsetter>();
  offsetter->firstV = stripe.bottom;
  offsetter->lastV = stripe.top;
  return offsetter;
}

void krLayerHostData::CreateVariableOffsetRail(double place, std::vector<krImpellerOffsetRail>& rails,
                                               std::vector<krImpellerOffsetValues>& values) {
  const krLayerCoverageSettings stripe(task_.params);
  // Place 0 is the stripe's bottom and 1 its top. With v falling from 0.9 to 0.1, place 0.25 gives
  // v = 0.7 and a blend value of 0.3, as blends count from the hub.
  const double v = std::lerp(stripe.bottom, stripe.top, place);
  krImpellerLayerInfo info;
  // The highest layer may have no cuts round the blade.
  info.SetBlendValue(std::clamp(stripe.isFromHub ? v : 1 - v, 0.0, 0.99));
  info.lastStage = krImpellerLayerInfo::Stage::UntiltedCuts;
  info.isCoarse = true;
  Layer layer = maker_.CreateLayer(info);
  info.isCoarse = false;
  // The coarse try is the cheap one; the fine one follows only if it found no blade.
  if (layer->GetBlades().empty()) layer = maker_.CreateLayer(info);
  // A rail belongs to a single blade, so several are an error just as none is.
  if (layer->GetBlades().size() != 1) {
    throw misc::krException(0,
                            L"RotConfSpace::krImpellerMultiLayerCreator::CreateVariableOffsetRail: "
                            L"Unable to create rail at given v parameter");
  }
  // Points of the left side come first, then those of the right; the top's are left out.
  const auto& positions = layer->GetBlades().front()->GetTiltRail()->railPositions;
  krImpellerOffsetRail::Points points;
  for (const auto* side : {&positions.GetTiltInfoLeft(), &positions.GetTiltInfoRight()}) {
    for (const auto& [where, point] : *side) points.emplace_back(where.first, *point);
  }
  // The rail keeps the place that was asked for, even if the blend value was clamped to 0.99.
  rails.emplace_back(place).SetPoints(points);
  // No offsets yet, at the blade's system points.
  values.emplace_back(place).SetOffsets({{0, 0}, {1, 0}, {2, 0}, {3, 0}});
}

}  // namespace RotConfSpace
