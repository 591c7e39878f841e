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

// Between two angles, the second of which may lie beyond the seam.
bool HasGap(const std::vector<krRayEnd>& ends, const TightSlots::Stretch& stretch, double width) {
  for (size_t i = 0; i < ends.size(); ++i) {
    const double next = ends[(i + 1) % ends.size()].u;
    if (!ends[i].opens && ToTurn(ends[i].u - stretch.first) < stretch.second - stretch.first &&
        ToTurn(next - ends[i].u) > width)
      return true;
  }
  return false;
}

}  // namespace

DeeperLayerProbe::DeeperLayerProbe(const RotConfSpace::krSlicerParams& params, const SlicerResult* above,
                                   bool widensUpwards, const RoomyChecks& roomyChecks,
                                   const std::optional<TightSlots>& slots)
    : krManifoldRayProbe(params),
      params_(params),
      above_(above),
      widensUpwards_(widensUpwards),
      roomyChecks_(roomyChecks),
      slots_(slots) {
  if (above_) std::tie(lowest_, highest_) = GetLoopsYRange(above_->GetLoops());
}

std::vector<krRayEnd> DeeperLayerProbe::FindEnds(double v, double from, double to,
                                                 const std::vector<double>& hints) {
  std::vector<krRayEnd> ends = krManifoldRayProbe::FindEnds(v, from, to, hints);
  OpenMiddles(v, ends.empty() && Collides(from, v), ends);
  return ends;
}

// Gaps that were opened are no changes of the body: they are looked for once the others are known.
std::optional<std::vector<krRayEnd>> DeeperLayerProbe::FollowEnds(
    double v, const std::vector<RotConfSpace::krRayDifference>& differences) {
  if (differences.empty()) return {};
  std::vector<RotConfSpace::krRayDifference> others = differences;
  std::erase_if(others, [this](const RotConfSpace::krRayDifference& difference) {
    return IsEndOfOpened(*difference.left) && IsEndOfOpened(*difference.right);
  });
  auto ends = others.empty() ? std::vector<krRayEnd>() : krManifoldRayProbe::FollowEnds(v, others);
  if (!ends) return {};
  const bool hasMissed = OpenMiddles(v, others.empty() || !others.front().left->opens, *ends);
  if (hasMissed) return {};
  // Without any ends, what is left of the differences doesn't tell whether the tool collides all round.
  if (ends->empty() && others.size() < differences.size()) return {};
  return ends;
}

// With more room it would be free at many places where no gap is opened: each would be scanned again.
bool DeeperLayerProbe::CollidesInMiddle(double u, double v) {
  const auto [collides, end] = params_.collCheck->CheckFrom(u, v);
  const bool isSure = end > u;  // no slot is near
  return collides && (isSure || !roomyChecks_.rounding.IsSet() || roomyChecks_.rounding->Check(u, v));
}

std::vector<DeeperLayerProbe::Stretch> DeeperLayerProbe::GetKnownCollisions(double v) {
  std::vector<Stretch> known;
  if (!above_ || !widensUpwards_ || v <= lowest_ || highest_ <= v) return known;
  const bool isPart = roomyChecks_.rounding.IsSet();  // its loops hold what is free
  for (const auto& [from, to] : above_->FindStretches(v, !isPart, 5 * params_.calcTol))
    known.push_back({from, to});
  return known;
}

// Where walls or corners of the part stand on both sides. The stretches may begin before the seam.
std::vector<DeeperLayerProbe::Stretch> DeeperLayerProbe::GetFreeAbove(double v) const {
  std::vector<Stretch> stretches;
  if (!above_ || v <= lowest_ || highest_ <= v) return stretches;
  for (const auto& [from, to] : above_->FindStretches(v, true, 0)) stretches.push_back({from, to});
  if (stretches.size() > 1 && stretches.front().from == 0 && stretches.back().to == kTurn) {
    stretches.front().from = stretches.back().from - kTurn;
    stretches.pop_back();
  }
  std::erase_if(stretches, [](const Stretch& stretch) { return stretch.to - stretch.from > mathdef::kPi; });
  return stretches;
}

// A little more than what the slicer leaves out. The mill comes closer to the walls by half of it.
double DeeperLayerProbe::GetGapWidth(double v) const {
  return 1.01 * params_.leastGap / params_.layer->GetUDistance(0, 1, v);
}

bool DeeperLayerProbe::IsEndOfOpened(const RotConfSpace::krPosition& position) const {
  const double way = ToTurn(position.GetChainedPosition(!position.opens).u - position.u);
  return std::abs(std::min(way, kTurn - way) - GetGapWidth(position.GetV())) < 1e-9;
}

bool DeeperLayerProbe::OpenMiddles(double v, bool collidesWithoutEnds, std::vector<krRayEnd>& ends) {
  if (!roomyChecks_.rounding.IsSet()) return false;
  const double width = GetGapWidth(v);
  bool wasFree = false;
  for (const auto& [from, to] : GetFreeAbove(v)) {
    const double middle = (from + to) / 2;
    wasFree |=
        Open({middle - width / 2, middle + width / 2}, v, roomyChecks_.middles, collidesWithoutEnds, ends) &&
        !params_.collCheck->Check(ToTurn(middle), v);
  }
  if (!slots_) return wasFree;
  for (const TightSlots::Stretch& stretch : slots_->GetStretches(v)) {
    if (HasGap(ends, stretch, 0.99 * width)) continue;
    if (const auto room = slots_->FindRoom(v, stretch))
      Open(FindGap(v, *room), v, roomyChecks_.slots, collidesWithoutEnds, ends);
  }
  return wasFree;
}

// Around the middle of the room that a thinner mill has. The search along the ray may have stepped over one
// that is wide enough.
DeeperLayerProbe::Stretch DeeperLayerProbe::FindGap(double v, const TightSlots::Stretch& room) const {
  const double middle = (room.first + room.second) / 2, width = GetGapWidth(v);
  const auto findEnd = [&](double wall) {
    double free = middle, colliding = wall;
    params_.collCheck->NarrowDown(v, free, colliding, [&] {
      return params_.layer->GetUDistance(free, colliding, v) <= kEndTolerance * params_.calcTol;
    });
    return free;
  };
  Stretch gap{middle - width / 2, middle + width / 2};
  if (!params_.collCheck->Check(ToTurn(middle), v))
    gap = {std::min(gap.from, findEnd(room.first)), std::max(gap.to, findEnd(room.second))};
  return gap;
}

bool DeeperLayerProbe::Open(const Stretch& gap, double v, const Check& check, bool collidesWithoutEnds,
                            std::vector<krRayEnd>& ends) {
  const double width = gap.to - gap.from, middle = (gap.from + gap.to) / 2, look = 1.01 * width,
               start = middle - look / 2;
  // All places are compared by their way from one start: a rounding error between two comparisons would leave
  // one end of a pair.
  const auto getWay = [&](const krRayEnd& end) { return ToTurn(end.u - start); };
  // Gaps where the mill just fits may have both ends at one place. They must keep their order.
  std::ranges::stable_sort(ends, {}, getWay);
  const auto rest = std::ranges::upper_bound(ends, look, {}, getWay);
  const bool collidesBefore = ends.empty() ? collidesWithoutEnds : ends.back().opens,
             collidesAfter = rest == ends.begin() ? collidesBefore : std::prev(rest)->opens;
  // Beside the middle the tool may be free on one side, in a gap that is too narrow as well.
  const double aside = collidesBefore == collidesAfter ? 0
                       : collidesBefore                ? getWay(*rest) - look
                                                       : kTurn - getWay(ends.back());
  const bool opens = (collidesBefore || collidesAfter) && aside <= width && !check->Check(ToTurn(middle), v);
  if (opens) {
    ends.erase(ends.begin(), rest);
    if (collidesBefore) ends.push_back({ToTurn(gap.from), false});
    if (collidesAfter) ends.push_back({ToTurn(gap.to), true});
  }
  std::ranges::stable_sort(ends, {}, &krRayEnd::u);
  return opens;
}

}  // namespace kr::Rotary
