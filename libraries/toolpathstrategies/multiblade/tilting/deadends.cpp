#include "toolpathstrategies/multiblade/tilting/deadends.h"

#include <iterator>
#include <list>
#include <utility>

#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

using collMap::krSweepPolySet;
using mathdef::kPi;

// Passages that are narrower than a row are missing in maps. All is grown by this angle, which closes them.
constexpr double kGrowth = 1.5 * mathdef::kDegToRad;

// With the polar angle as x.
krSweepPolySet Grow(const krSweepPolySet& map) {
  const krSweepPolySet sphere = collMap::MakeRectangle(2 * kPi, kPi / 2, {0, kPi / 2});
  return ErodeAzimuthOnSphere(Transpose(Intersect(ErodeY(map, -kGrowth), sphere)), -kGrowth);
}

struct GrownMap {
  double height;
  krSweepPolySet grown;
  bool followsLast = false;
  krSweepPolySet reached{};  // from the first one
};

}  // namespace

std::optional<double> FindSplitOfDeadEnd(const std::vector<krMapAtHeight>& samples, double fastestTurn,
                                         const std::function<krSweepPolySet(double height)>& makeMap) {
  std::list<GrownMap> places;
  for (const auto& [height, map, followsLast] : samples) places.push_back({height, Grow(*map), followsLast});
  if (places.empty()) return {};
  // What is free may have moved on between two places, unless they lie close.
  const auto addBefore = [&](std::list<GrownMap>::iterator place) {
    const double before = std::prev(place)->height, middle = (before + place->height) / 2;
    if ((place->height - before) * fastestTurn <= 2 * kGrowth) return false;
    places.insert(place, {middle, Grow(makeMap(middle))});
    return true;
  };

  auto last = places.begin();
  last->reached = last->grown;
  for (auto next = std::next(last); next != places.end(); next = std::next(last)) {
    if (next->grown.IsEmpty()) return {};
    next->reached = next->followsLast ? next->grown : GetPartsMeeting(next->grown, last->reached);
    if (!next->reached.IsEmpty()) {
      last = next;
      continue;
    }
    if (addBefore(next)) continue;
    // The way that goes on may have been lost from sight while another one was followed.
    auto first = next;
    krSweepPolySet other = first->grown;
    while (first != places.begin() && !first->followsLast) {
      const GrownMap& before = *std::prev(first);
      krSweepPolySet parts = GetPartsMeeting(before.grown, other);
      if (GetPartsMeeting(other, parts) != other && addBefore(first)) continue;
      if (parts.IsEmpty()) break;
      if (!GetPartsMeeting(parts, before.reached).IsEmpty()) return {};
      other = std::move(parts);
      --first;
    }
    return (first->height + last->height) / 2;
  }
  return {};
}

}  // namespace RotConfSpace
