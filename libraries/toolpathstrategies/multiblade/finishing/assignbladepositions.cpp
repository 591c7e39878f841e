/*
 * Numbers the positions of a closed cut by where they lie between given points. The points are
 * first placed on the cut by height, then this map is continued past both ends, and each position
 * interpolates between its two neighbours there. Heights must be set before either step reads
 * them.
 */
#include "toolpathstrategies/multiblade/finishing/assignbladepositions.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

double GetHeightAt(const Point& point, const krCut& cut) {
  double height = 0, best = 1e308;
  for (auto next = cut.begin(); next != cut.end(); ++next) {
    if (next == cut.begin()) continue;
    const krToolPosition &a = **std::prev(next), &b = **next;
    const Point way = b.GetSphereCenter() - a.GetSphereCenter();
    const double squared = way.Dot(way);
    // The share is held within the piece, so a point beyond its end is measured to the end itself.
    // A piece without length counts as its start.
    const double share =
        squared > 0 ? std::clamp(way.Dot(point - a.GetSphereCenter()) / squared, 0.0, 1.0) : 0;
    const double distance = cadcam::Distance(a.GetSphereCenter() + way * share, point);
    if (distance >= best) continue;
    best = distance;
    height = a.GetHeight() * (1 - share) + b.GetHeight() * share;
  }
  return height;
}

}  // namespace

void AssignBladePositions(const std::vector<Point>& points, krCut& cut) {
  cut.SetHeights();
  const double length = cut.GetLength(), period = static_cast<double>(points.size());
  std::map<double, double> positions;  // by height
  for (size_t i = 0; points.size() >= 3 && i < points.size(); ++i)
    positions[GetHeightAt(points[i], cut)] = static_cast<double>(i);
  if (positions.size() < 3) {
    for (const auto& position : cut) position->SetBladePosition(0);
    return;
  }
  // Runs on beyond both ends of the cut.
  const auto first = *positions.begin(), last = *positions.rbegin();
  // With a length of 100 and points 0 to 3 at heights 10, 35, 60 and 85, this adds 3 at -15 and 0
  // at 110. A position at height 0 then has a share of 15 / 25 and gets 3.6.
  positions[last.first - length] = last.second;
  positions[first.first + length] = first.second;
  for (const auto& position : cut) {
    auto next = positions.upper_bound(position->GetHeight());
    if (next == positions.end()) --next;
    const auto before = std::prev(next);
    const double share = (position->GetHeight() - before->first) / (next->first - before->first);
    // The shorter way round: of four points, 3 to 0 is a step of 1, and 0 to 3 one of -1 on a cut
    // that runs backwards. With two points both directions would look the same.
    const double step = std::remainder(next->second - before->second, period);
    const double value = before->second + step * share;
    position->SetBladePosition(value - period * std::floor(value / period));
  }
  if (cut.front()->GetSphereCenter() == cut.back()->GetSphereCenter())
    cut.back()->SetBladePosition(cut.front()->GetBladePosition());
}

}  // namespace RotConfSpace
