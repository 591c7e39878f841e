/*
 * Puts the paths of one radius into cutting order. BuildLayerDependencies links each path to the
 * nearby paths of the offset before it, which lie outside of it. SortOffsets counts for each path
 * how many inner ones still wait, and a path becomes ready when its count reaches zero.
 * NearestPicker then chooses among the ready ones, from where the last cut ended, and StartLoopAt
 * turns the chosen path to begin there. The links also decide where a region or a pocket ends.
 * Paths stay in angle space throughout, and x is multiplied by the radius just for measuring.
 */
#include "toolpathstrategies/rotary/sortoffsets.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <optional>

#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/spatial/krbinaryspatialtree.h"

namespace kr::Rotary {
namespace {

// The segments of an offset, each with the number of its node.
class SegmentFinder {
 public:
  // The loops must come in the order in which their nodes were added, as loop i gets the number
  // firstNode + i.
  SegmentFinder(const Loops& loops, uint32_t firstNode, double radius) {
    std::vector<Item> items;
    for (uint32_t i = 0; i < loops.size(); ++i) {
      for (const Segment& s : Geometry::ScaleX(loops[i], radius)) items.push_back({s, firstNode + i});
    }
    tree_ = {std::move(items), [](const Item& item) { return item.segment.GetBox(); }};
  }

  // Adds the nodes within the distance of the point.
  void Find(const Point& point, double distance, std::vector<uint32_t>& nodes) const {
    const Box around({point.x - distance, point.y - distance}, {point.x + distance, point.y + distance});
    tree_.Visit(
        [&](const Box& box) { return kr2dBoundingBoxesOverlap(box, around); },
        [&](const Item& item) {
          const auto& [segment, node] = item;
          // The numbers stay ascending, so a node that was found through another segment or an
          // earlier point is skipped before its distance is measured, and none is added twice.
          if (!std::ranges::binary_search(nodes, node) &&
              cadcam::kr2dPolyLineUtils::DistanceToSegment(point, segment.start, segment.end) <= distance) {
            nodes.insert(std::ranges::lower_bound(nodes, node), node);
          }
          return false;
        });
  }

 private:
  struct Item {
    Segment segment;
    uint32_t node;
  };
  cadcam::krBinarySpatialTree<Item, Box> tree_;
};

}  // namespace

std::vector<DependencyNode> BuildLayerDependencies(const Offsets& offsets, double maxDistance,
                                                   double radius) {
  std::vector<DependencyNode> nodes;
  uint32_t previous = 0;  // the first node of the offset before
  for (size_t i = 0; i < offsets.size(); ++i) {
    const auto first = static_cast<uint32_t>(nodes.size());
    for (const SegmentVec& path : offsets[i]) nodes.push_back({&path, {}});
    if (i == 0) continue;
    // The finder gets the first node of the offset before, and previous moves on to this one. With
    // offsets of 2, 3 and 1 paths, first is 0, 2 and 5, and the finders start at 0 and 2.
    const SegmentFinder finder(offsets[i - 1], std::exchange(previous, first), radius);
    for (size_t k = first; k < nodes.size(); ++k) {
      for (const Segment& s : *nodes[k].item) {
        finder.Find({s.start.x * radius, s.start.y}, maxDistance, nodes[k].dependencies);
      }
    }
  }
  return nodes;
}

SegmentVec StartLoopAt(SegmentVec path, size_t segment, double parameter, bool reversed) {
  // Reversed paths begin at their old end, so segment and parameter don't matter here.
  if (reversed) {
    Geometry::ReverseLoop(path);
    return path;
  }
  std::rotate(path.begin(), path.begin() + static_cast<std::ptrdiff_t>(segment), path.end());
  // The first segment is split at the new start, and its front part goes to the end, so that the
  // loop still closes. With a parameter of 0.25 the last quarter-length piece leads back to the
  // start. It must be added before path[0].start is overwritten. At 0 there is nothing to split.
  if (0 < parameter && parameter < 1) {
    const Point start = path[0].GetPoint(parameter);
    path.push_back({path[0].start, start});
    path[0].start = start;
  }
  return path;
}

}  // namespace kr::Rotary

namespace rotary {
namespace {

using namespace kr::Rotary;
using Point2d = kr::Rotary::Point;

// The nearest place of a segment for a point that repeats after each turn. All in length space.
Geometry::ParameterAndDistance FindNearest(const Segment& segment, const Point2d& point, double period) {
  const Box box = segment.GetBox();
  Geometry::ParameterAndDistance best{0, std::numeric_limits<double>::max()};
  // Both limits are rounded outwards, so copies of the point on either side of the segment are
  // tried. With a period of 10, a point at x = 2 and a segment from 21 to 24, the copies are at
  // 12, 22 and 32.
  const double last = std::ceil((box.max.x - point.x) / period);
  for (double turns = std::floor((box.min.x - point.x) / period); turns <= last; ++turns) {
    const auto found = Geometry::ClosestPointParameter(segment, {point.x + turns * period, point.y});
    if (found.squaredDistance < best.squaredDistance) best = found;
  }
  return best;
}

// Describes how to cut a path; next is in angle space, like the paths themselves.
struct Pick {
  size_t position;  // among those that are ready
  size_t segment;
  double parameter;
  bool reversed;
  Point2d next;  // where the cut ends
};

class NearestPicker {
 public:
  explicit NearestPicker(double radius) : radius_(radius), period_(kTurn * radius) {}

  std::optional<Pick> PickNearest(const std::vector<const SegmentVec*>& ready, const Point2d& from,
                                  bool mayReverse) {
    from_ = Scale(from);
    best_ = std::numeric_limits<double>::max();
    pick_.reset();
    for (size_t i = 0; i < ready.size(); ++i) {
      const SegmentVec& path = *ready[i];
      // The ends of a path are read below, which needs at least one segment. If no path has any,
      // the result is empty and SortOffsets stops.
      if (path.empty()) continue;
      const Point2d &start = path.front().start, &end = path.back().end;
      // Measured across the seam, so a ring from 0 to a full turn counts as closed, though its
      // ends differ in x.
      if (GetDistance(Scale(start), Scale(end)) <= Geometry::kSamePlace) {
        TryClosed(i, path);
      } else {
        Try(GetDistance(Scale(start), from_), {i, 0, 0, false, end});
        if (mayReverse) Try(GetDistance(Scale(end), from_), {i, path.size() - 1, 1, true, start});
      }
    }
    return pick_;
  }

 private:
  Point2d Scale(const Point2d& p) const { return {p.x * radius_, p.y}; }
  double GetDistance(const Point2d& a, const Point2d& b) const {
    return Geometry::WrappedDistanceSquared(a, b, 0, period_);
  }
  void Try(double distance, const Pick& pick) {
    // Distances are squared, which is enough to compare them. Of equal ones the first stays.
    if (distance >= best_) return;
    best_ = distance;
    pick_ = pick;
  }
  // The end of a segment is the start of the next one.
  void TryClosed(size_t position, const SegmentVec& path) {
    for (size_t k = 0; k < path.size(); ++k) {
      const auto [parameter, distance] =
          FindNearest({Scale(path[k].start), Scale(path[k].end)}, from_, period_);
      // The parameter was found on the scaled segment, but it holds for the unscaled one too, as
      // scaling x keeps the proportions along a line. A closed path ends where it begins, so next
      // is its start.
      if (parameter < 1) Try(distance, {position, k, parameter, false, path[k].GetPoint(parameter)});
    }
  }

  const double radius_, period_;
  Point2d from_;
  double best_ = 0;
  std::optional<Pick> pick_;
};

// The outermost paths that each one lies in.
std::vector<std::vector<uint32_t>> FindOutermost(const std::vector<DependencyNode>& nodes) {
  std::vector<std::vector<uint32_t>> outermost(nodes.size());
  // One pass is enough: dependencies belong to the offset before, so their numbers are lower and
  // their sets are complete.
  for (uint32_t i = 0; i < nodes.size(); ++i) {
    if (nodes[i].dependencies.empty()) outermost[i] = {i};
    for (const uint32_t outer : nodes[i].dependencies) {
      std::vector<uint32_t> merged;
      // The union needs ascending sets and yields one, which Intersect relies on for its binary
      // search.
      std::ranges::set_union(outermost[i], outermost[outer], std::back_inserter(merged));
      outermost[i] = std::move(merged);
    }
  }
  return outermost;
}

bool Intersect(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b) {
  return std::ranges::any_of(a, [&](uint32_t i) { return std::ranges::binary_search(b, i); });
}

}  // namespace

std::vector<Pocket> SortOffsets(const Offsets& offsets, const SortSettings& settings) {
  const std::vector<DependencyNode> nodes =
      BuildLayerDependencies(offsets, settings.maxDistance, settings.radius);
  const auto outermost = FindOutermost(nodes);
  std::vector<uint32_t> inside(nodes.size());  // how many paths must come first
  for (const DependencyNode& node : nodes) {
    // A dependency occurs once in each list, so the countdown in SortOffsets reaches zero exactly
    // when the last inner path is chosen.
    for (const uint32_t outer : node.dependencies) ++inside[outer];
  }
  std::vector<uint32_t> ready;
  // Runs parallel to ready: both must be extended and erased together, since a pick's position
  // applies to both.
  std::vector<const SegmentVec*> readyPaths;
  const auto addReady = [&](uint32_t i) {
    ready.push_back(i);
    readyPaths.push_back(nodes[i].item);
  };
  for (uint32_t i = 0; i < nodes.size(); ++i) {
    if (inside[i] == 0) addReady(i);
  }

  std::vector<Pocket> pockets;
  NearestPicker picker(settings.radius);
  Point2d position;
  std::optional<uint32_t> previous;
  while (const auto pick = picker.PickNearest(readyPaths, position, settings.mayReverse && previous)) {
    const uint32_t chosen = ready[pick->position];
    ready.erase(ready.begin() + static_cast<std::ptrdiff_t>(pick->position));
    readyPaths.erase(readyPaths.begin() + static_cast<std::ptrdiff_t>(pick->position));
    // The position of the pick is no longer valid for the lists from here on, as they have
    // changed.
    for (const uint32_t outer : nodes[chosen].dependencies) {
      if (--inside[outer] == 0) addReady(outer);
    }
    // Say A surrounds B1 and B2. B1 opens a pocket, B2 shares the outermost path A but isn't next
    // to B1, so it opens a second region, and A continues that region because B2 depends on it.
    if (!previous || !Intersect(outermost[*previous], outermost[chosen])) {
      pockets.emplace_back().emplace_back();
    } else if (!std::ranges::binary_search(nodes[*previous].dependencies, chosen)) {
      pockets.back().emplace_back();
    }
    pockets.back().back().push_back(
        {StartLoopAt(*nodes[chosen].item, pick->segment, pick->parameter, pick->reversed), pick->reversed});
    position = pick->next;
    previous = chosen;
  }
  return pockets;
}

}  // namespace rotary
