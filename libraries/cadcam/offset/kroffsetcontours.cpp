/*
 * Joins the clear parts of offset paths into chains of curves and turns chains into contours.
 * Parts that touch along a path become runs, and runs become chains by way of their nearest ends.
 * Then flat corners are sharpened, short curves replaced and joints closed, in this order, because
 * the first two steps leave neighbours that no longer meet exactly. Junctions are repaired on a
 * finished chain, whose neighbours must share their end points. Curves are moved from stage to
 * stage, so what an earlier stage held is not to be read again.
 */
#include "cadcam/offset/kroffsetcontours.h"

#include <algorithm>
#include <optional>

#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "platform/os/largepages.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Curves = std::vector<krMonotoneCurve>;

// Adds up chords, not arc lengths: a quarter circle of radius 1 counts about 1.41 instead of 1.57.
double GetLength(const Curves& curves) {
  double length = 0;
  for (const krMonotoneCurve& curve : curves) length += curve.GetChordLength();
  return length;
}

// An empty target takes over the storage instead of copying. Callers don't use the others
// afterwards.
void Append(Curves& curves, Curves&& others) {
  if (curves.empty()) {
    curves = std::move(others);
  } else {
    curves.insert(curves.end(), others.begin(), others.end());
  }
}

// The runs of clear parts that follow each other without a gap.
class RunCollector {
 public:
  explicit RunCollector(double reach) : reach_(reach) {}

  // Expects clearPositions to point at the intervals of the path's first piece and reads one entry
  // per piece. An entry holds pairs of from and to: 0, 0.3, 0.6, 1 gives two parts.
  void AddPath(const krOffsetPath& path, const krChordIntervals* clearPositions) {
    const size_t first = runs.size();
    // AddPart looks at the last run, so an empty one is opened first. It also keeps the parts of
    // this path apart from those of the path before.
    runs.push_back({{}, false});
    os::ReserveLarge(runs.back().curves, path.pieces.size());
    for (const kr2dContourGraphOffsetGeometry& piece : path.pieces) {
      const krChordIntervals& positions = *clearPositions++;
      for (size_t i = 0; i < positions.size(); i += 2) {
        AddPart(piece.geometry.GetPart(positions[i], positions[i + 1]));
      }
    }
    if (runs.back().curves.empty()) runs.pop_back();
    if (path.isClosed && runs.size() > first) CloseFrom(first);
    // Keeps followers as long as runs. Runs 4, 5 and 6 of a closed path get 5, 6 and 4; on an open
    // path the last gets kNoIndex. A single run of a closed path follows itself and may thus be
    // closed later.
    for (size_t run = first + 1; run < runs.size(); ++run) followers.push_back(run);
    if (runs.size() > first) followers.push_back(path.isClosed ? first : kNoIndex);
  }

  std::vector<krOffsetChain> runs;
  std::vector<size_t> followers;  // of each run the next one on its path

 private:
  bool Meet(const krMonotoneCurve& a, const krMonotoneCurve& b) const {
    return SquaredDistance(a.end, b.start) <= reach_ * reach_;
  }

  void AddPart(const krMonotoneCurve& part) {
    if (!runs.back().curves.empty() && !Meet(runs.back().curves.back(), part)) runs.push_back({{}, false});
    runs.back().curves.push_back(part);
  }

  // Joins the last run of a closed path with its first one.
  void CloseFrom(size_t first) {
    if (!Meet(runs.back().curves.back(), runs[first].curves.front())) return;
    if (runs.size() == first + 1) {
      runs[first].isClosed = true;
      return;
    }
    // The last run goes before the first, since the path passes through its own start there: A, B,
    // C become C+A, B. The place of the first run is kept, so the order that followers relies on
    // holds.
    Append(runs.back().curves, std::move(runs[first].curves));
    runs[first] = std::move(runs.back());
    runs.pop_back();
  }

  const double reach_;
};

// For each open run the one that goes on from its end: the nearest, or else the next one on its path.
std::vector<size_t> FindNextRuns(const std::vector<krOffsetChain>& runs, const std::vector<size_t>& followers,
                                 const krJointLimits& limits) {
  std::vector<Box> starts;
  for (const krOffsetChain& run : runs) {
    const Point start = run.curves.front().start;
    // Closed runs keep a place in the list, so that the indexes of the tree are those of the runs.
    starts.push_back(run.isClosed ? Box() : Box(start, start));
  }
  const krBoundingBoxesTree tree(starts);
  struct Joint {
    double distance;
    size_t from, to;
    // Compares the distance first, then the indexes, so that equal distances are still taken in a
    // fixed order.
    auto operator<=>(const Joint&) const = default;
  };
  std::vector<Joint> joints;
  // Short runs that lead nowhere are remainders.
  const auto isLong = [&](size_t run) { return GetLength(runs[run].curves) > limits.gap; };
  for (size_t from = 0; from < runs.size(); ++from) {
    if (runs[from].isClosed) continue;
    const Point end = runs[from].curves.back().end;
    const auto getDistance = [&](size_t to) { return Distance(end, runs[to].curves.front().start); };
    tree.Traverse(Box(end, end).Inflate(limits.reach), [&](size_t to) {
      // The box reaches farther at its corners than limits.reach, so the distance itself is tested
      // too.
      if (getDistance(to) <= limits.reach) joints.push_back({getDistance(to), from, to});
    });
    const size_t follower = followers[from];
    if (follower == kNoIndex || getDistance(follower) > limits.gap) continue;
    // A follower may lie as far away as limits.gap. One that is also within reach is listed twice,
    // which does no harm: the second joint finds its run already continued.
    if (isLong(from) && isLong(follower)) joints.push_back({getDistance(follower), from, follower});
  }
  std::sort(joints.begin(), joints.end());
  std::vector<size_t> next(runs.size(), kNoIndex);
  std::vector<bool> isContinued(runs.size());
  // Shortest joints first, and a run is left once and entered once. If 0 to 2 measures 0.1 and 1
  // to 2 measures 0.2, run 2 continues run 0, and run 1 has to take a longer joint or stay open.
  for (const Joint& joint : joints) {
    if (next[joint.from] != kNoIndex || isContinued[joint.to]) continue;
    next[joint.from] = joint.to;
    isContinued[joint.to] = true;
  }
  return next;
}

std::vector<krOffsetChain> ConnectRuns(std::vector<krOffsetChain> runs, const std::vector<size_t>& followers,
                                       const krJointLimits& limits) {
  const std::vector<size_t> next = FindNextRuns(runs, followers, limits);
  std::vector<bool> isContinued(runs.size()), isDone(runs.size());
  std::vector<Point> starts;
  for (size_t run = 0; run < runs.size(); ++run) {
    // Starts are copied now because the curves are moved out of the runs below, while a ring still
    // needs the start of its first run at its end.
    starts.push_back(runs[run].curves.front().start);
    if (next[run] != kNoIndex) isContinued[next[run]] = true;
  }
  std::vector<krOffsetChain> chains;
  // Chains with a beginning go first, from runs that continue no other; runs closed by themselves
  // are among them. Whatever is then left has a predecessor and so belongs to a ring, which may be
  // entered anywhere.
  for (const bool isClosed : {false, true}) {
    for (size_t first = 0; first < runs.size(); ++first) {
      if (isDone[first] || isContinued[first] != isClosed) continue;
      krOffsetChain chain{{}, isClosed || runs[first].isClosed};
      for (size_t run = first; run != kNoIndex && !isDone[run]; run = next[run]) {
        isDone[run] = true;
        Append(chain.curves, std::move(runs[run].curves));
        if (next[run] == kNoIndex) continue;
        const Point end = chain.curves.back().end, start = starts[next[run]];
        // Only gaps wider than the reach get a line of their own; CloseJoints draws narrower ones
        // together.
        if (Distance(end, start) > limits.reach) chain.curves.emplace_back(end, start);
      }
      chains.push_back(std::move(chain));
    }
  }
  return chains;
}

// Lines in place of the short curves from first to last; none when they get nowhere.
Curves PolygonizeByLength(Curves::const_iterator first, Curves::const_iterator last, double length) {
  std::vector<Point> points{first->start};
  for (auto curve = first; curve != last; ++curve) {
    if (Distance(points.back(), curve->end) > length) points.push_back(curve->end);
  }
  // Drops points too near to the end, so that the last line isn't short either. With length 2 and
  // points at 0, 1, 2.5 and 3 on a line, 0 and 2.5 are collected, 2.5 is dropped again, and one
  // line from 0 to 3 remains.
  const Point end = (last - 1)->end;
  while (!points.empty() && points.back() != end && Distance(points.back(), end) <= length) points.pop_back();
  if (points.empty()) return {};
  if (points.back() != end) points.push_back(end);
  Curves lines;
  for (size_t i = 1; i < points.size(); ++i) lines.emplace_back(points[i - 1], points[i]);
  return lines;
}

void ReplaceShortCurves(krOffsetChain& chain, double tolerance) {
  Curves& curves = chain.curves;
  const auto isShort = [&](const krMonotoneCurve& curve) { return curve.GetChordLength() <= tolerance; };
  if (std::none_of(curves.begin(), curves.end(), isShort)) return;
  // Starts a closed chain at a long curve, or else a group of short ones across the seam would be
  // handled as two. If all are short, nothing is rotated.
  if (chain.isClosed)
    std::rotate(curves.begin(), std::find_if_not(curves.begin(), curves.end(), isShort), curves.end());
  Curves result;
  for (auto curve = curves.cbegin(); curve != curves.cend();) {
    const auto end = std::find_if_not(curve, curves.cend(), isShort);
    // A group that gets nowhere leaves nothing, and its neighbours then have a gap between them
    // until CloseJoints runs.
    if (end != curve) Append(result, PolygonizeByLength(curve, end, 2 * tolerance));
    curve = end;
    if (curve != curves.cend()) result.push_back(*curve++);
  }
  curves = std::move(result);
}

// Gives a curve other ends nearby. An arc keeps its middle, and its circle as far as rounding allows. One so
// short or flat that the ends say nothing about its circle becomes a line.
void MoveEnds(krMonotoneCurve& curve, const Point& start, const Point& end) {
  const double moved = std::max(Distance(curve.start, start), Distance(curve.end, end));
  if (moved == 0) return;
  // Has to be taken before the ends change, as it comes from the old circle.
  const Point middle = curve.GetPoint(0.5);
  curve.start = start;
  curve.end = end;
  const double scale = GetLargestCoordinate(curve.center) + curve.radius;
  // Shifts of the size of rounding leave the circle alone: with a largest center coordinate of 900
  // and a radius of 100, those up to 1e-10.
  if (curve.IsLine() || moved <= 1e-13 * scale) return;
  const Point chord = end - start;
  const bool isOnOwnSide = chord.Cross(middle - start) * curve.GetSign() < 0;
  // The chord must be longer than four times the shift: after a shift of 0.1, an arc with a chord
  // of 0.4 becomes a line. The call also stores the new center and radius.
  if (!isOnOwnSide || chord.Length() <= 4 * moved ||
      !GetCircleThroughPoints(start, middle, end, curve.center, curve.radius)) {
    curve.turn = krMonotoneCurve::Turn::None;
  }
}

// Whether the curve goes on straight to a point ahead of its end, but for the tolerance.
bool LeadsTo(const krMonotoneCurve& curve, const Point& p, double tolerance) {
  const Point way = p - curve.end, normal = curve.GetLeftNormalAtEnd();
  // How far a circle leaves its tangent on the way to the point, about d²/2r: 0.01 at a distance
  // of 1 with radius 50.
  const double bend = curve.IsLine() ? 0 : way.SquaredLength() / (2 * curve.radius);
  return normal.Cross(way) < 0 && std::abs(normal.Dot(way)) + bend <= tolerance;
}

// Puts a corner in the place of each arc around a vertex that lies so near to it. In the next offset such an
// arc would be a line, with arcs around both of its ends.
void SharpenFlatJoins(krOffsetChain& chain, const krJointLimits& limits) {
  Curves& curves = chain.curves;
  const size_t count = curves.size();
  if (count < 4) return;
  // A chord c on radius r has its corner about c²/8r outside the arc. With distance 10 and
  // tolerance 0.01 chords up to about 0.89 qualify.
  const double longest = std::sqrt(8 * limits.distance * limits.tolerance);
  const auto isFlatJoin = [&](const krMonotoneCurve& curve) {
    return curve.turn == krMonotoneCurve::Turn::Clockwise && curve.radius == limits.distance &&
           curve.GetChordLength() <= longest;
  };
  std::vector<bool> isDropped(count);
  // The first and last curve of an open chain are left out, as they lack a neighbour on one side.
  for (size_t i = chain.isClosed ? 0 : 1; i + (chain.isClosed ? 0 : 1) < count; ++i) {
    const size_t before = (i + count - 1) % count, after = (i + 1) % count;
    // A dropped neighbour can't take over the corner, so of two adjacent joins at most one goes.
    if (!isFlatJoin(curves[i]) || isDropped[before] || isDropped[after]) continue;
    krMonotoneCurve &previous = curves[before], &next = curves[after];
    const Point &center = curves[i].center, toMiddle = (curves[i].start + curves[i].end) / 2 - center;
    // The tangents at both ends of the arc cross here, at r²/m from the center, m being the
    // distance to the middle of the chord: radius 5 and m 4 give 6.25.
    const Point corner = center + toMiddle * (limits.distance * limits.distance / toMiddle.SquaredLength());
    if (!LeadsTo(previous, corner, limits.tolerance / 4) ||
        !LeadsTo(next.GetReversed(), corner, limits.tolerance / 4)) {
      continue;
    }
    MoveEnds(previous, previous.start, corner);
    MoveEnds(next, corner, next.end);
    isDropped[i] = true;
  }
  // Dropped arcs stay in place until now, so that the indexes of neighbours hold during the loop.
  size_t kept = 0;
  for (size_t i = 0; i < count; ++i) {
    if (!isDropped[i]) curves[kept++] = curves[i];
  }
  curves.resize(kept);
}

// Makes neighbours meet exactly: lines take over the ends of arcs, others meet halfway.
void CloseJoints(krOffsetChain& chain, double tolerance) {
  Curves& curves = chain.curves;
  const size_t count = curves.size();
  std::vector<Point> joints(count + 1);  // before each curve, and after the last
  for (size_t i = 0; i < count; ++i) {
    const krMonotoneCurve &previous = curves[(i + count - 1) % count], &next = curves[i];
    // A line can follow an arc's end without harm, whereas an arc with a moved end may need
    // another circle.
    joints[i] = previous.IsLine() == next.IsLine() ? (previous.end + next.start) * 0.5
                : previous.IsLine()                ? next.start
                                                   : previous.end;
  }
  joints[count] = joints[0];
  // The ends of an open chain have no partner and stay where they are.
  if (!chain.isClosed) {
    joints[0] = curves.front().start;
    joints[count] = curves.back().end;
  }
  // Runs after all joints are known; moving curves earlier would let one shift influence the next
  // joint.
  for (size_t i = 0; i < count; ++i) MoveEnds(curves[i], joints[i], joints[i + 1]);
  // What is left of a short curve may be next to nothing.
  const auto isTiny = [&](const krMonotoneCurve& curve) {
    return curve.GetChordLength() <= 0.01 * tolerance;
  };
  // Removing a curve opens a gap between its neighbours, so the joints are closed anew. This ends
  // because the chain gets shorter with each call.
  if (std::erase_if(curves, isTiny) > 0 && !curves.empty()) CloseJoints(chain, tolerance);
}

// The other place where the circles or lines of two curves meet that have a point in common.
std::optional<Point> FindSecondMeeting(const krMonotoneCurve& a, const krMonotoneCurve& b,
                                       const Point& common) {
  if (a.IsLine() && b.IsLine()) return std::nullopt;
  const krMonotoneCurve &arc = a.IsLine() ? b : a, &other = a.IsLine() ? a : b;
  const Point toCenter = arc.center - common;
  if (other.IsLine()) {
    const Point along = other.end - other.start;
    // Mirrors the common point at the foot of the center on the line: from (0, 0) along the x axis
    // with the center at (3, 1), the result is (6, 0).
    return common + along * (2 * along.Dot(toCenter) / along.SquaredLength());
  }
  const Point between = other.center - arc.center;
  // Circles about the same center have no line of centers to mirror at.
  if (between == Point()) return std::nullopt;
  const Point across(-between.y, between.x);
  return common + across * (2 * across.Dot(toCenter) / across.SquaredLength());
}

// Expects p on the line or circle of the curve and doesn't test that. The ends don't count, within
// a margin for rounding: coordinates of 1000 and a chord of 10 give 1e-10 of the chord. So a mere
// touch, where the second meeting is the common point again, is refused.
bool IsInside(const krMonotoneCurve& curve, const Point& p) {
  const Point chord = curve.end - curve.start;
  const double position = chord.Dot(p - curve.start) / chord.SquaredLength();
  const double end =
      1e-12 * std::max(GetLargestCoordinate(curve.start), GetLargestCoordinate(curve.end)) / chord.Length();
  return end < position && position < 1 - end && chord.Cross(p - curve.start) * curve.GetSign() <= 0;
}

}  // namespace

// Needs one entry in clearPositions for each piece, path after path, even where nothing of a piece
// is clear.
std::vector<krOffsetChain> ConnectClearParts(const std::vector<krOffsetPath>& paths,
                                             const std::vector<krChordIntervals>& clearPositions,
                                             const krJointLimits& limits) {
  RunCollector collector(limits.reach);
  const krChordIntervals* positions = clearPositions.data();
  for (const krOffsetPath& path : paths) {
    collector.AddPath(path, positions);
    positions += path.pieces.size();
  }
  std::vector<krOffsetChain> chains = ConnectRuns(std::move(collector.runs), collector.followers, limits);
  for (krOffsetChain& chain : chains) {
    // Comes first, because it knows the joins by their exact radius, and ReplaceShortCurves could
    // turn them into lines.
    SharpenFlatJoins(chain, limits);
    ReplaceShortCurves(chain, limits.tolerance);
    if (!chain.curves.empty()) CloseJoints(chain, limits.tolerance);
  }
  std::erase_if(chains, [&](const krOffsetChain& chain) {
    // Also removes chains that lost all their curves. Open ones have to be longer than the gap
    // too, closed ones only longer than the reach.
    return GetLength(chain.curves) <= (chain.isClosed ? limits.reach : std::max(limits.reach, limits.gap));
  });
  return chains;
}

// Where neighbours cross again inside both, the loop between that crossing and their joint is cut
// off. The crossing lies on both curves, so centers and radii stay valid.
void RepairJunctions(krOffsetChain& chain) {
  Curves& curves = chain.curves;
  // Two curves that form a ring meet twice by nature; cutting there would destroy it.
  if (curves.size() <= 2) return;
  for (size_t i = chain.isClosed ? 0 : 1; i < curves.size(); ++i) {
    krMonotoneCurve &previous = curves[(i + curves.size() - 1) % curves.size()], &next = curves[i];
    const std::optional<Point> crossing = FindSecondMeeting(previous, next, next.start);
    if (!crossing || !IsInside(previous, *crossing) || !IsInside(next, *crossing)) continue;
    previous.end = next.start = *crossing;
  }
}

// Takes the curves in order as they are and closes no gaps; an empty chain gives an empty contour.
kr2dContour<double> CreateContour(const krOffsetChain& chain) {
  kr2dContour<double> contour;
  for (const krMonotoneCurve& curve : chain.curves) contour.AddGeometry(ToElement(curve.ToLineOrArc()));
  return contour;
}

}  // namespace cadcam
