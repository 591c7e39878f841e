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
  const double width = 1.01 * params_.leastGap / params_.layer->GetUDistance(0, 1, v), look = 1.01 * width;
  for (const Stretch& free : GetFreeAbove(v)) {
    const double middle = (free.from + free.to) / 2;
    // All places are compared by their way from one start: a rounding error between two comparisons would
    // leave one end of a pair.
    const auto getWay = [&](const krRayEnd& end) { return ToTurn(end.u - (middle - look / 2)); };
    std::ranges::sort(ends, {}, getWay);
    const auto rest = std::ranges::upper_bound(ends, look, {}, getWay);
    const bool collidesBefore = ends.empty() ? Collides(ToTurn(middle), v) : ends.back().opens,
               collidesAfter = rest == ends.begin() ? collidesBefore : std::prev(rest)->opens;
    if (!collidesBefore && !collidesAfter) continue;
    // Beside the middle the tool may be free on one side, in a gap that is too narrow as well.
    const double aside = collidesBefore && collidesAfter ? 0
                         : collidesBefore                ? getWay(*rest) - look
                                                         : kTurn - getWay(ends.back());
    if (aside > width || roomyCheck_->Check(ToTurn(middle), v)) continue;
    ends.erase(ends.begin(), rest);
    if (collidesBefore) ends.push_back({ToTurn(middle - width / 2), false});
    if (collidesAfter) ends.push_back({ToTurn(middle + width / 2), true});
  }
  std::ranges::sort(ends, {}, &krRayEnd::u);
}

}  // namespace kr::Rotary
