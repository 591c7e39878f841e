#include "toolpathstrategies/multiblade/output/kralikeways.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

namespace RotConfSpace {

krAlikeWays::krAlikeWays(const krImpellerLayer& layer, double tolerance) : layer_(layer) {
  constexpr double kSame = 0.05;  // as a part of the tolerance
  const krBladeApproach* approach = layer.GetPointCreator()->bladeApproach.Get();
  if (!approach || approach->GetSectorCount() < 2 || !layer.positionCreator) return;
  const double sector = 2 * mathdef::kPi / approach->GetSectorCount();
  const krBladeLikeness likeness{
      .tolerance = kSame * tolerance, .startTolerance = kSame * tolerance, .comparesDirections = true};
  for (const krBladeKind& kind : FindAlikeBlades(layer.GetBlades(), *layer.positionCreator, likeness)) {
    if (kind.size() < 2) continue;
    for (const krAlikeBlade& alike : kind) {
      const double turn = std::round(alike.turn / sector) * sector;
      const double radius = alike.blade->front()->front()->front()->GetR();
      if (std::abs(alike.turn - turn) * radius <= kSame * tolerance)
        kinds_[alike.blade.get()] = {kind.front().blade.get(), turn};
    }
  }
}

krAlikeWays::Way krAlikeWays::Get(const krBlade& blade, const std::function<Way()>& find) {
  const size_t number = counts_[&blade]++;
  const auto kind = kinds_.find(&blade);
  if (kind == kinds_.end()) return find();
  const auto& [first, turn] = kind->second;
  const auto found = ways_.find({first, number});
  if (found == ways_.end()) {
    Way way = find();
    if (!way.meetsClamp) ways_[{first, number}] = {way, turn};
    return way;
  }
  Way way = Turn(found->second.way, turn - found->second.turn);
  std::atomic<bool> isFree = true;
  const krBladeApproach& approach = *layer_.GetPointCreator()->bladeApproach;
  misc::krParallelFor({}, 0, static_cast<int32_t>(way.stops.size()), [&](int32_t i) {
    if (!isFree) return;
    const auto at = static_cast<size_t>(i);
    const cc::krStaticPos &tool = way.stops[at].tool, &before = way.stops[at ? at - 1 : 0].tool;
    if (!approach.IsFree(tool) || !approach.IsWayFree({before, tool})) isFree = false;
  });
  return isFree ? way : find();
}

krAlikeWays::Way krAlikeWays::Turn(const Way& way, double angle) const {
  Way turned = way;
  for (krToolStop& stop : turned.stops) {
    stop.position = stop.position->Clone();
    stop.position->SetReservoir({});
    layer_.positionCreator->TurnAboutPart(*stop.position, angle);
    krToolPosition tip;
    tip.SetSphereCenter(stop.tool.point);
    tip.SetToolDir(stop.tool.axis);
    layer_.positionCreator->TurnAboutPart(tip, angle);
    stop.tool = cc::krStaticPos(tip.GetSphereCenter(), tip.GetToolDir(), stop.tool.reference);
  }
  return turned;
}

}  // namespace RotConfSpace
