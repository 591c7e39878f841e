/*
 * Copies, tidies and measures the cuts round blades, and turns them into polylines of ball
 * centres. Work on all blades is handed down from blade to slice to cut. EraseShreds and
 * MeasureLength set the heights anew before they read a length, while krBlade::GetLength takes the
 * slices as they stand.
 */
#include "toolpathstrategies/multiblade/cuts/krblade.h"

#include <algorithm>
#include <iterator>

#include "toolpathstrategies/multiblade/cuts/findlostways.h"

namespace RotConfSpace {

double MeasureLostLength(const krBallWays& planned, const krBallWays& made, double reach) {
  return FindLostWays(planned, made, reach).length;
}

krBallWays GetMarkedWays(const krCut& cut) {
  krBallWays ways(1);
  for (const auto& position : cut) {
    if (position->isMarked) {
      ways.back().AddPoint(position->GetSphereCenter());
    } else if (!ways.back().GetPoints().empty()) {
      // Only the first unmarked position after a marked one begins a new way, as later ones find
      // it empty: marked, marked, unmarked, unmarked, marked gives ways of two points and one.
      ways.emplace_back();
    }
  }
  return ways;
}

std::shared_ptr<krBlade> krBlade::Clone() const {
  auto copy = std::make_shared<krBlade>(*this);
  // Until it is replaced here, each pointer in the copy still leads to this blade's slice.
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

krBallWays krBlade::GetWays() const {
  krBallWays ways;
  for (const auto& slice : *this) {
    if (slice->IsNonCutting()) continue;
    for (const auto& cut : *slice) {
      ways.emplace_back();
      for (const auto& position : *cut) ways.back().AddPoint(position->GetSphereCenter());
    }
  }
  return ways;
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
        // A cut that is complete at either end stays, however short. Slices that lose all their
        // cuts stay too, until Filter takes them out.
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

krBallWays krBlades::GetWays() const {
  krBallWays ways;
  for (const auto& blade : *this) std::ranges::move(blade->GetWays(), std::back_inserter(ways));
  return ways;
}

}  // namespace RotConfSpace
