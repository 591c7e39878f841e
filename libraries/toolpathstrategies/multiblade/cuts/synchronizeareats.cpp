#include "toolpathstrategies/multiblade/cuts/synchronizeareats.h"

#include <iterator>

#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {
namespace {

constexpr double kSameT = 1e-12;

// Collects all t; one that is there already but for rounding replaces the position's.
void CollectT(krToolPosition& position, std::set<double>& ts) {
  const double t = position.GetT();
  const auto next = ts.lower_bound(t);
  if (next != ts.end() && *next - t <= kSameT) {
    position.SetT(*next);
  } else if (next != ts.begin() && t - *std::prev(next) <= kSameT) {
    position.SetT(*std::prev(next));
  } else {
    ts.insert(next, t);
  }
}

// Puts positions in at all t that lie strictly between the two. `Before` goes through them in the direction
// of the cut.
template <class Iterator, class Before>
void Insert(krCut& cut, krCut::iterator position, Iterator t, Iterator end, const Before& isBefore) {
  for (; t != end && isBefore(*t, (*position)->GetT()); ++t) {
    krToolPosition& previous = **std::prev(position);
    cut.insert(position, krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByTUsingReservoir(
                             previous, **position, *t));
  }
}

void FillUp(krCut& cut, const std::set<double>& ts, bool isRising) {
  if (cut.empty()) return;
  double reached = cut.front()->GetT();
  for (auto position = std::next(cut.begin()); position != cut.end(); ++position) {
    const double t = (*position)->GetT();
    if (isRising ? t <= reached : t >= reached) continue;  // doesn't move on
    if (isRising) {
      Insert(cut, position, ts.upper_bound(reached), ts.end(), std::less<>());
    } else {
      Insert(cut, position, std::make_reverse_iterator(ts.lower_bound(reached)), ts.rend(), std::greater<>());
    }
    reached = t;
  }
}

}  // namespace

std::set<double> SynchronizeAreaTs(krDirRoughingArea& area) {
  area.SetHeights();
  area.Filter();
  std::set<double> ts;
  for (const auto& [place, slice] : area) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) CollectT(*position, ts);
    }
  }
  for (const auto& [place, slice] : area) {
    for (const auto& cut : *slice) FillUp(*cut, ts, slice->IsTrailingToLeading());
  }
  return ts;
}

}  // namespace RotConfSpace
