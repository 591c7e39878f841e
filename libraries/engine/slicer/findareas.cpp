#include "engine/slicer/findareas.h"

#include <algorithm>
#include <unordered_map>

#include "engine/slicer/linkrays.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {

namespace {

constexpr size_t kNoArea = ~size_t{0};

// The areas that the free intervals of one ray belong to, by the end at their left; free rays have none
// there.
class RayAreas {
 public:
  void Add(const krPosition* left, size_t area) { areas_[left] = area; }
  size_t Find(const krPosition* left) const {
    const auto found = areas_.find(left);
    return found == areas_.end() ? kNoArea : found->second;
  }

 private:
  std::unordered_map<const krPosition*, size_t> areas_;
};

// The end at the left of the free interval that the next one of the ray opens into, when it has the same
// outlines at both sides.
const krPosition* FindContinuation(const krPosition* left) {
  const krPosition& right = left->GetChainedPosition(true);
  return left->above && right.above && &left->above->GetChainedPosition(true) == right.above ? left->above
                                                                                             : nullptr;
}

// Walks along two rays at once and tells where the tool is free on both.
template <class Found>
void FindCommonFreeStretches(const krRay& lower, const krRay& upper, const Found& found) {
  struct End {
    const krPosition* position;
    bool isUpper;
  };
  std::vector<End> ends;
  for (const krPosition& p : lower.GetPositions()) ends.push_back({&p, false});
  for (const krPosition& p : upper.GetPositions()) ends.push_back({&p, true});
  std::stable_sort(ends.begin(), ends.end(),
                   [](const End& a, const End& b) { return a.position->u < b.position->u; });

  const krPosition* left[2] = {nullptr, nullptr};  // of the free interval on each ray; missing on free rays
  bool isFree[2] = {false, false};
  for (const bool isUpper : {false, true}) {
    const krRay& ray = isUpper ? upper : lower;
    isFree[isUpper] = !CollidesAtStart(ray);
    if (isFree[isUpper] && !ray.GetPositions().empty()) left[isUpper] = &ray.GetPositions().back();
  }
  if (ends.empty()) {
    if (isFree[0] && isFree[1]) found(left[0], left[1], 0.0);
    return;
  }
  for (size_t i = 0; i < ends.size(); ++i) {
    const End& end = ends[i];
    isFree[end.isUpper] = !end.position->opens;
    if (!end.position->opens) left[end.isUpper] = end.position;
    // The stretch behind the last end goes on in front of the first one.
    const bool hasLength = i + 1 == ends.size() || ends[i + 1].position->u > end.position->u;
    if (hasLength && isFree[0] && isFree[1]) found(left[0], left[1], end.position->u);
  }
}

}  // namespace

void FindAreas(const std::list<krRay>& rays, std::list<krArea>& areas, std::vector<krAreaPassage>& passages) {
  areas.clear();
  passages.clear();
  std::vector<krArea*> byNumber;
  RayAreas below;
  const krRay* rayBelow = nullptr;
  for (const krRay& ray : rays) {
    RayAreas here;
    const auto start = [&](const krPosition* left) {
      krArea& area = areas.emplace_back();
      area.id = byNumber.size();
      area.firstRay = area.lastRay = &ray;
      area.left = left;
      area.right = left ? &left->GetChainedPosition(true) : nullptr;
      here.Add(left, byNumber.size());
      byNumber.push_back(&area);
    };
    const auto goOn = [&](const krPosition* left, size_t area) {
      byNumber[area]->lastRay = &ray;
      here.Add(left, area);
    };

    if (ray.GetPositions().empty()) {
      const size_t area = below.Find(nullptr);
      if (ray.IsCompleteRay()) area == kNoArea ? start(nullptr) : goOn(nullptr, area);
    }
    for (const krPosition& left : ray.GetPositions()) {
      if (left.opens) continue;
      const bool goesOn = left.below && FindContinuation(left.below) == &left;
      goesOn ? goOn(&left, below.Find(left.below)) : start(&left);
    }
    if (rayBelow) {
      FindCommonFreeStretches(*rayBelow, ray,
                              [&](const krPosition* lower, const krPosition* upper, double u) {
                                const size_t from = below.Find(lower), to = here.Find(upper);
                                if (from != to) passages.push_back({from, to, u});
                              });
    }
    below = std::move(here);
    rayBelow = &ray;
  }
}

double krFreeInterval::GetWidth() const {
  const double width = mathdef::PositiveModulo(right->u - left->u, kTurn);
  return width > 0 ? width : kTurn;
}

double krFreeInterval::GetFraction(double u) const {
  const double width = GetWidth();
  const double distance = mathdef::PositiveModulo(u - left->u, kTurn);
  if (distance <= width) return distance / width;
  return distance - width < kTurn - distance ? 1 : 0;
}

std::vector<krFreeInterval> GetFreeIntervals(const krArea& area) {
  std::vector<krFreeInterval> intervals;
  if (area.IsCompleteRay()) return intervals;
  krFreeInterval interval{area.left, area.right};
  for (; interval.left->ray != area.lastRay; interval = {interval.left->above, interval.right->above})
    intervals.push_back(interval);
  intervals.push_back(interval);
  return intervals;
}

}  // namespace RotConfSpace
