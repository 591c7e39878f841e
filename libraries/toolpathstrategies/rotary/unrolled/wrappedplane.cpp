/*
 * Measures, builds, checks and unwraps chains of segments on a plane whose x repeats after a turn.
 * Segment::Closest and SegmentsIntersect both start from CrossLines, so they agree on what is
 * parallel; where no crossing settles the matter, ends are projected with ClosestPointParameter.
 * GetPeriodRange reads the points of UnwrapLoopToPolyline, which takes out the jumps at the seam.
 * ValidateToolpath wants x as an angle and applies the radius itself, so its input must not have
 * gone through ScaleX to length space. No state is kept between calls.
 */
#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>
#include <string>

namespace kr::Rotary {
namespace {

struct Crossing {
  double s1, s2;
};

// Where the infinite lines cross. Lines count as parallel by their angle, whatever their lengths.
std::optional<Crossing> CrossLines(const Segment& a, const Segment& b) {
  const Point d1 = a.end - a.start, d2 = b.end - b.start, offset = b.start - a.start;
  const double cross = d1.Cross(d2);
  constexpr double kSquaredSine = std::numeric_limits<double>::epsilon();
  // Compares the squared sine of the angle with epsilon, so lines within about 1.5e-8 radians are
  // parallel. The equality matters: a segment without a length gives 0 <= 0 and returns here,
  // before the division by zero.
  if (cross * cross <= kSquaredSine * d1.SquaredLength() * d2.SquaredLength()) return std::nullopt;
  return Crossing{offset.Cross(d2) / cross, offset.Cross(d1) / cross};
}

std::string ToText(double value) {
  char buffer[32];
  // Six significant digits, as in 3.41245. to_chars writes no terminator, so the end comes from
  // ptr.
  return {buffer, std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::general, 6).ptr};
}
std::string ToText(const Point& p) {
  return ToText(p.x) + " " + ToText(p.y);
}

[[noreturn]] void Refuse(const std::string& reason) {
  throw misc::krException(0, misc::krstring(("kr::Rotary::ValidateToolpath: " + reason).c_str()));
}

void RequireClosedIfNearly(const SegmentVec& loop, double radius, double tolerance) {
  const Point front(loop.front().start.x * radius, loop.front().start.y);
  const Point back(loop.back().end.x * radius, loop.back().end.y);
  const double separation = Geometry::WrappedDistance(front, back, 0, kTurn * radius);
  const double length = Geometry::GetLength(loop);
  // Ends a turn apart are rounded as angles, which counts more the farther out they lie.
  const double rounding = 1e-12 * std::max(1.0, radius);
  // Three kinds of loop pass: those whose ends are a tolerance or more apart, which count as open;
  // those too short for their ends to tell anything; and those closed up to rounding. What is left
  // closes nearly, but not quite.
  if (separation >= tolerance || length <= 2 * tolerance || separation <= rounding) return;
  Refuse("closed loops must be closed. Found loop with front = " + ToText(front) +
         ", back = " + ToText(back) + ", separation = " + ToText(separation) +
         ", length = " + ToText(length) + ", tolerance =" + ToText(tolerance));
}

}  // namespace

Segment::Approach Segment::Closest(const Segment& other) const {
  const std::optional<Crossing> crossing = CrossLines(*this, other);
  const auto isWithin = [](double s) { return 0 <= s && s <= 1; };
  if (crossing && isWithin(crossing->s1) && isWithin(crossing->s2))
    return {crossing->s1, crossing->s2, false};
  // Otherwise an end of one of them is nearest.
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  // NaN marks that no candidate was found yet. For (0, 0) to (2, 0) and (3, 1) to (3, 2) the lines
  // cross at s1 = 1.5, outside, and the ends give s1 = 1, s2 = 0.
  Approach best{kNone, kNone, !crossing};
  double distance = std::numeric_limits<double>::max();
  const auto update = [&](const Segment& segment, const Point& point, double& on, double& at, double end) {
    // Projecting on a segment without a length would divide by zero. Its ends still count as
    // points for the other segment.
    if (segment.start == segment.end) return;
    const auto [parameter, squared] = Geometry::ClosestPointParameter(segment, point);
    // Written so that a NaN distance is refused too; such input then reaches the exception below.
    // On a tie the earlier candidate stays.
    if (!(squared < distance)) return;
    distance = squared;
    on = parameter;
    at = end;
  };
  update(*this, other.start, best.s1, best.s2, 0);
  update(*this, other.end, best.s1, best.s2, 1);
  update(other, start, best.s2, best.s1, 0);
  update(other, end, best.s2, best.s1, 1);
  if (std::isnan(best.s1)) {
    throw misc::krException(
        0,
        L"kr::Rotary::Geometry::LinearBase<struct cadcam::krTPoint2d<double>,struct "
        L"kr::Rotary::Geometry::TSegment<struct cadcam::krTPoint2d<double> >,1,1>::Closest: "
        L"s1 and s2 should not be nan at this point");
  }
  return best;
}

void ValidateToolpath(const Offsets& offsets, double radius, double tolerance) {
  for (const Loops& loops : offsets) {
    if (loops.empty()) Refuse("offset instance cannot be empty");
    for (const SegmentVec& loop : loops) {
      if (loop.empty()) Refuse("loop instance cannot be empty");
      // Reads the front and back of the loop, so it must follow the check for empty ones. A loop
      // with several faults reports this one first.
      RequireClosedIfNearly(loop, radius, tolerance);
      for (size_t i = 0; i < loop.size(); ++i) {
        if (Geometry::SegmentLength(loop[i]) <= 1e-12) Refuse("segment instance may not be zero length");
        if (i > 0 && Geometry::WrappedDistance(loop[i - 1].end, loop[i].start, 0, kTurn) >= tolerance) {
          Refuse("Segments should be continuous");
        }
      }
    }
  }
}

namespace Geometry {

double WrappedDistanceSquared(const Point& p, const Point& q, double low, double high) {
  const double period = std::abs(high - low);
  // Once x lies within one period, the way round the other side is x - period. From 6.2 to 0.1,
  // -6.1 becomes about 0.183, which is already the shorter one.
  const double x = mathdef::PositiveModulo(q.x - p.x, period), y = q.y - p.y;
  return std::min(x * x, (x - period) * (x - period)) + y * y;
}

double WrappedDistance(const Point& p, const Point& q, double low, double high) {
  return std::sqrt(WrappedDistanceSquared(p, q, low, high));
}

double GetLength(const SegmentVec& loop, double xScale) {
  double length = 0;
  for (const Segment& s : loop) length += std::hypot((s.end.x - s.start.x) * xScale, s.end.y - s.start.y);
  return length;
}

ParameterAndDistance ClosestPointParameter(const Segment& segment, const Point& point) {
  const Point way = segment.end - segment.start;
  // Callers must rule out a segment without a length, where this is 0 / 0. The distance is taken
  // after clamping, so it belongs to the parameter returned.
  double parameter = (point - segment.start).Dot(way) / way.SquaredLength();
  if (parameter <= 1e-12) parameter = 0;
  if (parameter >= 1 - 1e-12) parameter = 1;
  return {parameter, SquaredDistance(segment.GetPoint(parameter), point)};
}

bool SegmentsIntersect(const Segment& a, const Segment& b) {
  if (const auto crossing = CrossLines(a, b)) {
    const auto isWithin = [](double s) { return -1e-12 <= s && s <= 1 + 1e-12; };
    return isWithin(crossing->s1) && isWithin(crossing->s2);
  }
  // Parallel segments have no single crossing, so their gap decides: up to 1e-6 counts as
  // touching. Two segments without a length raise in Closest.
  const Segment::Approach approach = a.Closest(b);
  return SquaredDistance(a.GetPoint(approach.s1), b.GetPoint(approach.s2)) <= kSamePlace;
}

SegmentVec ScaleX(const SegmentVec& segments, double factor) {
  SegmentVec scaled = segments;
  for (Segment& s : scaled) {
    s.start.x *= factor;
    s.end.x *= factor;
  }
  return scaled;
}

Loops ScaleX(const Loops& loops, double factor) {
  Loops scaled;
  for (const SegmentVec& loop : loops) scaled.push_back(ScaleX(loop, factor));
  return scaled;
}

void ScaleX(Offsets& offsets, double factor) {
  for (Loops& loops : offsets) loops = ScaleX(loops, factor);
}

void ReverseLoop(SegmentVec& loop) {
  std::reverse(loop.begin(), loop.end());
  // Reversing the order alone would break the chain; each segment must also run backwards.
  for (Segment& s : loop) std::swap(s.start, s.end);
}

void ReverseLoops(Offsets& offsets) {
  for (Loops& loops : offsets) {
    for (SegmentVec& loop : loops) ReverseLoop(loop);
  }
}

SegmentVec CreateRectangleLoop(const Point& p1, const Point& p2) {
  // Corners that share x or y give segments without a length, which ValidateToolpath refuses.
  return PolylineToSegments({p1, {p1.x, p2.y}, p2, {p2.x, p1.y}, p1});
}

SegmentVec CreateFullPeriodLine(double y, bool reversed) {
  SegmentVec line = PolylineToSegments({{0, y}, {kTurn / 3, y}, {2 * kTurn / 3, y}, {kTurn, y}});
  if (reversed) ReverseLoop(line);
  return line;
}

SegmentVec PolylineToSegments(const std::vector<Point>& points) {
  SegmentVec segments;
  for (size_t i = 1; i < points.size(); ++i) segments.push_back({points[i - 1], points[i]});
  return segments;
}

std::vector<Point> UnwrapLoopToPolyline(const SegmentVec& loop, double period) {
  if (loop.empty()) return {};
  std::vector<Point> points{loop[0].start};
  double turns = 0, lastX = loop[0].start.x;
  for (const Segment& s : loop) {
    if (SegmentLength(s) <= 1e-12) continue;
    // Compares the raw x of this start with the raw end before it: an end at kTurn followed by a
    // start at 0 adds one turn, kept for all later points. A jump inside a single segment stays as
    // it is.
    turns += CountTurns(s.start.x, lastX, period);
    lastX = s.end.x;
    points.emplace_back(turns * period + s.end.x, s.end.y);
  }
  return points;
}

std::pair<int32_t, int32_t> GetPeriodRange(const SegmentVec& loop, double period) {
  const std::vector<Point> points = UnwrapLoopToPolyline(loop, period);
  if (points.empty()) return {0, 0};
  const auto [low, high] = std::ranges::minmax(points, {}, &Point::x);
  // Rounds down, so x = -1 is in turn -1, and a point at exactly one period already counts as turn
  // 1.
  return {static_cast<int32_t>(std::floor(low.x / period)),
          static_cast<int32_t>(std::floor(high.x / period))};
}

std::pair<int32_t, int32_t> GetPeriodRange(const Loops& loops, double period) {
  if (loops.empty()) return {0, 0};
  // Starting from the first loop instead of {0, 0} keeps turn 0 out of the range when no loop
  // enters it.
  auto range = GetPeriodRange(loops[0], period);
  for (const SegmentVec& loop : loops) {
    const auto [low, high] = GetPeriodRange(loop, period);
    range = {std::min(range.first, low), std::max(range.second, high)};
  }
  return range;
}

std::vector<Point> RotateAndSplitClosedLoopOnWrappedXSpace(const std::vector<Point>& polyline, uint64_t edge,
                                                           double factor) {
  const auto fail = [](const wchar_t* reason) {
    throw misc::krException(
        0, misc::krstring(L"kr::Rotary::Geometry::RotateAndSplitClosedLoopOnWrappedXSpace: ") + reason);
  };
  if (!(0 <= factor && factor <= 1)) fail(L"factor must satisfy 0 <= factor <= 1");
  if (polyline.size() < 2) fail(L"the polyline has no edge");
  // Needs the size check above: without an edge this would be a modulo by zero.
  const size_t edges = polyline.size() - 1, start = edge % edges;
  const Point shift(polyline.back().x - polyline.front().x, 0);
  const Point first = polyline[start] * (1 - factor) + polyline[start + 1] * factor;
  std::vector<Point> result{first};
  // Leaves out the last point, which is the first one a shift later; the loop below adds it as
  // polyline[0] + shift.
  result.insert(result.end(), polyline.begin() + static_cast<std::ptrdiff_t>(start) + 1, polyline.end() - 1);
  // With a factor above 0 the new start lies past polyline[start], so that point must still be
  // passed on the way back; with 0 it is the start itself.
  for (size_t i = 0; i < start + (factor > 0 ? 1 : 0); ++i) result.push_back(polyline[i] + shift);
  result.push_back(first + shift);
  return result;
}

}  // namespace Geometry
}  // namespace kr::Rotary
