/*
 * Finds the tool's ways along a layer's cuts by searching for one cut of a kind and turning its
 * result for the others. Blades are sorted by likeness first, then their cuts are paired by
 * number. A turned way is taken only if each stop, and each step between stops, passes the checks
 * of the blade approach; otherwise the cut gets a search of its own. Turned stops have positions
 * of their own, so the way they came from stays as it was.
 */
#include "toolpathstrategies/multiblade/output/alikeways.h"

#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

namespace RotConfSpace {

using Way = krCutConverter::Way;

std::vector<krBladeKind> FindAlikeForTips(const krBlades& blades, const krImpellerLayer& layer,
                                          double tolerance) {
  constexpr double kSame = 0.05;  // as a part of the tolerance
  const krStaticPosCreator& creator = *layer.GetPointCreator();
  return FindAlikeBlades(blades, *layer.positionCreator,
                         {.tolerance = kSame * tolerance,
                          .startTolerance = kSame * tolerance,
                          .comparesDirections = true,
                          .sameDirection = creator.sameDirection,
                          .sectorCount = creator.sectorCount});
}

std::vector<krToolStop> TurnStops(const std::vector<krToolStop>& stops, const krToolPositionCreator& creator,
                                  double turn) {
  std::vector<krToolStop> turned = stops;
  for (krToolStop& stop : turned) {
    // The copied stops still share their positions with the originals, so each is cloned before it
    // is turned.
    stop.position = stop.position->Clone();
    stop.position->SetReservoir({});
    creator.TurnAboutPart(*stop.position, turn);
    // A bare position carries the tool's point and axis through the same turn; the reference is
    // passed on unturned.
    krToolPosition tip;
    tip.SetSphereCenter(stop.tool.point);
    tip.SetToolDir(stop.tool.axis);
    creator.TurnAboutPart(tip, turn);
    stop.tool = cc::krStaticPos(tip.GetSphereCenter(), tip.GetToolDir(), stop.tool.reference);
  }
  return turned;
}

std::map<const krCut*, Way> FindWays(const krImpellerLayer& layer, double tolerance,
                                     const std::function<Way(krCut&)>& find) {
  using AlikeCut = std::pair<krCut*, double>;  // with its turn about the part
  std::vector<krKind<AlikeCut>> kinds;
  std::map<const krCut*, Way> ways;
  for (const krBladeKind& blades : FindAlikeForTips(layer.GetBlades(), layer, tolerance)) {
    const size_t first = kinds.size();
    for (const auto& [blade, turn] : blades) {
      // Each blade starts again at the kind's first group, so that its n-th cut joins the n-th
      // cuts of the others: with first = 4, the third cut goes to kinds[6].
      size_t i = first;
      for (const auto& slice : *blade) {
        for (const auto& cut : *slice) {
          if (i == kinds.size()) kinds.emplace_back();
          kinds[i++].emplace_back(cut.get(), turn);
          ways[cut.get()] = {};
        }
      }
    }
  }
  const auto findAll = [&](const std::vector<AlikeCut>& some) {
    for (const auto& [cut, turn] : some) ways.at(cut) = find(*cut);
  };
  const auto repeat = [&](const AlikeCut& other, size_t kind) {
    const auto& [first, turn] = kinds[kind][0];
    const Way& there = ways.at(first);
    if (there.meetsClamp) return false;
    Way& way = ways.at(other.first);
    way.stops = TurnStops(there.stops, *layer.positionCreator, other.second - turn);
    const krBladeApproach& approach = *layer.GetPointCreator()->bladeApproach;
    for (size_t i = 0; i < way.stops.size(); ++i) {
      // The first stop is checked against itself, as nothing precedes it. One failure is enough to
      // search for the whole cut anew.
      const cc::krStaticPos &tool = way.stops[i].tool, &before = way.stops[i ? i - 1 : 0].tool;
      if (approach.IsFree(tool, there.stops[i].tool) && approach.IsWayFree({before, tool})) continue;
      way = find(*other.first);
      break;
    }
    return true;
  };
  while (!kinds.empty()) kinds = RepeatFirstOnes(kinds, findAll, repeat);
  return ways;
}

}  // namespace RotConfSpace
