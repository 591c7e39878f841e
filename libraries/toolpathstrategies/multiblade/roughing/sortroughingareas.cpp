/*
 * Puts channels in order by their angle round the part. The first slice stands for its channel;
 * two are compared at a t that both slices and the start angles cover. A pair without such a t is
 * unknown to the sorter, which works on indices into a copy of the list.
 */
#include "toolpathstrategies/multiblade/roughing/sortroughingareas.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/roughing/krpartiallyunknownsorter.h"

namespace RotConfSpace {
namespace {

struct Side {
  krSlice* slice;
  double lowest, highest;
};

Side GetFirstSide(const krRoughingArea& area) {
  const krDirRoughingArea& direction = area.GetDirection();
  Side side{direction.begin()->second.get(), 0, 0};
  if (!side.slice->GetExtremeTs(side.lowest, side.highest))
    throw misc::krException(0, L"RotConfSpace::krRoughingAreaComparer::operator (): GetExtremeTs failed");
  return side;
}

// Of the first position beyond t.
std::optional<double> FindAngle(krSlice& slice, double t) {
  auto cut = slice.begin();
  auto position = (*cut)->begin();
  while (slice.IsTrailingToLeading() ? (*position)->GetT() <= t : (*position)->GetT() >= t) {
    // The slice ends before t, so the pair can't be compared there.
    if (!slice.AdvanceToNextPos(cut, position)) return {};
  }
  return (*position)->GetAngleAroundPart();
}

krKnownOrder Compare(const krRoughingArea& a, const krRoughingArea& b,
                     const std::map<double, double>& startAngles) {
  const Side first = GetFirstSide(a), second = GetFirstSide(b);
  // Slices from 10 to 60 and from 40 to 90, with start angles from 0 to 100, share 40 to 60 and
  // are compared at 50.
  const double from = std::max({first.lowest, second.lowest, startAngles.begin()->first});
  const double to = std::min({first.highest, second.highest, startAngles.rbegin()->first});
  if (from > to) return krKnownOrder::Unknown;
  const double t = (from + to) / 2;
  const auto angleA = FindAngle(*first.slice, t), angleB = FindAngle(*second.slice, t);
  if (!angleA || !angleB) return krKnownOrder::Unknown;

  auto start = startAngles.lower_bound(t);
  if (start == startAngles.end()) --start;
  const auto unwrap = [&](double angle) {
    return mathdef::PositiveModulo(angle - start->second, 2 * mathdef::kPi);
  };
  // Both count from the start angle, so passing zero does no harm: from 6.0 on, 6.2 gives 0.2 and
  // 0.1 gives 0.38, and the first comes first.
  const double difference = unwrap(*angleA) - unwrap(*angleB);
  if (std::abs(difference) <= 1e-12) return krKnownOrder::Unknown;
  return difference < 0 ? krKnownOrder::Before : krKnownOrder::After;
}

}  // namespace

void SortRoughingAreas(krRoughingAreas& areas, const std::map<double, double>& startAngles) {
  // Has to come first, as the comparison takes a channel's first slice without checking for one.
  areas.Filter();
  if (startAngles.empty()) return;
  const std::vector<std::shared_ptr<krRoughingArea>> items(areas.begin(), areas.end());
  const std::vector<size_t> order = krPartiallyUnknownSorter::Sort(
      items.size(), [&](size_t a, size_t b) { return Compare(*items[a], *items[b], startAngles); });
  areas.clear();
  for (const size_t i : order) areas.push_back(items[i]);
}

}  // namespace RotConfSpace
