/*
 * Treats a list of cuts as one path: lengths add up over the cuts, and positions are walked from
 * one cut into the next. Cuts are held by shared pointers, so what changes them here also shows in
 * plain copies of the slice; Reverse therefore clones before it turns anything round. Cuts may be
 * empty until Filter has run, and the methods that look at single positions allow for that or call
 * Filter first.
 */
#include "toolpathstrategies/multiblade/cuts/krslice.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace RotConfSpace {

namespace {

krSliceType TurnRound(krSliceType type) {
  // Only the direction flips, not the side: LeftToTrailing, 2, becomes LeftToLeading, 3, and back.
  return static_cast<krSliceType>(static_cast<int>(type) ^ 1);
}

}  // namespace

void krSlice::SetLeadingToTrailing() {
  // Counterclockwise, the left side is the one that runs to the trailing edge. The same round
  // given to SetTrailingToLeading becomes RightToLeading, so its orientation is kept either way.
  const bool isLeft = IsAllAround() ? IsCounterClockwise() : IsLeft();
  type_ = isLeft ? krSliceType::LeftToTrailing : krSliceType::RightToTrailing;
}

void krSlice::SetTrailingToLeading() {
  const bool isLeft = IsAllAround() ? IsClockwise() : IsLeft();
  type_ = isLeft ? krSliceType::LeftToLeading : krSliceType::RightToLeading;
}

bool krSlice::StartNearLeadingEdge() const {
  double lowest, highest;
  // Without positions there is no t to compare, and the type has to tell.
  if (!GetExtremeTs(lowest, highest)) return IsLeadingToTrailing();
  const auto first = std::find_if(begin(), end(), [](const auto& cut) { return !cut->empty(); });
  const double t = (*first)->front()->GetT();
  // The leading end has the highest t. With t from 0 to 10 and a start at 8, 2 < 8 gives true; a
  // start right in the middle gives false.
  return highest - t < t - lowest;
}

std::shared_ptr<krSlice> krSlice::Clone() const {
  auto copy = std::make_shared<krSlice>(*this);
  for (auto& cut : *copy) cut = cut->Clone();
  if (helicalCompleteSlice_) copy->helicalCompleteSlice_ = helicalCompleteSlice_->Clone();
  return copy;
}

std::shared_ptr<krSlice> krSlice::Reverse() const {
  auto reversed = Clone();
  reversed->TurnRound();
  return reversed;
}

void krSlice::TurnRound() {
  reverse();
  for (const auto& cut : *this) cut->TurnRound();
  type_ = RotConfSpace::TurnRound(type_);
  // The extensions belong to the ends of the path, which have just changed places.
  std::swap(startExtension_, endExtension_);
  if (helicalCompleteSlice_) helicalCompleteSlice_->TurnRound();
}

void krSlice::Filter() {
  remove_if([](const auto& cut) { return cut->empty(); });
}

void krSlice::SetHeights() {
  double height = 0;
  for (const auto& cut : *this) {
    cut->SetHeights();
    // Each cut gets the summed length of those before it: after cuts of 10 and 5, the third gets
    // 15. Gaps between cuts don't count.
    cut->SetHeight(height);
    height += cut->GetLength();
  }
}

double krSlice::GetLength() const {
  double length = 0;
  for (const auto& cut : *this) length += cut->GetLength();
  return length;
}

bool krSlice::GetExtremeTs(double& lowest, double& highest) const {
  bool found = false;
  for (const auto& cut : *this) {
    double low, high;
    if (!cut->GetExtremeTs(low, high)) continue;
    lowest = found ? std::min(lowest, low) : low;
    highest = found ? std::max(highest, high) : high;
    found = true;
  }
  return found;
}

bool krSlice::AdvanceToNextPos(iterator& cut, krCut::iterator& position) {
  if (cut == end()) return false;
  // A position at the end of its cut must not be moved further; the loop then goes on to the next
  // cut that has positions.
  if (position != (*cut)->end()) ++position;
  while (position == (*cut)->end()) {
    if (++cut == end()) return false;
    position = (*cut)->begin();
  }
  return true;
}

std::list<std::shared_ptr<krCut>> krSlice::RemoveUnreachableStuff(double shortestBreak) {
  // The test for breaks reads the last and the first position of neighbouring cuts, so none may be
  // empty.
  Filter();
  const auto isBreak = [&](const krCut& from, const krCut& to) {
    return !(from.isEndComplete && to.isStartComplete) &&
           cadcam::Distance(from.back()->GetSphereCenter(), to.front()->GetSphereCenter()) > shortestBreak;
  };
  auto cut = begin();
  // If the start of the first cut is incomplete, nothing can be reached, and all cuts are taken
  // out.
  if (cut != end() && (*cut)->isStartComplete) {
    do ++cut;
    while (cut != end() && !isBreak(**std::prev(cut), **cut));
  }
  std::list<std::shared_ptr<krCut>> unreachable;
  unreachable.splice(unreachable.end(), *this, cut, end());
  return unreachable;
}

}  // namespace RotConfSpace
