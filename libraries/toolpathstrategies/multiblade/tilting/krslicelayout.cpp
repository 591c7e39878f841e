/*
 * Parts a slice into sections, one for each stretch between system points of the blade, and gives
 * each position a coordinate made of its section's number and its share in there. Slices with the
 * same row of sections can then exchange directions by this coordinate, though their lengths
 * differ.
 */
#include "toolpathstrategies/multiblade/tilting/krslicelayout.h"

#include <algorithm>
#include <cmath>

#include "misc/krexception.h"

namespace RotConfSpace {

krSliceLayout::krSliceLayout(krSlice& slice, bool isHelical)
    : isCounterClockwise_(slice.IsCounterClockwise()) {
  slice.SetHeights();
  const krToolPosition* first = nullptr;
  const krToolPosition* last = nullptr;
  for (const auto& cut : slice) {
    for (const auto& position : *cut) {
      const double place = position->GetBladePosition(), height = position->GetHeight() + cut->GetHeight();
      const int blade = static_cast<int>(std::floor(place));
      // Only a change of the whole part opens a section, so one may run on over several cuts.
      if (sections_.empty() || sections_.back().blade != blade)
        sections_.push_back({blade, height, height, place, place});
      sections_.back().endHeight = height;
      sections_.back().endPlace = place;
      if (!first) first = position.get();
      last = position.get();
    }
  }
  // Beside the blade the place is negative, so a slice that begins there isn't single unless it is
  // helical.
  isSingle_ = first && (isHelical || (first->GetBladePosition() >= 0 &&
                                      first->GetBladePosition() == last->GetBladePosition()));
}

bool krSliceLayout::IsSameLayout(const krSliceLayout& other) const {
  if (isSingle_ && other.isSingle_) return true;
  return isCounterClockwise_ == other.isCounterClockwise_ &&
         std::ranges::equal(sections_, other.sections_, {}, &Section::blade, &Section::blade);
}

double krSliceLayout::GetShare(double place, int blade) const {
  // At place 2.3 the share is 0.3 counterclockwise and 0.7 the other way, so it grows along the
  // travel.
  return isCounterClockwise_ ? place - blade : 1 - (place - blade);
}

// Where a section goes on in the next one, places count up to its end; free ends keep a tenth of the section.
double krSliceLayout::GetSliceCoordinate(const krCut& cut, const krToolPosition& position) const {
  if (sections_.empty()) throw misc::krException(0, L"krSliceLayout: section not found");
  // Without this limit, a height rounded beyond the end would find no section.
  const double height = std::min(position.GetHeight() + cut.GetHeight(), sections_.back().endHeight);
  const auto section = std::ranges::lower_bound(sections_, height, {}, &Section::endHeight);
  const double number = static_cast<double>(section - sections_.begin());
  const bool followsOther = section != sections_.begin() && !section->IsGap() && !std::prev(section)->IsGap();
  const bool goesOn =
      std::next(section) != sections_.end() && !section->IsGap() && !std::next(section)->IsGap();
  if (!followsOther && !goesOn) {
    const double length = section->endHeight - section->startHeight;
    // In section 1 from height 10 to 20, height 15 gives 1 + 0.1 + 0.8 * 0.5 = 1.5.
    return number + (length > 0 ? 0.1 + 0.8 * (height - section->startHeight) / length : 0.5);
  }
  const double place = position.GetBladePosition();
  const double share = GetShare(place, static_cast<int>(std::floor(place)));
  if (followsOther && goesOn) return number + share;
  if (goesOn) {
    const double start = GetShare(section->startPlace, section->blade);
    // A section that starts at share 0.5 has 0.1 + 0.9 * 0.25 / 0.5 = 0.55 at share 0.75, and
    // reaches 1 where the next begins.
    return number + (start < 1 ? 0.1 + 0.9 * (share - start) / (1 - start) : 1);
  }
  const double end = GetShare(section->endPlace, section->blade);
  return number + (end > 0 ? 0.9 * share / end : 0);
}

}  // namespace RotConfSpace
