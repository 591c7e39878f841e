/*
 * Takes the ends off slices, either by fixed lengths in t or as far as a cut runs across the
 * channels' way. The trailing edge lies at the lowest t, the leading edge at the highest. Trimming
 * by angle shortens the slices one by one, then cuts those of an area down to the range of t they
 * share. New ends are interpolated, so that cuts stop at the bound itself and not at the nearest
 * position.
 */
#include "toolpathstrategies/multiblade/finishing/krtrimslices.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/cuts/synchronizeareats.h"

namespace RotConfSpace {
namespace {

// The ends of the cut that lie beyond these t go.
void TrimByT(krCut& cut, double lowest, double highest) {
  // Clamping leaves a t within the range as it is, so a changed one lies outside. It needs a
  // lowest that isn't above the highest.
  const auto getBound = [&](double t) { return std::clamp(t, lowest, highest); };
  for (const bool isStart : {true, false}) {
    std::shared_ptr<krToolPosition> removed;
    while (!cut.empty()) {
      const auto& end = isStart ? cut.front() : cut.back();
      if (end->GetT() == getBound(end->GetT())) break;
      removed = end;
      isStart ? cut.pop_front() : cut.pop_back();
    }
    if (!removed || cut.empty()) continue;
    // The removed position tells which bound was passed, whichever way the cut runs. With t at 0,
    // 10, 20 and a lowest of 4, 0 goes and a new start is made at 4, between 0 and 10.
    const double bound = getBound(removed->GetT());
    krToolPosition& next = isStart ? *cut.front() : *cut.back();
    if (next.GetT() != bound) {
      const auto end = krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByTUsingReservoir(
          isStart ? *removed : next, isStart ? next : *removed, bound);
      cut.insert(isStart ? cut.begin() : cut.end(), end);
    }
    if (!isStart) cut.back()->SetReservoir({});
  }
}

// Down to what all slices of the area cover.
void SynchronizeTrimmings(krDirRoughingArea& area) {
  SynchronizeAreaTs(area);
  double lowest = -1e308, highest = 1e308;
  for (const auto& [place, slice] : area) {
    double from, to;
    // Slices from 0 to 80 and from 10 to 90 share 10 to 80; one without positions doesn't narrow
    // this.
    if (!slice->GetExtremeTs(from, to)) continue;
    lowest = std::max(lowest, from);
    highest = std::min(highest, to);
  }
  for (const auto& [place, slice] : area) {
    for (const auto& cut : *slice) {
      if (lowest < highest) {
        TrimByT(*cut, lowest, highest);
      } else {
        cut->clear();
      }
    }
  }
}

}  // namespace

void RecordUntrimmedTRange(krSlice& slice) {
  slice.Filter();
  double lowest, highest;
  if (slice.GetExtremeTs(lowest, highest)) slice.SetUntrimmedTRange(lowest, highest);
}

void TrimCutAtStart(krCut& cut, double height) {
  if (cut.empty() || !(height > 0)) return;
  cut.erase(cut.begin(), cut.AddInterpolatedPointByHeight(height));
}

void TrimCutAtEnd(krCut& cut, double height) {
  if (cut.empty() || !(height < cut.GetLength())) return;
  cut.erase(std::next(cut.AddInterpolatedPointByHeight(height)), cut.end());
  cut.back()->SetReservoir({});
}

void TrimSliceByT(krSlice& slice, double lowest, double highest) {
  for (const auto& cut : slice) TrimByT(*cut, lowest, highest);
  slice.Filter();
}

void krTrimSlices::operator()(krSlice& slice) {
  constexpr double kShortest = 1e-12;
  RecordUntrimmedTRange(slice);
  double lowest, highest;
  if (!slice.GetExtremeTs(lowest, highest)) return;
  // Otherwise the bounds would cross: 4 at the trailing and 3 at the leading edge of a range from
  // 0 to 5 give 4 and 2.
  if (atLeadingEdge_ + atTrailingEdge_ > highest - lowest) {
    slice.clear();
    return;
  }
  if (atTrailingEdge_ > kShortest) lowest += atTrailingEdge_;
  if (atLeadingEdge_ > kShortest) highest -= atLeadingEdge_;
  TrimSliceByT(slice, lowest, highest);
}

void krTrimSlicesByAngle::Do(krRoughingAreas& areas) {
  krForEachSlice::Do(areas);
  for (const auto& area : areas) {
    for (const auto& direction : {area->second, area->first}) {
      if (direction) SynchronizeTrimmings(*direction);
    }
  }
}

void krTrimSlicesByAngle::operator()(krSlice& slice) {
  slice.Filter();
  for (const bool isStart : {false, true}) {
    if (slice.empty()) return;
    const Edge& edge = slice.IsTrailingToLeading() != isStart ? options_.leading : options_.trailing;
    if (!edge.isOpen) continue;
    krCut& cut = isStart ? *slice.front() : *slice.back();
    // In a slice of one cut both passes work on that cut, so its heights are set anew after the
    // first has shortened it.
    cut.SetHeights();
    const double length = FindTrimLength(cut, isStart, edge.tolerance);
    isStart ? TrimCutAtStart(cut, length) : TrimCutAtEnd(cut, cut.GetLength() - length);
  }
}

// Goes inwards in 20 steps until the cut no longer runs across, then halves the last step down to
// the accuracy. If the longest is 10 and the change lies between 3 and 3.5, 3.25 is tried next.
// Returns 0 where the very end already runs along, and the longest length where no step does.
double krTrimSlicesByAngle::FindTrimLength(krCut& cut, bool isStart, double tolerance) const {
  constexpr double kSteps = 20, kAccuracy = 1e-9;
  constexpr double kMostStray = 30 * mathdef::kDegToRad, kEven = 5 * mathdef::kDegToRad;  // of flanks
  const double longest = std::min(options_.maxLength, cut.GetLength());
  if (!(longest > 0)) return 0;
  auto cursor = cut.begin();
  // From the channels' way, which has no direction.
  const auto getTurn = [&](double length) {
    const double height = isStart ? length : cut.GetLength() - length;
    const double twist = twistAngle_ ? twistAngle_(cut.GetT(height)) : 0;
    const double angle = twist - cut.GetMoveDirAngle(cursor, height, options_.lookAhead);
    // Opposite directions count as one: 170 degrees become -10.
    return mathdef::WrapToNearest(0, angle, mathdef::kPi);
  };
  const auto runsAcross = [&](double length) {
    const double turn = getTurn(length);
    if (mathdef::kPi / 2 - std::abs(turn) > tolerance) return false;
    if (std::abs(turn) > kMostStray) return true;
    const double farther = std::min(length + options_.flankLength, cut.GetLength() - options_.lookAhead);
    // Reached only with tolerances of 60 degrees or more. At a tolerance of 70 and a turn of 25, a
    // turn of 23 farther on means a flank, one of 10 still the edge.
    return std::abs(getTurn(farther) - turn) > kEven;
  };
  double across = 0, along = 0;
  for (double i = 0; i <= kSteps; ++i) {
    along = longest * i / kSteps;
    if (!runsAcross(along)) break;
    across = along;
  }
  if (across == along) return along;
  while (along - across > kAccuracy * longest) {
    const double middle = (across + along) / 2;
    (runsAcross(middle) ? across : along) = middle;
  }
  return along;
}

}  // namespace RotConfSpace
