/*
 * Remembers the way found along a cut of one blade and hands it, turned, to the same cut of blades
 * that repeat it by whole sectors. The constructor works out which blades repeat. Get counts its
 * calls for each blade, and this count alone tells which cut is meant, so the cuts of alike blades
 * must be asked for in the same order, one call at a time. A turned way is checked stop by stop
 * and searched for anew if one isn't free.
 */
#include "toolpathstrategies/multiblade/output/kralikeways.h"

#include <atomic>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/cuts/krsectors.h"
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

namespace RotConfSpace {

krRepetitions FindRepetitions(const krBlades& blades, const krToolPositionCreator& creator, int sectorCount,
                              double tolerance) {
  constexpr double kSame = 0.05;  // as a part of the tolerance
  krRepetitions repetitions;
  const krBladeLikeness likeness{
      .tolerance = kSame * tolerance, .startTolerance = kSame * tolerance, .comparesDirections = true};
  for (const krBladeKind& kind : FindAlikeBlades(blades, creator, likeness)) {
    if (kind.size() < 2) continue;
    for (const krAlikeBlade& alike : kind) {
      // The turn is rounded to whole sectors, and the blade is kept only if the arc this shifts it
      // by is small: with tolerance 0.1 at most 0.005, which at radius 100 is 0.00005 radians.
      const double turn = RoundToSectors(alike.turn, sectorCount);
      const double radius = alike.blade->front()->front()->front()->GetR();
      if (std::abs(alike.turn - turn) * radius <= kSame * tolerance)
        repetitions[alike.blade.get()] = {kind.front().blade.get(), turn};
    }
  }
  return repetitions;
}

std::vector<krToolStop> TurnStops(const std::vector<krToolStop>& stops, const krToolPositionCreator& creator,
                                  double turn) {
  std::vector<krToolStop> turned = stops;
  for (krToolStop& stop : turned) {
    stop.position = stop.position->Clone();
    stop.position->SetReservoir({});
    creator.TurnAboutPart(*stop.position, turn);
    krToolPosition tip;
    tip.SetSphereCenter(stop.tool.point);
    tip.SetToolDir(stop.tool.axis);
    creator.TurnAboutPart(tip, turn);
    stop.tool = cc::krStaticPos(tip.GetSphereCenter(), tip.GetToolDir(), stop.tool.reference);
  }
  return turned;
}

krAlikeWays::krAlikeWays(const krImpellerLayer& layer, double tolerance) : layer_(layer) {
  const krStaticPosCreator& creator = *layer.GetPointCreator();
  // Get uses the approach and the position creator unchecked, which holds because without them
  // there are no repetitions.
  if (creator.bladeApproach && creator.sectorCount > 1 && layer.positionCreator)
    repetitions_ = FindRepetitions(layer.GetBlades(), *layer.positionCreator, creator.sectorCount, tolerance);
}

krAlikeWays::Way krAlikeWays::Get(const krBlade& blade, const std::function<Way()>& find) {
  const size_t number = counts_[&blade]++;
  const auto repetition = repetitions_.find(&blade);
  if (repetition == repetitions_.end()) return find();
  const auto& [first, turn] = repetition->second;
  const auto found = ways_.find({first, number});
  if (found == ways_.end()) {
    Way way = find();
    // A way that meets a clamp isn't kept, so the next alike blade searches too. The turn stored
    // is that of the blade searched, which needn't be the kind's first.
    if (!way.meetsClamp) ways_[{first, number}] = {way, turn};
    return way;
  }
  const std::vector<krToolStop>& there = found->second.way.stops;
  Way way = found->second.way;
  // Only the difference is turned: from a way found at 60 degrees to a blade at 180 it is 120.
  way.stops = TurnStops(way.stops, *layer_.positionCreator, turn - found->second.turn);
  std::atomic<bool> isFree = true;
  const krBladeApproach& approach = *layer_.GetPointCreator()->bladeApproach;
  misc::krParallelForEach({}, way.stops, [&](const auto& stop, size_t i) {
    if (!isFree) return;
    const cc::krStaticPos &tool = stop.tool, &before = way.stops[i ? i - 1 : 0].tool;
    if (!approach.IsFree(tool, there[i].tool) || !approach.IsWayFree({before, tool})) isFree = false;
  });
  return isFree ? way : find();
}

}  // namespace RotConfSpace
