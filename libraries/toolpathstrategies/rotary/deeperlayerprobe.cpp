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
  OpenMiddles(v, ends);
  return ends;
}

std::optional<std::vector<krRayEnd>> DeeperLayerProbe::FollowEnds(
    double v, const std::vector<RotConfSpace::krRayDifference>& differences) {
  auto ends = krManifoldRayProbe::FollowEnds(v, differences);
  if (ends) OpenMiddles(v, *ends);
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

// Where walls or corners of the part stand on both sides. The stretches may begin before the seam.
std::vector<DeeperLayerProbe::Stretch> DeeperLayerProbe::GetFreeAbove(double v) const {
  std::vector<Stretch> stretches;
  if (!roomyCheck_.IsSet() || v <= lowest_ || highest_ <= v) return stretches;
  for (const auto& [from, to] : above_.FindStretches(v, true, 0)) stretches.push_back({from, to});
  if (stretches.size() > 1 && stretches.front().from == 0 && stretches.back().to == kTurn) {
    stretches.front().from = stretches.back().from - kTurn;
    stretches.pop_back();
  }
  std::erase_if(stretches, [](const Stretch& stretch) { return stretch.to - stretch.from > mathdef::kPi; });
  return stretches;
}

void DeeperLayerProbe::OpenMiddles(double v, std::vector<krRayEnd>& ends) {
  // A little more than what the slicer leaves out. The mill comes closer to the walls by half of it.
  const double width = 1.01 * params_.leastGap / params_.layer->GetUDistance(0, 1, v);
  for (const Stretch& free : GetFreeAbove(v)) {
    const double middle = ToTurn((free.from + free.to) / 2), start = ToTurn(middle - width / 2),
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
