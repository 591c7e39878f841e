/*
 * Cuts a followed way wherever the retractor finds the tool blocked between neighbouring stops.
 * New ends then move inwards until the tool can rise there, and pieces that come out too short are
 * dropped.
 */
#include "toolpathstrategies/multiblade/tool/freestretches.h"

#include <algorithm>

#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Stretch = std::vector<krToolStop>;

double GetLength(const Stretch& stretch) {
  double length = 0;
  for (size_t i = 1; i < stretch.size(); ++i)
    length += Distance(stretch[i - 1].position->GetSphereCenter(), stretch[i].position->GetSphereCenter());
  return length;
}

}  // namespace

krFreeStretches FindFreeStretches(const Stretch& stops, const krStaticPosRetractor& retractor, double height,
                                  double shortest) {
  // Chars, since the threads write neighbouring entries at once, which the packed bits of a vector
  // of bool wouldn't bear.
  std::vector<char> isFree(stops.size(), true);  // on the way to there
  misc::krParallelForEach({}, stops, [&](const krToolStop& stop, size_t i) {
    if (i > 0) isFree[i] = retractor.IsWayFree({stops[i - 1].tool, stop.tool}, true);
  });
  const auto canRise = [&](const krToolStop& stop) {
    cc::krStaticPos above = stop.tool;
    above.point += above.axis * height;
    return retractor.IsWayFree({stop.tool, above}, true);
  };
  krFreeStretches free;
  // The blocked way itself belongs to no stretch: with six stops and only the way to stop 3
  // blocked, the stretches are 0 to 2 and 3 to 5. The way's own start and end aren't trimmed.
  for (size_t first = 0, end = 1; first < stops.size(); first = end++) {
    while (end < stops.size() && isFree[end]) ++end;
    size_t from = first, to = end;
    while (first > 0 && from < to && !canRise(stops[from])) ++from;
    while (end < stops.size() && from < to && !canRise(stops[to - 1])) --to;
    Stretch stretch(stops.begin() + static_cast<ptrdiff_t>(from), stops.begin() + static_cast<ptrdiff_t>(to));
    // An uncut way is kept however short it is.
    const bool isWhole = stretch.size() == stops.size();
    const bool isKept = isWhole || GetLength(stretch) >= shortest;
    if (first == 0) free.hasStart = isKept;
    if (end == stops.size()) free.hasEnd = isKept;
    if (isKept) free.stretches.push_back(std::move(stretch));
  }
  return free;
}

}  // namespace RotConfSpace
