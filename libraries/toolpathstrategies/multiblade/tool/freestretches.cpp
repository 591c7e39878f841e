#include "toolpathstrategies/multiblade/tool/freestretches.h"

#include <algorithm>

#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;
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
  for (size_t first = 0, end = 1; first < stops.size(); first = end++) {
    while (end < stops.size() && isFree[end]) ++end;
    size_t from = first, to = end;
    if (first > 0) {
      free.touching.push_back(stops[first]);
      while (from < to && !canRise(stops[from])) ++from;
    }
    if (end < stops.size()) {
      free.touching.push_back(stops[end - 1]);
      while (from < to && !canRise(stops[to - 1])) --to;
    }
    Stretch stretch(stops.begin() + static_cast<ptrdiff_t>(from), stops.begin() + static_cast<ptrdiff_t>(to));
    const bool isWhole = stretch.size() == stops.size();
    const bool isKept = isWhole || GetLength(stretch) >= shortest;
    if (first == 0) free.hasStart = isKept;
    if (end == stops.size()) free.hasEnd = isKept;
    if (isKept) free.stretches.push_back(std::move(stretch));
  }
  return free;
}

double FindFittingWidth(const krToolPosition& position, const krStaticPosCreator& tool,
                        const krContactAndNormalFinder& blades) {
  constexpr int kHeights = 16;
  constexpr double kOpposite = 0.5;  // the cosine of the angle from the normal
  const krBarrelFlank& flank = *tool.barrel;
  double width = 2 * flank.ballRadius;
  if (!position.referenceNormal) return width;
  const Point normal = position.referenceNormal->Normalized();
  const cc::krStaticPos frame = CreateToolTipFrame(tool, position);
  const double top = flank.widestHeight - flank.profileRadius * std::sin(flank.smallestLean);
  for (int i = 1; i <= kHeights; ++i) {
    const double height = top * i / kHeights;
    const Point middle = frame.point + frame.axis * height;
    const Point way = blades.FindNearestBladePoint(middle).value_or(middle) - middle;
    const double depth = flank.GetRadius(height) - way.Length(), side = way.Dot(normal) / way.Length();
    // As a barrel gets thinner, its middle comes nearer to the blade that it touches. What stands beside it
    // is mostly that blade's fillet or edge.
    if (depth > 0 && side > kOpposite) width = std::min(width, 2 * (flank.ballRadius - depth / (1 + side)));
  }
  return width;
}

}  // namespace RotConfSpace
