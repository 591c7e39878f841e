#include "toolpathstrategies/multiblade/cuts/krforeachslicecutandpos.h"

#include <iterator>

namespace RotConfSpace {
namespace {

// The last part of a ring that was cut open goes in front of the first one, at the ring's old start.
void JoinRing(krCut& first, krCut& last) {
  // One position stood for both ends; what was taken out behind it stays behind it.
  last.back()->SetReservoir(first.front()->GetReservoir());
  first.pop_front();
  first.splice(first.begin(), last);
  first.isStartComplete = false;
}

}  // namespace

void krForEachSliceCutAndPos::operator()(krSlice& slice, krCut& cut) {
  std::vector<Run> runs;
  bool isInRun = false;
  for (currentPosition_ = cut.begin(); currentPosition_ != cut.end(); ++currentPosition_) {
    const auto position = *currentPosition_;
    removesPosition_ = false;
    (*this)(slice, cut, *position);
    if (removesPosition_ && !isInRun) runs.push_back({currentPosition_, cut.end()});
    if (!removesPosition_ && isInRun) runs.back().last = currentPosition_;
    isInRun = removesPosition_;
  }
  if (!runs.empty()) Remove(runs, slice, cut);
}

void krForEachSliceCutAndPos::Remove(const std::vector<Run>& runs, krSlice& slice, krCut& cut) {
  slice.SetIncomplete(true);
  const bool isRing = cut.IsClosed() && runs.front().first != cut.begin() && runs.back().last != cut.end();
  cut.SetClosed(false);
  const auto behind = std::next(currentCut_);
  auto firstPart = behind;
  for (auto run = runs.rbegin(); run != runs.rend(); ++run) {
    if (run->first == cut.begin()) {
      cut.isStartComplete = false;
      if (run->last == cut.end()) cut.isEndComplete = false;
      cut.erase(run->first, run->last);
    } else if (const auto rest = cut.RemoveRange(run->first, run->last, true)) {
      firstPart = slice.insert(firstPart, rest);
    } else {
      cut.isEndComplete = false;
    }
  }
  if (isRing) {
    const auto lastPart = std::prev(behind);
    JoinRing(cut, **lastPart);
    slice.erase(lastPart);
  }
  currentCut_ = std::prev(behind);
}

}  // namespace RotConfSpace
