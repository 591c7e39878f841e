/*
 * Keeps the outlines of one slice in two forms and tells where a point or a line around the axis
 * lies inside them. The constructor adds the band, puts the segments of the loops into one tree,
 * and has Unwrap2 split the loops at the seam, set copies side by side, close the outer ends and
 * stitch. CleanLoop then drops small areas and dust from the unwrapped loops. IsInside and
 * FindStretches ask the tree, which holds the loops as they were before unwrapping and cleaning.
 * After construction the outlines are read-only, which lets copies of a result share them.
 */
#include "toolpathstrategies/rotary/unrolled/slicerresult.h"

#include <algorithm>
#include <cmath>

#include "toolpathstrategies/rotary/unrolled/clipsegments.h"
#include "toolpathstrategies/rotary/unrolled/stitchloops.h"

namespace kr::Rotary {
namespace {

// Where chains start and end on one side of the period, from the bottom up.
std::vector<double> FindEndsAt(double x, const Loops& chains) {
  // A chain that returns to its side adds two heights there, one that runs across adds one on
  // either side. Unwrap2 takes the heights in pairs, so their number must be even and their order
  // rising.
  std::vector<double> heights;
  for (const SegmentVec& chain : chains) {
    for (const Point& p : {chain.front().start, chain.back().end}) {
      if (std::abs(p.x - x) <= 1e-12) heights.push_back(p.y);
    }
  }
  if (heights.size() % 2 == 1) {
    throw misc::krException(
        0,
        L"rotary::Unwrap2: There should be an even number of crossings on the 0 or 2PI boundary "
        L"to create meaningful pockets.");
  }
  std::ranges::sort(heights);
  return heights;
}

double GetArea(const SegmentVec& chain) {
  // Measured from the chain's start, the line that would close the chain adds nothing, so open
  // chains count as if closed by a straight line.
  const Point& origin = chain.front().start;
  double sum = 0;
  for (const Segment& s : chain) sum += (s.start - origin).Cross(s.end - origin);
  return std::abs(sum) / 2;
}

// Appends the chain without segments shorter than the threshold; others reach to the next corner then.
void AppendWithoutDust(const SegmentVec& chain, double threshold, SegmentVec& target) {
  Point current = chain.front().start;
  const auto goTo = [&](const Point& p) {
    target.push_back({current, p});
    current = p;
  };
  for (const Segment& s : chain) {
    // The current point stays where it is while steps are too short, so a run of tiny steps adds
    // up to a segment in the end.
    if (Distance(current, s.end) >= threshold) goTo(s.end);
  }
  // The last point is kept exactly, even if this makes a short segment, so that closed chains stay
  // closed.
  if (current != chain.back().end) goTo(chain.back().end);
}

bool ReachesAny(const SegmentVec& chain, const std::vector<double>& heights) {
  const auto [low, high] = std::ranges::minmax(chain, {}, [](const Segment& s) { return s.end.y; });
  return std::ranges::any_of(heights, [&](double y) { return low.end.y <= y && y <= high.end.y; });
}

SegmentVec CleanLoop(const SegmentVec& loop, double smallestArea, const std::vector<double>& grooveHeights) {
  double longest = 0;
  for (const Segment& s : loop) longest = std::max(longest, Geometry::SegmentLength(s));
  // The threshold for dust follows the longest segment: with one of 5 it is 5e-12.
  SegmentVec clean;
  for (const SegmentVec& chain : Geometry::SplitIntoChains(loop)) {
    if (GetArea(chain) >= smallestArea || ReachesAny(chain, grooveHeights))
      AppendWithoutDust(chain, longest / 1e12, clean);
  }
  return clean;
}

Loops AddBand(Loops loops, const SlicerResult::Band& band) {
  loops.insert(loops.begin(), Geometry::CreateFullPeriodLine(band.high, true));
  loops.push_back(Geometry::CreateFullPeriodLine(band.low, false));
  return loops;
}

}  // namespace

Loops Unwrap2(const Loops& loops, double low, double high, int32_t firstCopy, int32_t lastCopy) {
  const double period = high - low;
  Loops chains;
  for (const SegmentVec& loop : loops) {
    for (SegmentVec& chain : Geometry::SplitIntoChains(loop)) chains.push_back(std::move(chain));
  }
  const std::vector<double> left = FindEndsAt(low, chains), right = FindEndsAt(high, chains);

  Loops result;
  for (int32_t copy = firstCopy; copy <= lastCopy; ++copy) {
    for (const SegmentVec& chain : chains) {
      SegmentVec& moved = result.emplace_back(chain);
      for (Segment& s : moved) {
        // Where a chain leaves one copy at the right, the next copy has its start at the same
        // place, so the seams between copies vanish in stitching.
        s.start.x += copy * period;
        s.end.x += copy * period;
      }
    }
  }
  const double start = low + firstCopy * period, end = high + lastCopy * period;
  for (size_t i = 0; i < left.size(); i += 2) {
    // These lines run down, those at the other end up: stitching joins ends to starts and doesn't
    // turn chains round.
    if (left[i] != left[i + 1]) result.push_back({{{start, left[i + 1]}, {start, left[i]}}});
  }
  for (size_t i = 0; i < right.size(); i += 2) {
    if (right[i] != right[i + 1]) result.push_back({{{end, right[i]}, {end, right[i + 1]}}});
  }
  // Without a scale distances are plain ones. Measured around the axis, the two outer ends would
  // be joined to each other.
  StitchLoops(result, {}, 1e-5, false);
  return result;
}

SlicerResult::SlicerResult(Loops loops, double radius, double cutTolerance, const std::optional<Band>& band,
                           const std::vector<double>& grooveHeights)
    : radius_(radius), grooveHeights_(grooveHeights) {
  const auto outlines = std::make_shared<Outlines>();
  outlines_ = outlines;
  outlines->loops = band ? AddBand(std::move(loops), *band) : std::move(loops);
  SegmentVec all;
  for (const SegmentVec& loop : outlines->loops) {
    if (loop.size() < 2) {
      throw misc::krException(0, L"kr::Rotary::SlicerResult::SlicerResult: SlicerResult is invalid");
    }
    all.insert(all.end(), loop.begin(), loop.end());
  }
  outlines->tree = Geometry::BuildSegmentTree(std::move(all), true, 16);

  // Whatever lies farther off than a turn has a copy nearer by, also where loops run round many times.
  const int32_t copies = Geometry::GetPeriodRange(outlines->loops, kTurn) == std::pair(0, 0) ? 0 : 1;
  for (const SegmentVec& loop : Unwrap2(outlines->loops, 0, kTurn, -copies, copies)) {
    // In angle space areas are smaller by the radius: a tolerance of 0.01 at radius 20 gives
    // 0.0001 / 20 = 5e-6.
    SegmentVec clean = CleanLoop(loop, cutTolerance * cutTolerance / radius, grooveHeights);
    if (!clean.empty()) outlines->unwrapped.push_back(std::move(clean));
  }
}

bool SlicerResult::IsInside(const Point& point) const {
  const Point inAngleSpace(mathdef::PositiveModulo(point.x / radius_, kTurn), point.y);
  return Geometry::IsPointInLoop(inAngleSpace, outlines_->tree, Geometry::kNoWidth);
}

std::vector<std::pair<double, double>> SlicerResult::FindStretches(double height, bool inside,
                                                                   double margin) const {
  const double width = margin / radius_, low = height - margin, high = height + margin;
  // These two keep the stretches off the seam. The second also ends the sweep below, so that the
  // last gap is seen.
  std::vector<std::pair<double, double>> near{{0, width}, {kTurn - width, kTurn}};
  Geometry::ForEachInBox(outlines_->tree, Box({0, low}, {kTurn, high}), [&](const Segment& s) {
    const auto [bottom, top] = std::minmax(s.start.y, s.end.y);
    if (top < low || bottom > high) return false;
    const auto getX = [&](double y) {
      // A segment from (0, 0) to (2, 4) at height 1 with margin 0.5 blocks x from 0.25 to 0.75,
      // widened by the margin. Level segments block their whole width.
      return bottom < top ? s.GetPoint((std::clamp(y, bottom, top) - s.start.y) / (s.end.y - s.start.y)).x
                          : s.start.x;
    };
    const auto [left, right] =
        bottom < top ? std::minmax({getX(low), getX(high)}) : std::minmax({s.start.x, s.end.x});
    near.emplace_back(left - width, right + width);
    return false;
  });
  std::ranges::sort(near);
  std::vector<std::pair<double, double>> stretches;
  double end = 0;
  for (const auto& [from, to] : near) {
    // No segment meets the height within the gap, so its middle speaks for all of it.
    if (from > end &&
        Geometry::IsPointInLoop({(end + from) / 2, height}, outlines_->tree, Geometry::kNoWidth) == inside)
      stretches.emplace_back(end, from);
    end = std::max(end, to);
  }
  return stretches;
}

}  // namespace kr::Rotary
