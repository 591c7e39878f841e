/*
 * Puts single sides together to lines. CollectLoops takes what closes by itself, chains the rest
 * into linked points, bridges the gaps between their ends and keeps the lines that have closed.
 * Joining may link two points that both lack next, so the links can change direction along a line;
 * walks therefore go by the point they came from, not by next alone.
 */
#include "meshtools/krlinkedpoints.h"

#include <algorithm>
#include <queue>
#include <tuple>
#include <unordered_map>

#include "cadcam/spatial/krnearesttree.h"

namespace meshtools {
namespace {

// Joins greedily. Each end has at most one pair in the queue, with the best partner at the time of
// its search, and searches again if that one is gone. The tree isn't rebuilt and goes on offering
// joined ends, so CanJoin has to turn them down. Ends are numbered by their place in ends_, not by
// their point.
class EndJoiner {
 public:
  EndJoiner(std::vector<krLinkedPoint>& points, double tolerance, bool keepDirection);
  void Join();

 private:
  struct Pair {
    double distance;  // squared; more for ends that break the direction
    uint32_t first, second;
    bool operator>(const Pair& other) const {
      return std::tie(distance, first, second) > std::tie(other.distance, other.first, other.second);
    }
  };

  krLinkedPoint& GetPoint(uint32_t end) { return points_[ends_[end]]; }
  void FindOppositeEnds();
  bool CanJoin(uint32_t end, uint32_t partner);
  bool KeepsDirection(uint32_t end, uint32_t partner);
  void QueueNearest(uint32_t end);
  void Link(uint32_t end, uint32_t partner);

  std::vector<krLinkedPoint>& points_;
  const double limit_;
  const bool keepDirection_;
  std::vector<uint32_t> ends_;      // indices of points
  std::vector<uint32_t> opposite_;  // the other end of each end's line
  cadcam::krNearestTree tree_;
  std::priority_queue<Pair, std::vector<Pair>, std::greater<>> queue_;
};

EndJoiner::EndJoiner(std::vector<krLinkedPoint>& points, double tolerance, bool keepDirection)
    : points_(points), limit_(tolerance * tolerance), keepDirection_(keepDirection) {
  std::vector<cadcam::krNearestTree::Box> boxes;
  for (uint32_t i = 0; i < points.size(); ++i) {
    if (!points[i].IsEnd()) continue;
    // Point numbers rise here, as lower_bound in FindOppositeEnds needs.
    ends_.push_back(i);
    boxes.emplace_back(points[i].point, points[i].point);
  }
  tree_ = cadcam::krNearestTree(boxes);
  FindOppositeEnds();
}

void EndJoiner::FindOppositeEnds() {
  opposite_.assign(ends_.size(), kNone);
  for (uint32_t end = 0; end < ends_.size(); ++end) {
    if (opposite_[end] != kNone) continue;
    uint32_t cameFrom = kNone, at = ends_[end];
    // An end has only one way to go, so the walk can't come round and stops at the other end.
    for (uint32_t next; (next = points_[at].GetNextFrom(cameFrom)) != kNone; at = next) cameFrom = at;
    opposite_[end] = static_cast<uint32_t>(std::lower_bound(ends_.begin(), ends_.end(), at) - ends_.begin());
    opposite_[opposite_[end]] = end;
  }
}

bool EndJoiner::CanJoin(uint32_t end, uint32_t partner) {
  const krLinkedPoint &a = GetPoint(end), &b = GetPoint(partner);
  if (end == partner || !a.IsEnd() || !b.IsEnd()) return false;
  if (keepDirection_ && (a.next != kNone || b.previous != kNone)) return false;
  // The two ends of one line may meet and close it, but not if it is straight: the loop would only
  // run back over itself.
  return opposite_[end] != partner || !IsStraightLine(points_, ends_[end], ends_[partner]);
}

bool EndJoiner::KeepsDirection(uint32_t end, uint32_t partner) {
  const krLinkedPoint &a = GetPoint(end), &b = GetPoint(partner);
  return (a.next == kNone && b.previous == kNone) || (a.previous == kNone && b.next == kNone);
}

void EndJoiner::QueueNearest(uint32_t end) {
  if (keepDirection_ && GetPoint(end).next != kNone) return;
  // Lines of other directions can be neighbours whose triangles look the wrong way, or sheets that lie beside
  // each other. Only the former touch.
  constexpr double kBreak = 16;
  Pair best{kBreak * limit_, end, kNone};
  const auto& from = GetPoint(end).point;
  tree_.Visit(from, limit_, [&](uint32_t place) {
    const uint32_t partner = tree_.GetOrder()[place];
    const double distance = (GetPoint(partner).point - from).SquaredLength();
    // Distances are squared, so the factor 16 counts as four times as far: an end that breaks the
    // direction at 0.1 loses to a fitting one at 0.3.
    const Pair pair{distance * (KeepsDirection(end, partner) ? 1 : kBreak), end, partner};
    if (distance < limit_ && best > pair && CanJoin(end, partner)) best = pair;
    // Nothing farther away can win, as the factor is at least 1. With a tolerance of 1, a partner
    // at 0.2 that breaks the direction counts 0.04 * 16 = 0.64, so a fitting one within 0.8 still
    // can.
    return std::min(best.distance, limit_);
  });
  if (best.second != kNone) queue_.push(best);
}

void EndJoiner::Link(uint32_t end, uint32_t partner) {
  const auto addNeighbour = [&](uint32_t to, uint32_t neighbour) {
    krLinkedPoint& point = GetPoint(to);
    (point.previous == kNone ? point.previous : point.next) = ends_[neighbour];
  };
  addNeighbour(partner, end);
  addNeighbour(end, partner);
  const uint32_t a = opposite_[end], b = opposite_[partner];
  opposite_[a] = b;
  opposite_[b] = a;
}

void EndJoiner::Join() {
  for (uint32_t end = 0; end < ends_.size(); ++end) QueueNearest(end);
  while (!queue_.empty()) {
    const Pair pair = queue_.top();
    queue_.pop();
    if (!GetPoint(pair.first).IsEnd()) continue;
    // A lost partner can only be replaced by one that is no better, so the queue still yields the
    // best pair first.
    if (CanJoin(pair.first, pair.second))
      Link(pair.first, pair.second);
    else
      QueueNearest(pair.first);
  }
}

// The start of each side, then ends where no side goes on.
std::vector<krLinkedPoint> LinkSides(const std::vector<DirectedSide>& sides,
                                     const std::vector<cadcam::krTPoint3d<double>>& points) {
  std::vector<krLinkedPoint> linked;
  std::unordered_multimap<uint32_t, uint32_t> open;
  for (uint32_t i = 0; i < sides.size(); ++i) {
    linked.push_back({points[sides[i].from]});
    open.emplace(sides[i].from, i);
  }
  for (uint32_t i = 0; i < sides.size(); ++i) {
    // A start is used up by the side that finds it, so no point gets two predecessors. Sides 4-7
    // and 7-9 become three points: both starts, then the end at 9.
    const auto next = open.find(sides[i].to);
    linked[i].next = next == open.end() ? static_cast<uint32_t>(linked.size()) : next->second;
    if (next == open.end())
      linked.push_back({points[sides[i].to]});
    else
      open.erase(next);
    linked[linked[i].next].previous = i;
  }
  return linked;
}

// Whether more of the line ran the other way before ends were joined. Joints count for neither.
bool RunsBack(const std::vector<krLinkedPoint>& points, const std::vector<uint32_t>& line) {
  double forth = 0;
  for (size_t i = 1; i < line.size(); ++i) {
    const krLinkedPoint &a = points[line[i - 1]], &b = points[line[i]];
    const double length = cadcam::Distance(a.point, b.point);
    // Both links must agree. Where two ends without next were joined, each leads to the other by
    // next, and neither case fits.
    if (a.next == line[i] && b.previous == line[i - 1])
      forth += length;
    else if (a.previous == line[i] && b.next == line[i - 1])
      forth -= length;
  }
  return forth < 0;
}

}  // namespace

bool IsStraightLine(const std::vector<krLinkedPoint>& points, uint32_t start, uint32_t end,
                    double tolerance) {
  const auto& origin = points[start].point;
  const auto chord = points[end].point - origin;
  // Ends in the same place give no direction to divide by. CanJoin may then close the line.
  if (chord.Length() == 0) return false;
  const auto direction = chord / chord.Length();
  return LeadsTo(points, start, end, [&](uint32_t i) {
    // The direction has unit length, so this is the distance from the line through both ends.
    return (points[i].point - origin).Cross(direction).Length() <= tolerance;
  });
}

void JoinLineEnds(std::vector<krLinkedPoint>& points, double tolerance, bool keepDirection) {
  EndJoiner(points, tolerance, keepDirection).Join();
}

std::vector<std::vector<uint32_t>> CollectLines(const std::vector<krLinkedPoint>& points) {
  std::vector<std::vector<uint32_t>> lines;
  std::vector<bool> isVisited(points.size());
  const auto follow = [&](uint32_t start) {
    std::vector<uint32_t>& line = lines.emplace_back();
    uint32_t cameFrom = kNone, at = start;
    do {
      line.push_back(at);
      isVisited[at] = true;
      const uint32_t next = points[at].GetNextFrom(cameFrom);
      cameFrom = at;
      at = next;
    } while (at != kNone && at != start);
    // The repeated start is how CollectLoops tells closed lines from open ones.
    if (at == start) line.push_back(start);
    if (RunsBack(points, line)) std::ranges::reverse(line);
  };
  const auto followAll = [&](const auto& isStart) {
    for (uint32_t i = 0; i < points.size(); ++i) {
      if (!isVisited[i] && isStart(points[i])) follow(i);
    }
  };
  // The order matters: an open line must be walked from an end, or only a part of it would be
  // collected. What is left after both passes is closed and can start anywhere.
  followAll([](const krLinkedPoint& point) { return point.previous == kNone; });
  // Lines that were joined at their beginnings.
  followAll([](const krLinkedPoint& point) { return point.next == kNone; });
  followAll([](const krLinkedPoint&) { return true; });
  return lines;
}

std::vector<std::vector<cadcam::krTPoint3d<double>>> CollectLoops(
    const std::vector<DirectedSide>& sides, const std::vector<cadcam::krTPoint3d<double>>& points,
    double gap) {
  std::vector<std::vector<cadcam::krTPoint3d<double>>> loops;
  std::vector<bool> isClosed(sides.size());
  for (const std::vector<uint32_t>& closed : JoinSidesToLoops(sides)) {
    auto& loop = loops.emplace_back();
    for (const uint32_t side : closed) {
      loop.push_back(points[sides[side].from]);
      isClosed[side] = true;
    }
  }
  std::vector<DirectedSide> open;
  for (size_t i = 0; i < sides.size(); ++i) {
    if (!isClosed[i]) open.push_back(sides[i]);
  }
  if (open.empty() || gap <= 0) return loops;
  std::vector<krLinkedPoint> linked = LinkSides(open, points);
  // Joins ends only to beginnings, so that the new loops run the way their sides do.
  JoinLineEnds(linked, gap, true);
  for (const std::vector<uint32_t>& line : CollectLines(linked)) {
    if (line.front() != line.back()) continue;
    auto& loop = loops.emplace_back();
    // Skips the first point, which comes again at the end.
    for (size_t i = 1; i < line.size(); ++i) loop.push_back(linked[line[i]].point);
  }
  return loops;
}

}  // namespace meshtools
