/*
 * Copies, reverses and tidies channels level by level: a call on the list goes to its areas, from
 * there to their directions of travel and on to the slices. Copying a container copies pointers
 * only, so Clone and Reverse first copy the object with its plain values, then put a slice of its
 * own in place of each shared one. Filter works from the inside out, since a level shows that it
 * is empty only after the one below was cleared.
 */
#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

#include <algorithm>
#include <cmath>

namespace RotConfSpace {

std::shared_ptr<krDirRoughingArea> krDirRoughingArea::Clone() const {
  auto copy = std::make_shared<krDirRoughingArea>(*this);
  for (auto& [place, slice] : *copy) slice = slice->Clone();
  return copy;
}

std::shared_ptr<krDirRoughingArea> krDirRoughingArea::Reverse() const {
  auto reversed = std::make_shared<krDirRoughingArea>(*this);
  for (auto& [place, slice] : *reversed) slice = slice->Reverse();
  // Keeps the untilted state running the same way as the reversed slices. Clone leaves it shared,
  // which is enough as it is const.
  if (untilted) reversed->untilted = untilted->Reverse();
  return reversed;
}

void krDirRoughingArea::Filter() {
  for (const auto& [place, slice] : *this) slice->Filter();
  std::erase_if(*this, [](const auto& entry) { return entry.second->empty(); });
}

void krDirRoughingArea::SetHeights() {
  for (const auto& [place, slice] : *this) slice->SetHeights();
}

bool krDirRoughingArea::IsIncomplete() const {
  return std::any_of(begin(), end(), [](const auto& entry) { return entry.second->IsIncomplete(); });
}

std::shared_ptr<krRoughingArea> krRoughingArea::Clone() const {
  auto copy = std::make_shared<krRoughingArea>(*this);
  if (first) copy->first = first->Clone();
  if (second) copy->second = second->Clone();
  return copy;
}

void krRoughingArea::Filter() {
  for (auto* area : {&first, &second}) {
    if (!*area) continue;
    (*area)->Filter();
    // The loop runs over addresses, so that this resets the member and not a copy of the pointer.
    if ((*area)->empty()) area->reset();
  }
}

void krRoughingArea::SetHeights() {
  for (const auto& area : {first, second}) {
    if (area) area->SetHeights();
  }
}

krRoughingArea::CutKind krRoughingArea::GetCutKind(bool isSecond, double place) const {
  // Whole millionths make places equal that differ only by rounding errors: 0.25 gives 250000. The
  // kind must be set.
  return {*kind, isSecond, std::llround(place * 1e6)};
}

krRoughingAreas krRoughingAreas::Clone() const {
  krRoughingAreas copy = *this;
  for (auto& area : copy) area = area->Clone();
  return copy;
}

void krRoughingAreas::Filter() {
  for (const auto& area : *this) area->Filter();
  remove_if([](const auto& area) { return !area->first && !area->second; });
}

void krRoughingAreas::SetHeights() {
  for (const auto& area : *this) area->SetHeights();
}

}  // namespace RotConfSpace
