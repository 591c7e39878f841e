#include "cadcam/planar/kr2dpolylinecleaner.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "cadcam/contours/removepoints.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dPolyLineCleaner {
namespace {

using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Points = std::vector<Point>;

constexpr double kRounding = 1e-12;

int GetSide(const Point& a, const Point& b) {
  const double cross = a.Cross(b);
  return std::abs(cross) <= kRounding ? 0 : cross > 0 ? 1 : -1;
}

// Whether the clockwise angle from the arm to the previous point to that to the next one is below 10 degrees.
// The mirrored shape is no spike.
bool IsSpike(const Point& tip, const Point& previous, const Point& next) {
  const Point u = previous - tip, w = next - tip;
  return GetSide(u, w) != 0 && u.Length() > kRounding && w.Length() > kRounding &&
         mathdef::GetClockwiseAngleDeg(u, w) < 10;
}

// How far the result may pass away from each point; fixed points stay where they are.
struct Freedom {
  std::vector<bool> fixed;
  std::vector<double> radii;
};

class SpikeFinder {
 public:
  SpikeFinder(const PolyLine& polyline, double tolerance)
      : points_(polyline.GetPoints()),
        isClosed_(polyline.IsClosed()),
        tolerance_(tolerance),
        freedom_{std::vector<bool>(points_.size()), std::vector<double>(points_.size(), tolerance)} {}

  Freedom Run() {
    const size_t last = points_.size() - 1;
    for (size_t i = 1; i < last; ++i) {
      if (IsSpike(points_[i], points_[i - 1], points_[i + 1])) FixSpike(i, i);
      if (isClosed_) ShareSeam();
    }
    if (!isClosed_) {
      Fix(0);
      Fix(last);
    } else if (last > 0 && IsSpike(points_[0], points_[last - 1], points_[1])) {
      FixSpike(last, 0);
    }
    for (size_t i = 0; i <= last; ++i) {
      if (freedom_.fixed[i]) freedom_.radii[i] = 0;
    }
    return std::move(freedom_);
  }

 private:
  void Fix(size_t i) { freedom_.fixed[i] = true; }

  // The tip has two numbers when it is the seam: one to walk back from and one to walk on from.
  void FixSpike(size_t back, size_t on) {
    const int side = GetSide(points_[back - 1] - points_[back], points_[on + 1] - points_[on]);
    const size_t ends[] = {WalkArm(back, -1, side), WalkArm(on, 1, -side), back, on};
    for (const size_t i : ends) Fix(i);
  }

  void ShareSeam() {
    auto& [fixed, radii] = freedom_;
    fixed.front() = fixed.back() = fixed.front() || fixed.back();
    radii.front() = radii.back() = std::min(radii.front(), radii.back());
  }

  // The same index where an open polyline ends.
  size_t Step(size_t i, int step) const {
    const size_t count = points_.size();
    if (step > 0 ? i + 1 < count : i > 0) return i + static_cast<size_t>(step);
    if (!isClosed_) return i;
    return step > 0 ? 1 : count - 1;
  }

  // The end of the spike's arm: the last point before it bends towards the other arm, or the first one off
  // its straight line. What the arm passes on the way gets less freedom, so that it stays straight.
  size_t WalkArm(size_t tip, int step, int otherArm) {
    size_t i = Step(tip, step);
    const Point direction = (points_[i] - points_[tip]).Normalized();
    for (size_t steps = 0; steps < points_.size(); ++steps) {
      const size_t next = Step(i, step);
      if (next == i) return i;
      const Point toNext = points_[next] - points_[tip];
      const int side = GetSide(points_[i] - points_[tip], toNext);
      if (side != 0 && side == otherArm) return i;
      const double distance = std::abs(toNext.Cross(direction));
      if (distance > 2 * tolerance_ + kRounding) return next;
      freedom_.radii[next] = distance / 2.1;
      i = next;
    }
    return tip;
  }

  const Points& points_;
  const bool isClosed_;
  const double tolerance_;
  Freedom freedom_;
};

// Keeps some of the points: between fixed ones always the last that a straight segment reaches.
PolyLine SimplifyExact(const PolyLine& polyline, double tolerance) {
  const Points& points = polyline.GetPoints();
  const std::vector<bool> fixed = SpikeFinder(polyline, tolerance).Run().fixed;
  PolyLine result{points.front()};
  for (size_t first = 0; first + 1 < points.size();) {
    size_t last = first + 1;
    while (last + 1 < points.size() && !fixed[last]) ++last;
    const std::span run(points.begin() + static_cast<std::ptrdiff_t>(first), last - first + 1);
    for (const size_t i : kr2dPolyLineUtils::FindKeptPoints(run, tolerance + kRounding)) {
      result.AddPoint(run[i]);
    }
    first = last;
  }
  if (polyline.IsClosed() && result.GetPoints().size() > 1) result.Close();
  return result;
}

// The rays from the apex between two directions, from the first one counter-clockwise to the second.
struct krDirectionCone {
  Point apex, first, second;

  // The rays that pass within the radius of the point, which lies farther away than that.
  static krDirectionCone ToDisc(const Point& apex, const Point& toCenter, double radius) {
    const double distance = toCenter.Length();
    const double sine = distance < 1e-10 ? 0 : std::min(radius / distance, 1.0);
    const Point along = toCenter * std::sqrt(1 - sine * sine);
    const Point across = Point(-toCenter.y, toCenter.x) * sine;
    return {apex, along - across, along + across};
  }

  bool ContainsDirection(const Point& w) const {
    const int fromFirst = GetSide(first, w), fromSecond = GetSide(second, w);
    return (fromFirst > 0 && fromSecond < 0) || (fromFirst == 0 && w.Dot(first) >= -kRounding) ||
           (fromSecond == 0 && w.Dot(second) >= -kRounding);
  }

  // Leaves only the rays that pass within the radius of the point too. False when there are none; the cone
  // stays as it was then.
  bool Narrow(const Point& center, double radius) {
    if (radius + kRounding >= Distance(apex, center)) return true;
    const krDirectionCone disc = ToDisc(apex, center - apex, radius);
    if (disc.ContainsDirection(first) && disc.ContainsDirection(second)) return true;
    const bool takesFirst = ContainsDirection(disc.first), takesSecond = ContainsDirection(disc.second);
    if (takesFirst) first = disc.first;
    if (takesSecond) second = disc.second;
    return takesFirst || takesSecond;
  }
};

// Where a ray enters and leaves a disc.
struct Chord {
  Point near, far;
};
std::optional<Chord> CrossRayWithCircle(const Point& origin, const Point& direction, const Point& center,
                                        double radius) {
  if (direction == Point()) throw misc::krException(0, L"Can`t use zero length crossing ray");
  const Point ray = direction / direction.Length(), toCenter = center - origin;
  if (radius >= toCenter.Length()) return Chord{origin, origin + ray * radius};
  const double offset = toCenter.Cross(ray), along = toCenter.Dot(ray);
  if (std::abs(offset) > radius + kRounding || along <= kRounding) return {};
  const double half = std::sqrt(std::max(0.0, radius * radius - offset * offset));
  return Chord{origin + ray * (along - half), origin + ray * (along + half)};
}

// Each point has a disc, and every segment of the result passes through the discs of the points that it
// replaces. A vertex is chosen among ten points of an anchor's disc: the one from which the next segment
// reaches farthest.
class DiscStabber {
 public:
  DiscStabber(const PolyLine& polyline, double tolerance)
      : points_(polyline.GetPoints()),
        isClosed_(polyline.IsClosed()),
        reach_(tolerance + kRounding),
        last_(points_.size() - 1),
        freedom_(SpikeFinder(polyline, tolerance).Run()) {}

  // Nothing when the search goes astray.
  std::optional<PolyLine> Run() {
    const Point across = (points_[1] - points_[0]).Normalized() * freedom_.radii[0];
    const Point side(-across.y, across.x);
    const Chord atStart{points_[0] + side, points_[0] - side};
    chords_ = {atStart, atStart};
    for (size_t pass = 0; pass <= 5 * points_.size(); ++pass) {
      best_.reset();
      if (TryCandidates()) return std::move(result_);
      if (best_) {
        previousAnchor_ = anchor_;
        anchor_ = best_->reached;
        cone_ = best_->cone;
        result_.AddPoint(cone_.apex);
      } else {
        if (anchor_ == 0) return {};
        --anchor_;
      }
      if (!CrossAnchor()) return {};
    }
    return {};
  }

 private:
  struct Segment {
    size_t reached;
    krDirectionCone cone;  // from the segment's start
  };

  bool HasResult() const { return !result_.GetPoints().empty(); }
  bool IsFixed(size_t i) const { return freedom_.fixed[i]; }

  // The candidates of the next pass lie where the borders of the cone cross the anchor's disc.
  bool CrossAnchor() {
    const Point& anchor = points_[anchor_];
    if (best_ && anchor == points_[previousAnchor_]) {
      chords_ = {Chord{anchor, anchor}, Chord{anchor, anchor}};
      return true;
    }
    const double radius = freedom_.radii[anchor_];
    const auto first = CrossRayWithCircle(cone_.apex, cone_.first, anchor, radius);
    const auto second = CrossRayWithCircle(cone_.apex, cone_.second, anchor, radius);
    if (first && second) chords_ = {*first, *second};
    return first && second;
  }

  std::vector<Point> GetCandidates() const {
    if (anchor_ == last_ && isClosed_) return {result_.GetStartPoint()};
    if (IsFixed(anchor_)) return {points_[anchor_]};
    const auto& [n1, f1] = chords_[0];
    const auto& [n2, f2] = chords_[1];
    return {
        n1,           f1, n2, f2, (n1 + f1) / 2, (n2 + f2) / 2, (n1 + n2) / 2, (n1 + f2) / 2, (f1 + n2) / 2,
        (f1 + f2) / 2};
  }

  // True when the result is complete.
  bool TryCandidates() {
    for (const Point& candidate : GetCandidates()) {
      if (HasResult() && !IsReachedBySegment(candidate)) continue;
      if (anchor_ == last_) {
        if (!isClosed_) result_.AddPoint(candidate);
        if (isClosed_ && result_.GetPoints().size() > 1) result_.Close();
        return true;
      }
      const size_t next = FindNextApart(candidate);
      if (next == last_ && isClosed_ && !HasResult()) {
        result_.AddPoint(points_[last_]);
        return true;
      }
      Consider(Extend(candidate, next));
    }
    return false;
  }

  // Whether a segment from the result's end to the candidate passes all points since the anchor there.
  bool IsReachedBySegment(const Point& candidate) const {
    const kr2dLine<double> segment(result_.GetEndPoint(), candidate);
    for (size_t i = previousAnchor_; i <= anchor_; ++i) {
      if (krMinSquaredDistance::CalculateToLine(points_[i], segment) > reach_ * reach_) return false;
    }
    return true;
  }

  // The next point that a segment from the start has to turn to.
  size_t FindNextApart(const Point& start) const {
    size_t i = anchor_ + 1;
    while (i != last_ && !IsFixed(i) && Distance(points_[i], start) <= reach_) ++i;
    return i;
  }

  Segment Extend(const Point& start, size_t next) const {
    const bool mustClose = isClosed_ && HasResult();
    const Point target = next == last_ && mustClose ? result_.GetStartPoint() : points_[next];
    const Point toTarget = target - start;
    Segment segment{next, krDirectionCone::ToDisc(start, toTarget, freedom_.radii[next])};
    size_t& reached = segment.reached;
    if (next == last_ || !IsFixed(next) || toTarget.Length() >= 1e-10) --reached;
    while (reached != last_ && (!IsFixed(reached) || reached == anchor_) &&
           segment.cone.Narrow(points_[reached + 1], freedom_.radii[reached + 1])) {
      ++reached;
    }
    if (reached == last_ && mustClose) {
      const Point toStart = result_.GetStartPoint() - start;
      if (!segment.cone.ContainsDirection(toStart) && toStart.Length() > reach_) --reached;
    }
    return segment;
  }

  // Of segments that reach equally far the one that starts nearer to the anchor is better.
  void Consider(const Segment& segment) {
    const auto getDistance = [&](const Segment& s) { return Distance(s.cone.apex, points_[anchor_]); };
    if (!best_ || segment.reached > best_->reached ||
        (segment.reached == best_->reached && getDistance(segment) < getDistance(*best_) - kRounding)) {
      best_ = segment;
    }
  }

  const Points& points_;
  const bool isClosed_;
  const double reach_;
  const size_t last_;
  const Freedom freedom_;
  PolyLine result_;
  size_t anchor_ = 0, previousAnchor_ = 0;
  krDirectionCone cone_;  // of the last segment
  std::array<Chord, 2> chords_;
  std::optional<Segment> best_;
};

// With the middles of all segments, so that a long segment holds the result as tightly as short ones.
PolyLine AddMiddles(const Points& points) {
  PolyLine dense{points.front()};
  for (size_t i = 1; i < points.size(); ++i) {
    dense.AddPoint((points[i - 1] + points[i]) / 2);
    dense.AddPoint(points[i]);
  }
  return dense;
}

std::optional<PolyLine> SimplifyTol(const PolyLine& polyline, double tolerance) {
  const PolyLine dense = AddMiddles(polyline.GetPoints());
  if (dense.GetPoints().size() < 3) return dense;
  return DiscStabber(dense, tolerance).Run();
}

}  // namespace

void Clean(PolyLine& polyline, double tolerance) {
  if (polyline.GetPoints().size() < 4) return;
  std::optional<PolyLine> result;
  if (tolerance > 1e-9) result = SimplifyTol(polyline, tolerance);
  if (!result) result = SimplifyExact(polyline, tolerance);
  polyline.GetPoints() = std::move(result->GetPoints());
}

}  // namespace cadcam::kr2dPolyLineCleaner
