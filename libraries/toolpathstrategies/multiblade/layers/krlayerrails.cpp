/*
 * Gives the blades of a layer their tilt rails, and brings the tilts of tools that cut with their
 * side back onto the cuts. A rail is made from the cuts themselves, from blades that a host has
 * given, from bare numbers for a transition, or by tilting the cuts on trial and then putting the
 * old ones back. Flanks link the steps: they choose between a rail's left and right maps, so they
 * must be set before those maps are filled or read. Results go into the layer or blades passed in.
 */
#include "toolpathstrategies/multiblade/layers/krlayerrails.h"

#include <algorithm>
#include <vector>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "params/krimpellertiltparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"
#include "toolpathstrategies/multiblade/layers/krcutshaper.h"
#include "toolpathstrategies/multiblade/layers/krlayertilting.h"
#include "toolpathstrategies/multiblade/rails/createswarftiltrails.h"
#include "toolpathstrategies/multiblade/rails/krrailcreator.h"
#include "toolpathstrategies/multiblade/rails/krroughingtiltlineorientationfinder.h"
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"
#include "toolpathstrategies/multiblade/rails/krtiltlinescreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tool/krbarrelcontacts.h"
#include "toolpathstrategies/multiblade/tool/krbehindmaterialchecker.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// Some places tell which blade it is.
double GetMeanDistance(const krBlade& blade, const krBladeRulings& rulings) {
  constexpr size_t kPlaces = 20;
  std::vector<const krToolPosition*> positions;
  for (const auto& slice : blade) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) positions.push_back(position.get());
    }
  }
  // The sum is over at most about 20 places, spread evenly: 100 positions give a step of 6 and the
  // places 3, 9, up to 99, which are 17. Fewer than 20 positions are all used.
  const size_t step = positions.size() / kPlaces + 1;
  double sum = 0;
  int count = 0;
  for (size_t i = step / 2; i < positions.size(); i += step, ++count)
    sum += rulings.FindNearest(positions[i]->GetSphereCenter()).distance;
  // Without positions the distance is as large as the start value in DoAssignRulings, so such a
  // blade is given no rulings there.
  return count > 0 ? sum / count : 1e308;
}

// Counter-clockwise, cuts round a blade run along its right flank to the leading edge.
void SetFlanks(krBlade& blade) {
  const auto isBelow = [](const auto& a, const auto& b) { return a->GetT() < b->GetT(); };
  for (const auto& slice : blade) {
    if (!slice->IsAllAround()) continue;
    for (const auto& cut : *slice) {
      if (cut->empty()) continue;
      // For equal heights this takes the first lowest and the last highest position.
      const auto [lowest, highest] = std::minmax_element(cut->begin(), cut->end(), isBelow);
      // Which part of the cut rises depends on where it starts.
      const bool startsFalling = std::find(cut->begin(), lowest, *highest) == lowest;
      // If the highest position comes before the lowest, the cut starts rising. With T of 3, 5, 2,
      // 1, 2 the first position rises, the next two fall and the last two rise again. The turning
      // points themselves count to the part that begins there.
      bool isRising = !startsFalling;
      for (auto position = cut->begin(); position != cut->end(); ++position) {
        if (position == lowest) isRising = true;
        if (position == highest) isRising = false;
        (*position)->flank = isRising == slice->IsCounterClockwise() ? krFlank::Right : krFlank::Left;
      }
    }
  }
}

// Over the open top of a blade, a loop may run back for a short way. That doesn't lead to the other flank.
bool ChangesFlanksOften(const krBlade& blade) {
  for (const auto& slice : blade) {
    if (!slice->IsAllAround()) continue;
    for (const auto& cut : *slice) {
      int changes = 0;
      for (auto from = cut->begin(), to = from; from != cut->end() && ++to != cut->end(); from = to)
        changes += (*from)->flank != (*to)->flank;
      // A simple round that starts in the middle of a flank, as right, left, right, changes twice.
      // The step from the last position back to the first isn't counted.
      if (changes > 2) return true;
    }
  }
  return false;
}

// Where positions have none yet.
void SetBladePositions(krBlade& blade) {
  // The blade must have its rail by now, and its positions their flanks, as these decide which map
  // leads from T to U.
  const krTiltLinesData& rail = *blade.GetTiltRail();
  for (const auto& slice : blade) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) {
        // A negative number means that there is none. Numbers that came with the blade are kept.
        if (position->GetBladePosition() >= 0) continue;
        const auto& tToU = position->flank == krFlank::Left ? rail.tuLeft : rail.tuRight;
        position->SetBladePosition(std::clamp(rail.uToK.Evaluate(tToU.Evaluate(position->GetT())), 0.0, 4.0));
      }
    }
  }
}

}  // namespace

void krLayerRails::DoCreateRails(krImpellerLayer& layer) const {
  using Spiral = krRailCreator::Options::Spiral;
  const kr5axParams& job = task_.GetParams();
  krRailCreator::Options options;
  options.toolRadius = task_.GetToolRadius();
  options.margin = task_.GetCenterOffset();
  options.blendValue = task_.GetRailPlace();
  options.usesSystemPoints = research::kNewUParametrization.Get(job);
  // A given blade may know already where helical paths leave it.
  const auto& given = task_.info.givenBlades;
  // A default start reference means that the blade doesn't know. Only the first given blade is
  // asked, and the answer holds for all blades of the layer, since they share these options.
  if (task_.helicalMode != krHelicalMode::None &&
      (given.empty() || given.front()->startReference == krBlade::Point()))
    options.spiral = Helper::IsStartFromLeadingEdge(job) ? Spiral::FromLeadingEdge : Spiral::FromTrailingEdge;
  options.spiralShift = research::kShiftSpiralPoints.Get(job);
  // Cuts that are dropped must be gone before the rails are made, or the rails would be built from
  // them too.
  DoEraseCutsBehindMaterial(layer);
  layer.GetBlades().Filter();
  for (const auto& blade : layer.GetBlades()) {
    // This has to be asked before SetFlanks, which leaves at most two changes in a cut. Afterwards
    // the answer would be lost for the rail's mark below.
    const bool runsBack = ChangesFlanksOften(*blade);
    if (runsBack) SetFlanks(*blade);
    krRailCreator(options).CreateRail(*blade);
    // The rail's sides may leave out that way.
    blade->GetTiltRail()->runsBack |= runsBack;
  }
}

void krLayerRails::CreateRailsOfGivenBlades(krImpellerLayer& layer) const {
  // The order matters: DoCreateRails needs to find flanks on the positions, and SetBladePositions
  // reads both the flanks and the finished rails.
  for (const auto& blade : layer.GetBlades()) SetFlanks(*blade);
  DoCreateRails(layer);
  for (const auto& blade : layer.GetBlades()) SetBladePositions(*blade);
}

// The blade's places are known by nothing but their numbers.
void krLayerRails::CreateRailsOfTransition(krBlades& blades) const {
  constexpr double kStep = 1e-12;
  // One rail serves all the blades of the transition, and collects the positions of each of them.
  const auto rail = misc::MakeAutoPointer<krTiltLinesData>();
  // The two maps are inverse to each other. In the piece from -0.25 to 1.75, K is 3.5 - 2u, so u
  // is 1.75 - K / 2: K = 2 gives u = 0.75 and back. The tiny step lets K jump from 0 to 4 at u =
  // 1.75, where a round closes, without two entries at the same place.
  rail->uToK = krPiecewiseQuadraticMap({{-0.25, 4, 0}, {1.75, 0, 0}, {1.75 + kStep, 4, 0}, {3.75, 0, 0}});
  rail->kToU = krPiecewiseQuadraticMap({{-0.5, 2, 0}, {3.5, 0, 0}, {3.5 + kStep, 2, 0}, {7.5, 0, 0}});
  for (const auto& blade : blades) {
    for (const auto& position : *blade->front()->front()) {
      const double u = rail->kToU.Evaluate(position->GetBladePosition()), t = position->GetT();
      // Half of the round belongs to each flank: K = 2 lies at u = 0.75 and is left, K = 1 lies at
      // u = 1.25 and is right.
      const bool isLeft = u < 1;
      position->flank = isLeft ? krFlank::Left : krFlank::Right;
      (isLeft ? rail->tuLeft : rail->tuRight).Insert(t, u);
      (isLeft ? rail->utLeft : rail->utRight).Insert(u, t);
    }
    blade->SetTiltRail(rail);
  }
}

void krLayerRails::DoEraseCutsBehindMaterial(krImpellerLayer& layer) const {
  if (!research::kRemoveCutsBasedOnNormals.Get(task_.GetParams())) return;
  // Where the tool follows the hub closely, it's the hub's side of the blades that counts.
  const bool isCloseToHub = task_.info.GetHubOffset() - task_.GetBladeOffset() < 10 * task_.GetCalcTol() &&
                            task_.info.GetBlendValue() < 0.1;
  krEraseCutsBehindMaterial(
      krBehindMaterialChecker(tool_.bladeChecker, task_.GetWheel()->space, isCloseToHub))
      .Do(layer);
}

// Each blade gets the lines that its cuts run along.
void krLayerRails::DoAssignRulings(krImpellerLayer& layer) const {
  for (const auto& blade : layer.GetBlades()) {
    double smallest = 1e308;
    for (const auto& rulings : task_.GetWheel()->bladeRulings) {
      const double distance = GetMeanDistance(*blade, *rulings);
      // The nearest rulings by mean distance win, and the earlier ones if two are equally near.
      if (distance >= smallest) continue;
      smallest = distance;
      blade->rulings = rulings;
    }
  }
}

// For layers that only serve to tell how tools lean.
void krLayerRails::DoCreateTiltRailsByPreTilting(const krCutShaper& shaper, const krLayerTilting& tilting,
                                                 krImpellerLayer& layer) const {
  krTiltLinesCreator creator(tool_.positionCreator, task_.GetRailPlace());
  if (task_.info.tiltsForRails) {
    // The copies share the rails, and stay as they are.
    const krBlades blades = layer.GetBlades().Clone();
    // The areas are kept as well, because the steps below work on the whole layer and not just on
    // its blades.
    const krRoughingAreas areas = layer.GetRoughAreas().Clone();
    layer.cutDirection->Do(layer);
    // Points are spread before tilting, so that the tilter works on the final spacing of the trial
    // cuts.
    if (!task_.info.isAdaptive) shaper.DoDistributePoints(layer, true);
    if (!Helper::IsSkipTilt(task_.GetParams())) tilting.SetUpTilter(layer);
    if (layer.tilter) layer.tilter->Do(layer);
    creator.SetSystemPointMode();
    creator.CreateTiltLines(layer.GetBlades());
    // Only the rails are wanted from the trial. Being shared with the copies, they keep their new
    // lines while the cuts return to what they were.
    layer.GetBlades() = blades;
    layer.GetRoughAreas() = areas;
  } else if (task_.impellerParams.GetTiltParams().GetTiltStrategy() ==
             krImpellerTiltParams::TiltStrategy::TsTiltLines) {
    // The parameter is in degrees, the creator takes radians.
    creator.SetSideTiltMode(tilting.MakeSideTiltReportCreator(),
                            task_.impellerParams.GetTiltParams().GetMaxSideTiltAngle() * mathdef::kDegToRad);
    creator.CreateTiltLines(layer.GetBlades());
  } else {
    creator.SetSwarfTiltMode();
    creator.CreateTiltLines(layer.GetBlades());
  }
}

void krLayerRails::DoApplyTiltLines(krImpellerLayer& layer) const {
  using Smoothing = krSwarfTiltRailOptions::Smoothing;
  const kr5axParams& job = task_.GetParams();
  krSwarfTiltRailOptions options;
  options.layer.cylCoordSpace = task_.GetWheel()->space;
  options.layer.contour = task_.contours->GetContour();
  options.layer.keepsOldParameterDirection = research::kKeepOldParameterDirection.Get(job);
  options.needsChannels = task_.cutsChannels;
  const int smoothing = research::kSmoothMethod.Get(job);
  // Other values leave the smoothing that the options start with.
  if (smoothing == 3) options.smoothing = Smoothing::Spline;
  if (smoothing == 5) options.smoothing = Smoothing::Blend;
  DoCreateSwarfTiltRails(task_.shared.onTheFlyData, options, layer.GetBlades());
  if (options.needsChannels) {
    // In channels the blades' rails serve to orient the tool across the rough areas. Without
    // channels the lines are applied to the blades' own cuts instead.
    krRoughingTiltLineOrientationFinder(tool_.positionCreator, layer.GetBlades(), 0.1 * task_.GetSize())
        .Do(layer.GetRoughAreas());
  } else {
    krApplyTiltLines().Do(layer.GetBlades());
  }
}

// Barrels lie along the blade that they touch.
void krLayerRails::DoFindContacts(krImpellerLayer& layer) const {
  // The layer must have its contact finder already. A negative blade offset counts as zero here:
  // with a tolerance of 0.01, an offset of 0.3 gives a distance of 0.4, and one of -0.2 gives 0.1.
  const krBarrelContacts contacts(*layer.contactAndNormalFinder, *tool_.staticPosCreator,
                                  std::max(task_.GetBladeOffset(), 0.0) + 10 * task_.GetCalcTol(),
                                  task_.info.depth);
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) contacts.Find(*cut);
    }
  }
}

}  // namespace RotConfSpace
