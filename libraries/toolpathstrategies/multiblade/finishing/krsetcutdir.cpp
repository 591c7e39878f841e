/*
 * Looks up two points of the cut, one behind and one ahead of each position by its height, which
 * is the distance along the cut, and takes the way between them as the direction.
 */
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"

#include <algorithm>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krcutline.h"

namespace RotConfSpace {

using Point = krToolPosition::Point;

void krSetCutDir::operator()(krSlice&, krCut& cut) {
  cut.SetHeights();
  const double length = cut.GetLength();
  const bool isClosed = cut.EndsAtStart();
  if (cut.size() < (isClosed ? 4 : 2) || !(length > 0)) {
    cut.clear();
    return;
  }
  const krCutLine line(cut);
  const double distance = std::min(length / 4, lookLength_);
  const double end = isClosed ? 0 : std::min(length / 4, endLength_);
  Point direction;
  std::vector<krToolPosition*> waiting;  // for the first direction
  for (const auto& position : cut) {
    // With a length of 10 and an end length of 1, the positions from 0 to 1 all look from 1 and
    // share a direction.
    const double at = std::clamp(position->GetHeight(), end, length - end);
    double behind = at - distance, ahead = at + distance;
    if (isClosed && behind < 0) behind += length;
    if (isClosed && ahead > length) ahead -= length;
    Point way = line.GetPoint(ahead) - line.GetPoint(behind);
    if (staysOnLayer_) {
      const Point level = way - position->GetHubDir() * way.Dot(position->GetHubDir());
      way = level.SquaredLength() > 1e-12 * way.SquaredLength() ? level : Point();
    }
    if (way != Point()) direction = way.Normalized();
    // Where there is no way, the last direction goes on. Before the first one, positions wait for
    // it.
    if (direction == Point()) {
      waiting.push_back(position.get());
      continue;
    }
    position->SetCutDir(direction);
    for (krToolPosition* earlier : waiting) earlier->SetCutDir(direction);
    waiting.clear();
  }
}

}  // namespace RotConfSpace
