/*
 * Clips chains of segments in the unrolled plane by a boundary held in a segment tree. Plain
 * clipping and trimming by contours both rest on VisitPieces, which cuts the segments and tells
 * the side of each piece. Plain clipping goes by the side alone, while trimming gathers the pieces
 * into runs first, since there the length of a run counts too. What is left goes through
 * SplitIntoChains, which compares only neighbours, so the pieces must stay in their order of
 * travel throughout.
 */
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"

#include <algorithm>
#include <cmath>

#include "cadcam/planar/simplifypolyline2d.h"

namespace kr::Rotary::Geometry {
namespace {

// Where a segment meets the boundary, with its ends, in ascending order.
std::vector<double> GetSplitParameters(const Segment& segment, const SegmentVec& crossing) {
  std::vector<double> parameters{0, 1};
  for (const Segment& other : crossing) parameters.push_back(segment.Closest(other).s1);
  // Sorted, as unique only finds repeats that are neighbours. Crossings at 0.7 and 0.25 give 0,
  // 0.25, 0.7 and 1, and so three pieces.
  std::ranges::sort(parameters);
  const auto repeated = std::ranges::unique(parameters);
  parameters.erase(repeated.begin(), repeated.end());
  return parameters;
}

// Cuts segments at the boundary and calls visit(piece, isInside) for each piece.
template <class Visitor>
void VisitPieces(const SegmentVec& segments, const Tree& boundary, const Visitor& visit) {
  SegmentVec crossing;
  // The first segment is treated as if it followed a crossing, so its side is tested and not taken
  // from the initial false.
  bool isInside = false, previousCrosses = true;
  Point previousEnd;
  for (const Segment& segment : segments) {
    crossing.clear();
    CollectCrossingSegments(boundary, segment, crossing);
    // Along a chain the side stays the same away from the boundary.
    const bool mayChange = !crossing.empty() || previousCrosses || segment.start != previousEnd;
    previousCrosses = !crossing.empty();
    previousEnd = segment.end;
    const std::vector<double> parameters = GetSplitParameters(segment, crossing);
    for (size_t i = 1; i < parameters.size(); ++i) {
      const Segment piece{segment.GetPoint(parameters[i - 1]), segment.GetPoint(parameters[i])};
      // Tested in the middle, because the ends of a piece may lie on the boundary itself.
      if (mayChange) isInside = IsPointInLoop(piece.GetPoint(0.5), boundary, kNoWidth);
      if (piece.start != piece.end) visit(piece, isInside);
    }
  }
}

// Neighbouring pieces on one side of a contour.
struct ClippedSubLoop {
  SegmentVec segments;
  double length;  // in length space
  bool isKept;
};

std::vector<ClippedSubLoop> SplitIntoSubLoops(const SegmentVec& loop, const Tree& contour,
                                              const ContourTrim& trim) {
  std::vector<ClippedSubLoop> runs;
  VisitPieces(loop, contour, [&](const Segment& piece, bool isInside) {
    const bool isKept = isInside != trim.invertSide;
    // A new run begins only where the side changes, so neighbouring runs always differ in isKept.
    if (runs.empty() || runs.back().isKept != isKept) runs.push_back({{}, 0, isKept});
    runs.back().segments.push_back(piece);
    runs.back().length += GetLength({piece}, trim.radius);
  });
  return runs;
}

// The distance is measured at the end of each segment. With the default length of 0 no run is
// grazing.
bool IsGrazing(const ClippedSubLoop& run, const Tree& contour, const ContourTrim& trim) {
  return run.length < trim.grazing.length &&
         std::ranges::all_of(
             run.segments,
             [&](const Segment& s) {
               return IsNearSegment(s.end, contour, trim.grazing.distance, trim.radius);
             });
}

Loops TrimLoopByContour(const SegmentVec& loop, const Tree& contour, const ContourTrim& trim) {
  if (loop.empty()) return {};
  std::vector<ClippedSubLoop> runs = SplitIntoSubLoops(loop, contour, trim);
  // Measured across the seam, so a loop all the way round, from 0 to kTurn at one height, is
  // closed as well.
  const bool isClosed = WrappedDistanceSquared(loop.front().start, loop.back().end, 0, kTurn) <= kSamePlace;
  // The first and the last run meet where the loop starts. They are one, unless it starts on the contour.
  if (isClosed && runs.size() > 1 && runs.front().isKept == runs.back().isKept) {
    // Joined before the lengths are compared: with a gap length of 5, a dropped stretch of 6
    // halved by the loop's start would otherwise pass as two gaps of 3 and stay. The first run
    // goes behind the last to keep the order of travel.
    ClippedSubLoop &first = runs.front(), &last = runs.back();
    last.segments.insert(last.segments.end(), first.segments.begin(), first.segments.end());
    last.length += first.length;
    runs.erase(runs.begin());
  }
  SegmentVec kept;
  // Counted after the joining. A loop wholly on the wrong side is a single run, and mustn't stay
  // just because it runs close to the contour.
  const bool isCut = runs.size() > 1;
  for (const ClippedSubLoop& run : runs) {
    if (run.isKept || run.length < trim.gapLength || (isCut && IsGrazing(run, contour, trim)))
      kept.insert(kept.end(), run.segments.begin(), run.segments.end());
  }
  // Chains run on through the short stretches kept above, and break where a run was left out.
  return SplitIntoChains(kept, kTurn);
}

// Replaces each loop by clip(loop). After a failure all is as it was.
template <class Function>
void ReplaceLoops(Offsets& offsets, const Function& clip) {
  Offsets result;
  for (const Loops& loops : offsets) {
    Loops clipped;
    for (const SegmentVec& loop : loops) {
      for (SegmentVec& part : clip(loop)) clipped.push_back(std::move(part));
    }
    if (!clipped.empty()) result.push_back(std::move(clipped));
  }
  offsets = std::move(result);
}

}  // namespace

// Nothing joins the last piece to the first here: a closed loop that starts in the kept area and
// leaves it once gives two chains that meet at its start.
SegmentVec ClipSegments(const SegmentVec& segments, const Tree& boundary, bool keepOutside) {
  SegmentVec kept;
  VisitPieces(segments, boundary, [&](const Segment& piece, bool isInside) {
    if (isInside != keepOutside) kept.push_back(piece);
  });
  return kept;
}

Loops SplitIntoChains(const SegmentVec& pieces, std::optional<double> period) {
  Loops chains;
  for (const Segment& piece : pieces) {
    const auto isApart = [&](const Point& end) {
      return period ? WrappedDistanceSquared(end, piece.start, 0, *period) > kSamePlace
                    : Distance(end, piece.start) > 1e-12;
    };
    // With a period of kTurn, a piece that ends at kTurn and one that starts at 0 at the same
    // height share a chain; without it they are apart.
    if (chains.empty() || isApart(chains.back().back().end)) chains.emplace_back();
    chains.back().push_back(piece);
  }
  return chains;
}

SegmentVec SimplifyWrappedSegments(const SegmentVec& segments, double radius, double tolerance) {
  SegmentVec withoutSeams = segments;
  std::erase_if(withoutSeams,
                [](const Segment& s) { return std::abs(std::abs(s.end.x - s.start.x) - kTurn) <= 1e-12; });
  SegmentVec result;
  // Scaled so that x and y are both lengths and the tolerance means the same in each direction.
  // The radius mustn't be zero, as the result is divided by it again.
  for (const SegmentVec& chain : SplitIntoChains(ScaleX(withoutSeams, radius))) {
    std::vector<Point> points{chain.front().start};
    for (const Segment& s : chain) points.push_back(s.end);
    for (const Segment& s :
         ScaleX(PolylineToSegments(cadcam::SimplifyPolyline2d(points, tolerance)), 1 / radius)) {
      // Simplifying may turn a flat line all round into one segment, which would then look like a
      // seam. Thirds of a full turn span 120 degrees each, clearly less than half a turn.
      if (std::abs(s.end.x - s.start.x) > mathdef::kPi + 1e-12) {
        const Point a = s.GetPoint(1 / 3.0), b = s.GetPoint(2 / 3.0);
        result.insert(result.end(), {{s.start, a}, {a, b}, {b, s.end}});
      } else {
        result.push_back(s);
      }
    }
  }
  return result;
}

void ClipOffsets(Offsets& offsets, const SegmentVec& boundary, bool keepOutside,
                 std::optional<double> period) {
  const Tree tree = BuildSegmentTree(boundary, true, 8);
  ReplaceLoops(offsets, [&](const SegmentVec& loop) {
    return SplitIntoChains(ClipSegments(loop, tree, keepOutside), period);
  });
}

void TrimToAxialBand(Offsets& offsets, double y1, double y2, bool keepOutside) {
  // The two lines run in opposite directions and bound the band from below and above. It has no
  // sides at 0 and kTurn, since it closes on itself there.
  ClipOffsets(offsets, {{{kTurn, y1}, {0, y1}}, {{0, y2}, {kTurn, y2}}}, keepOutside, kTurn);
}

void TrimOffsetsByContour(Offsets& offsets, const SegmentVec& contour, const ContourTrim& trim) {
  const Tree tree = BuildSegmentTree(contour, true, 8);
  ReplaceLoops(offsets, [&](const SegmentVec& loop) { return TrimLoopByContour(loop, tree, trim); });
}

void TrimByStockContours(Offsets& offsets, const Loops& stockContours, const StockTrim& trim) {
  SegmentVec stock;
  for (const SegmentVec& contour : stockContours) {
    std::ranges::copy_if(contour, std::back_inserter(stock),
                         [](const Segment& s) { return s.start != s.end; });
  }
  const Tree tree = BuildSegmentTree(std::move(stock), false, 8);
  const auto trimLoop = [&](const SegmentVec& loop) {
    // With trimOnlyFull the trimming is just a test: if anything is left of the loop, it comes
    // back uncut, otherwise it goes.
    Loops trimmed = TrimLoopByContour(loop, tree, trim.contour);
    return trim.trimOnlyFull && !trimmed.empty() ? Loops{loop} : trimmed;
  };
  const auto trimFinish = [&](SegmentVec loop) {
    const auto [low, high] = *trim.finishRange;
    // Segments are dropped whole and never cut at the limits: for a range from 0 to 10, one from 8
    // to 14 stays as it is, while one from 11 to 14 goes.
    std::erase_if(loop, [low = low, high = high](const Segment& s) {
      return std::max(s.start.y, s.end.y) < low || std::min(s.start.y, s.end.y) > high;
    });
    return SplitIntoChains(loop, kTurn);
  };
  if (offsets.empty()) return;
  Offsets finish;
  if (trim.finishRange) {
    // Taken out before the stock is applied, because ReplaceLoops removes emptied offsets and
    // another one could then be at the front.
    finish.push_back(offsets.front());
    ReplaceLoops(finish, trimFinish);
    offsets.erase(offsets.begin());
  }
  ReplaceLoops(offsets, trimLoop);
  // Back to the front, ahead of the trimmed ones. If nothing of it reached into the range, finish
  // is empty and nothing is added.
  offsets.insert(offsets.begin(), finish.begin(), finish.end());
}

}  // namespace kr::Rotary::Geometry
