/*
 * Joins chains by linking the end of one to the nearest start of another, and closes or drops what
 * comes out. MatchLoopEnds makes the links: StartFinder narrows the candidates down by height and
 * StitchDistance measures them. StitchLoops follows the links and replaces the list. A chain is
 * not linked to itself there, so loops made of a single chain are closed by CloseLoops, which is
 * to run after stitching.
 */
#include "toolpathstrategies/rotary/unrolled/stitchloops.h"

#include <algorithm>
#include <cmath>

namespace kr::Rotary {
namespace {

using Geometry::CountTurns;

// The point moved by whole turns to where another one expects it.
Point MoveNear(const Point& p, const Point& expected) {
  return {p.x + CountTurns(p.x, expected.x) * kTurn, p.y};
}

struct StitchLink {
  struct Neighbour {
    int32_t loop;
    double distance;
  };
  // The distances are kept so that a nearer partner can push out an earlier one.
  std::optional<Neighbour> next, previous;
};

// From the end of one loop to the start of another.
class StitchDistance {
 public:
  StitchDistance(std::optional<double> scale, bool acrossSeamOnly)
      : scale_(scale), acrossSeamOnly_(acrossSeamOnly) {}

  double operator()(Point end, Point start) const {
    if (!scale_) return Distance(end, start);
    end.x *= *scale_;
    start.x *= *scale_;
    const double period = kTurn * *scale_;
    // A whole period is beyond any tolerance smaller than that, so the pair is turned down. At
    // radius 10 an end at the seam and a start at 0 are 62.8 apart, more than half the period of
    // 31.4, and their wrapped distance is 0.
    if (acrossSeamOnly_ && Distance(end, start) <= period / 2) return period;
    return Geometry::WrappedDistance(end, start, 0, period);
  }

 private:
  std::optional<double> scale_;
  bool acrossSeamOnly_;
};

// The loops that start at about a position along the axis, in ascending order.
class StartFinder {
 public:
  explicit StartFinder(const Loops& loops) {
    for (size_t i = 0; i < loops.size(); ++i)
      starts_.emplace_back(loops[i].front().start.y, static_cast<int32_t>(i));
    std::ranges::sort(starts_);
  }

  std::vector<int32_t> Find(double y, double tolerance) const {
    std::vector<int32_t> found;
    // Indices start at 0, so no start at exactly the lowest height is passed over.
    const std::pair low(y - tolerance, int32_t(0));
    for (auto i = std::ranges::lower_bound(starts_, low); i != starts_.end() && i->first <= y + tolerance;
         ++i) {
      found.push_back(i->second);
    }
    std::ranges::sort(found);
    return found;
  }

 private:
  std::vector<std::pair<double, int32_t>> starts_;
};

std::vector<StitchLink> MatchLoopEnds(const Loops& loops, const StitchDistance& getDistance,
                                      double tolerance) {
  std::vector<StitchLink> links(loops.size());
  const StartFinder finder(loops);
  for (int32_t i = 0; i < static_cast<int32_t>(loops.size()); ++i) {
    const Point& end = loops[i].back().end;
    for (const int32_t j : finder.Find(end.y, tolerance)) {
      if (i == j) continue;
      const double distance = getDistance(end, loops[j].front().start);
      auto &next = links[i].next, &previous = links[j].previous;
      // Written as a negation, the test also turns down distances that are not a number. Of
      // equally near partners the later one wins.
      if (!(distance < tolerance) || (next && next->distance < distance) ||
          (previous && previous->distance < distance)) {
        continue;
      }
      // Former partners lose their link back. Both directions have to agree, or following them
      // could enter a chain twice.
      if (next) links[next->loop].previous.reset();
      if (previous) links[previous->loop].next.reset();
      next = {j, distance};
      previous = {i, distance};
    }
  }
  return links;
}

// Closes a loop that nearly does; see CloseLoops.
void CloseLoop(SegmentVec& loop, double radius, double tolerance) {
  const Point front = loop.front().start, back = loop.back().end;
  const double separation =
      Geometry::WrappedDistance({back.x * radius, back.y}, {front.x * radius, front.y}, 0, kTurn * radius);
  if (!(separation < tolerance)) return;
  // One segment becomes three, two become six.
  if (loop.size() < 3) {
    SegmentVec thirds;
    for (const Segment& s : loop) {
      const Point a = s.GetPoint(1 / 3.0), b = s.GetPoint(2 / 3.0);
      thirds.insert(thirds.end(), {{s.start, a}, {a, b}, {b, s.end}});
    }
    loop = std::move(thirds);
  }
  // Short chains have their ends near each other without being loops. One that runs from 0.05 to
  // 6.3332 goes round the axis and is closed at 0.05 plus a turn, not at 0.05.
  if (CountTurns(front.x, back.x) != 0 || Geometry::GetLength(loop) > 2 * tolerance) {
    // The last segment may only lead past the start.
    if (SquaredDistance(loop.back().start, MoveNear(front, back)) <= Geometry::kSamePlace) loop.pop_back();
    loop.back().end = MoveNear(front, loop.back().end);
  }
}

void RemoveTinySegments(Loops& loops) {
  for (SegmentVec& loop : loops) {
    std::erase_if(loop,
                  [](const Segment& s) { return SquaredDistance(s.start, s.end) <= Geometry::kSamePlace; });
  }
  // CloseLoop reads the first and last segment, so empty loops must be gone before it runs.
  std::erase_if(loops, [](const SegmentVec& loop) { return loop.empty(); });
}

void RemoveEmptyOffsets(Offsets& offsets) {
  // Later offsets move up, so indices taken before no longer hold.
  std::erase_if(offsets, [](const Loops& loops) { return loops.empty(); });
}

}  // namespace

void StitchLoops(Loops& loops, std::optional<double> scale, double tolerance, bool acrossSeamOnly) {
  std::erase_if(loops, [](const SegmentVec& loop) { return loop.empty(); });
  const auto links = MatchLoopEnds(loops, StitchDistance(scale, acrossSeamOnly), tolerance);
  std::vector<bool> isDone(loops.size());
  Loops result;
  const auto follow = [&](size_t first) {
    SegmentVec& stitched = result.emplace_back();
    // In a ring the links lead back to the first part, which is done by then and ends the walk.
    for (size_t i = first; !isDone[i]; i = links[i].next->loop) {
      // The end moves onto the next start, so the gap within the tolerance disappears. At the seam
      // it stays on its own side.
      if (!stitched.empty()) stitched.back().end = MoveNear(loops[i].front().start, stitched.back().end);
      stitched.insert(stitched.end(), loops[i].begin(), loops[i].end());
      isDone[i] = true;
      if (!links[i].next) break;
    }
  };
  for (size_t i = 0; i < loops.size(); ++i) {
    if (!links[i].previous) follow(i);
  }
  // What is left has a predecessor throughout and so forms rings, which may be entered anywhere.
  for (size_t i = 0; i < loops.size(); ++i) {
    if (!isDone[i]) follow(i);
  }
  loops = std::move(result);
}

void StitchOffsets(Offsets& offsets, double radius, double tolerance, bool acrossSeamOnly) {
  for (Loops& loops : offsets) StitchLoops(loops, radius, tolerance, acrossSeamOnly);
}

namespace Geometry {

void CloseLoops(Offsets& offsets, double radius, double tolerance) {
  for (Loops& loops : offsets) {
    RemoveTinySegments(loops);
    for (SegmentVec& loop : loops) CloseLoop(loop, radius, tolerance);
  }
  RemoveEmptyOffsets(offsets);
}

void RemoveShortPaths(Offsets& offsets, double minimumLength, double radius) {
  for (Loops& loops : offsets) {
    // A loop of exactly the minimum length goes, too.
    std::erase_if(loops, [&](const SegmentVec& loop) { return GetLength(loop, radius) <= minimumLength; });
  }
  RemoveEmptyOffsets(offsets);
}

}  // namespace Geometry
}  // namespace kr::Rotary
