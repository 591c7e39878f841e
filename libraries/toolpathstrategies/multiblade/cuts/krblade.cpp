#include "toolpathstrategies/multiblade/cuts/krblade.h"

namespace RotConfSpace {

std::shared_ptr<krBlade> krBlade::Clone() const {
  auto copy = std::make_shared<krBlade>(*this);
  for (auto& slice : *copy) slice = slice->Clone();
  return copy;
}

void krBlade::Filter() {
  for (const auto& slice : *this) slice->Filter();
  remove_if([](const auto& slice) { return slice->empty(); });
}

void krBlade::SetHeights() {
  for (const auto& slice : *this) slice->SetHeights();
}

double krBlade::GetLength() const {
  double length = 0;
  for (const auto& slice : *this) length += slice->GetLength();
  return length;
}

krBlades krBlades::Clone() const {
  krBlades copy = *this;
  for (auto& blade : copy) blade = blade->Clone();
  return copy;
}

void krBlades::Filter() {
  for (const auto& blade : *this) blade->Filter();
  remove_if([](const auto& blade) { return blade->empty(); });
}

void krBlades::EraseShreds(double shortest) {
  SetHeights();
  for (const auto& blade : *this) {
    for (const auto& slice : *blade) {
      slice->remove_if([&](const auto& cut) {
        return !cut->isStartComplete && !cut->isEndComplete && cut->GetLength() < shortest;
      });
    }
  }
}

void krBlades::SetHeights() {
  for (const auto& blade : *this) blade->SetHeights();
}

double krBlades::MeasureLength() {
  SetHeights();
  double length = 0;
  for (const auto& blade : *this) {
    for (const auto& slice : *blade) length += slice->IsNonCutting() ? 0 : slice->GetLength();
  }
  return length;
}

}  // namespace RotConfSpace
