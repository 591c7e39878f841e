#include "toolpathstrategies/rotary/deeperlayerprobe.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "toolpathstrategies/rotary/createoffsets.h"

namespace kr::Rotary {
namespace {

using RotConfSpace::krRayEnd;

double ToTurn(double angle) {
  return mathdef::PositiveModulo(angle, kTurn);
}

// On a ray that has ends.
bool CollidesAt(const std::vector<krRayEnd>& ends, double u) {
  const auto next = std::ranges::upper_bound(ends, u, {}, &krRayEnd::u);
  return (next == ends.begin() ? ends.back() : *std::prev(next)).opens;
}

}  // namespace

DeeperLayerProbe::DeeperLayerProbe(const RotConfSpace::krSlicerParams& params, const SlicerResult& above,
                                   bool widensUpwards, const Check& roomyCheck)
    : krManifoldRayProbe(params),
      params_(params),
      above_(above),
      widensUpwards_(widensUpwards),
      roomyCheck_(roomyCheck) {
  std::tie(lowest_, highest_) = GetLoopsYRange(above.GetLoops());
}

std::vector<krRayEnd> DeeperLayerProbe::FindEnds(double v, double from, double to,
                                                 const std::vector<double>& hints) {
  std::vector<krRayEnd> ends = krManifoldRayProbe::FindEnds(v, from, to, hints);
  OpenSlots(v, ends);
  return ends;
}

std::optional<std::vector<krRayEnd>> DeeperLayerProbe::FollowEnds(
    double v, const std::vector<RotConfSpace::krRayDifference>& differences) {
  auto ends = krManifoldRayProbe::FollowEnds(v, differences);
  if (ends) OpenSlots(v, *ends);
  return ends;
}

std::vector<DeeperLayerProbe::Stretch> DeeperLayerProbe::GetKnownCollisions(double v) {
  std::vector<Stretch> known;
  if (!widensUpwards_ || v <= lowest_ || highest_ <= v) return known;
  const bool isPart = roomyCheck_.IsSet();  // its loops hold what is free
  for (const auto& [from, to] : above_.FindStretches(v, !isPart, 5 * params_.calcTol))
    known.push_back({from, to});
  return known;
}

// Free stretches that are no wider than the tool. They may begin before the seam.
std::vector<DeeperLayerProbe::Stretch> DeeperLayerProbe::GetSlotsAbove(double v) const {
  std::vector<Stretch> slots;
  if (!roomyCheck_.IsSet() || v <= lowest_ || highest_ <= v) return slots;
  for (const auto& [from, to] : above_.FindStretches(v, true, 0)) slots.push_back({from, to});
  if (slots.size() > 1 && slots.front().from == 0 && slots.back().to == kTurn) {
    slots.front().from = slots.back().from - kTurn;
    slots.pop_back();
  }
  std::erase_if(slots, [&](const Stretch& slot) {
    return slot.to - slot.from > mathdef::kPi;
  });
  return slots;
}

void DeeperLayerProbe::OpenSlots(double v, std::vector<krRayEnd>& ends) {
  // A little more than what the slicer leaves out. The mill comes closer to the walls by half of it.
  const double width = 1.01 * params_.leastGap / params_.layer->GetUDistance(0, 1, v);
  for (const Stretch& slot : GetSlotsAbove(v)) {
    const double middle = ToTurn((slot.from + slot.to) / 2), start = ToTurn(middle - width / 2),
                 end = ToTurn(middle + width / 2);
    const bool isClosed =
        ends.empty() ? Collides(middle, v) : CollidesAt(ends, start) && CollidesAt(ends, end);
    if (!isClosed || roomyCheck_->Check(middle, v)) continue;
    std::erase_if(ends, [&](const krRayEnd& old) { return ToTurn(old.u - start) <= width; });
    ends.insert(ends.end(), {{start, false}, {end, true}});
    std::ranges::stable_sort(ends, {}, &krRayEnd::u);
  }
}

}  // namespace kr::Rotary
