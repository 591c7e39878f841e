/*
 * Finds the four places where the flanks of a section turn into its edges. Both entry functions
 * reduce their input to points with a parameter and a distance. From these a middle curve starts
 * as the straight line between the two edges; then its ends are drawn in and it is laid anew
 * between the flanks, several times in turn, since the ends depend on the curve and the curve on
 * the ends. The answer is the section's parameters where planes across the final ends cut it.
 */
#include "toolpathstrategies/multiblade/finishing/detectbladeedges.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "cadcam/planar/kr3dpolylineutils.h"
#include "mathdef/krexactspline.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/finishing/krcutplaneintersectionfindercached.h"

namespace RotConfSpace {

namespace {

using Point = cadcam::krTPoint3d<double>;
using Finder = krCutPlaneIntersectionFinderCached;

struct SectionPoint {
  Point point;
  double parameter;
  double distanceFromStart;  // grows from one edge to the other
};

struct Crossing {
  Point point;
  double parameter = 0;
};

// The curve in the middle of a section, from one edge to the other. Planes across it meet both flanks.
class Middle {
 public:
  explicit Middle(const std::vector<SectionPoint>& section) : finder_(MakeItems(section)) {
    // From the farthest point to the one farthest from that, and so on: soon these are the two edges.
    const SectionPoint* previous = nullptr;
    const SectionPoint* farthest = nullptr;
    Point from;
    for (int round = 0; round < 4; ++round) {
      previous = farthest;
      farthest = &section.front();
      for (const SectionPoint& candidate : section) {
        if (cadcam::Distance(candidate.point, from) > cadcam::Distance(farthest->point, from))
          farthest = &candidate;
      }
      from = farthest->point;
    }
    // The curve starts at the edge with the smaller distance, so low_ belongs to that edge and
    // high_ to the other. The order in GetParameters rests on this.
    if (farthest->distanceFromStart < previous->distanceFromStart) std::swap(farthest, previous);
    curve_.Insert(0, previous->point);
    curve_.Insert(1, farthest->point);
  }

  // Draws the ends in to where the planes meet both flanks: behind an edge they lie within the circle over
  // the two places.
  void Trim() {
    const double low = FindEnd(-1), high = FindEnd(1), length = high - low;
    const Point lowEnd = Evaluate(low).point, highEnd = Evaluate(high).point;
    // Starts slightly inside, because at the very end both flanks meet in one place and the test
    // in Advance has nothing to tell apart. The halved steps add up to less than 0.8 of the
    // length, so an end can't run through to the other edge.
    low_ = Advance(low + 0.001 * length, 0.8 * length, lowEnd);
    high_ = Advance(high - 0.001 * length, -0.8 * length, highEnd);
  }

  // Lays the curve through the middle between the flanks.
  void Refit() {
    std::array<Point, 4> middles;
    for (int i = 0; i < 4; ++i) {
      const double t = low_ + (high_ - low_) * i / 3;
      const auto right = FindCrossing(t, true), left = FindCrossing(t, false);
      if (!right || !left) throw misc::krException(30622, L"Blisk detection failed");
      middles[i] = (right->point + left->point) / 2;
    }
    // Not before now, as the crossings above are measured on the old curve. The values of low_ and
    // high_ still refer to that one, so Trim has to follow before they are used again.
    curve_.Reset();
    for (int i = 0; i < 4; ++i) curve_.Insert(i / 3.0, middles[i]);
  }

  // The section runs along the curve on one flank and against it on the other. In a clockwise
  // section the flanks swap these roles, so the order is reversed and an index still means the
  // same flank and edge.
  std::vector<double> GetParameters(bool isCounterClockwise) {
    const auto at = [this](double t, bool isRising) {
      return FindCrossing(t, isRising).value_or(Crossing()).parameter;
    };
    if (isCounterClockwise) return {at(low_, true), at(high_, true), at(high_, false), at(low_, false)};
    return {at(low_, false), at(high_, false), at(high_, true), at(low_, true)};
  }

 private:
  struct Place {
    Point point, direction;
  };

  static std::vector<Finder::Item> MakeItems(const std::vector<SectionPoint>& section) {
    std::vector<Finder::Item> items;
    for (size_t i = 1; i < section.size(); ++i)
      items.push_back(
          {section[i - 1].point, section[i - 1].parameter, section[i].point, section[i].parameter});
    return items;
  }

  // Beyond its ends the curve goes on straight.
  Place Evaluate(double t) const {
    // The middle curve ends short of the edges, and FindEnd has to look beyond it: t = 1.2 gives
    // the value at 1 plus 0.2 times the derivative there.
    const double inside = std::clamp(t, 0.0, 1.0);
    const auto d = curve_.EvalWithDerivatives(inside);
    return {d.value + d.first * (t - inside), d.first};
  }

  // Where the section passes the plane across the curve, along it or against it.
  std::optional<Crossing> FindCrossing(double t, bool isRising) {
    const Place place = Evaluate(t);
    // The finder reports only pieces that rise through the plane, so turning the normal round
    // makes it find the other flank.
    const Point normal = isRising ? place.direction : -place.direction;
    Finder::Item item;
    if (!finder_.Find(place.point, normal, item)) return {};
    const double start = (item.start - place.point).Dot(normal), end = (item.end - place.point).Dot(normal);
    // The start is below the plane and the end isn't, so the divisor is positive. Heights of -1
    // and 3 give a fraction of 1 / 4.
    const double fraction = -start / (end - start);
    return Crossing{item.start + (item.end - item.start) * fraction,
                    item.startParameter + (item.endParameter - item.startParameter) * fraction};
  }

  // The last place where a plane meets the section, in this direction.
  double FindEnd(double step) {
    double t = 0.5;
    // Doubles the step until a plane misses, then halves it. With the end at 5.2 and a step of 1,
    // t goes 0.5, 1.5, 3.5; 7.5 misses, 5.5 misses, 4.5 hits, and so on.
    for (; FindCrossing(t + step, true); step *= 2) t += step;
    while (std::abs(step) > 1e-12) {
      step /= 2;
      if (FindCrossing(t + step, true)) t += step;
    }
    return t;
  }

  double Advance(double t, double step, const Point& end) {
    const auto liesBeforeFlanks = [&](double at) {
      const auto right = FindCrossing(at, true), left = FindCrossing(at, false);
      // A negative product means an obtuse angle at the end point, which then lies within the
      // circle over both places. For a round edge of radius 1, a plane at depth 0.5 gives 0.25 -
      // 0.75 < 0, one at depth 1 gives 0: there the flank begins.
      return right && left && (left->point - end).Dot(right->point - end) < 0;
    };
    while (std::abs(step) > 1e-12) {
      step /= 2;
      if (liesBeforeFlanks(t + step)) t += step;
    }
    return t;
  }

  Finder finder_;
  mathdef::krExactSpline<double, Point> curve_;
  double low_ = 0, high_ = 1;
};

std::vector<double> FindSystemPoints(const std::vector<SectionPoint>& section, bool isCounterClockwise) {
  if (section.size() < 2) return {};
  Middle middle(section);
  middle.Trim();
  for (int i = 0; i < 5; ++i) {
    middle.Refit();
    middle.Trim();
  }
  return middle.GetParameters(isCounterClockwise);
}

}  // namespace

std::vector<double> FindBladeSystemPoints(const cadcam::kr3dPolyLine<double>& section,
                                          bool isCounterClockwise) {
  std::vector<SectionPoint> points;
  double length = 0;
  for (const Point& point : section.GetPoints()) {
    if (!points.empty()) length += cadcam::Distance(points.back().point, point);
    points.push_back({point, static_cast<double>(points.size()), length});
  }
  // Measured the shorter way round, since an edge near the beginning may also lie just before the
  // section's end. With a length of 100, edges at 98 and 52 get 2 and 48, so the one at 98 comes
  // first.
  for (SectionPoint& point : points)
    point.distanceFromStart = std::min(point.distanceFromStart, length - point.distanceFromStart);
  return FindSystemPoints(points, isCounterClockwise);
}

// Here t itself tells the edges apart: the one with the smaller t comes first.
std::vector<double> FindBladeSystemPoints(const krCut& section, bool isCounterClockwise) {
  std::vector<SectionPoint> points;
  for (const auto& position : section)
    points.push_back({position->GetSphereCenter(), position->GetT(), position->GetT()});
  return FindSystemPoints(points, isCounterClockwise);
}

Point BladeEdgePoint::operator()(const cadcam::kr3dPolyLine<double>& section) const {
  if (index < 0 || index > 3) throw misc::krException(0, L"A blade has no such edge point");
  if (section.GetPoints().empty()) return {};
  if (!section.IsClosed()) return section.GetStartPoint();
  cadcam::kr3dPolyLine<double> copy = section;
  // Where the section begins decides which edge comes first, so it is made to begin next to the
  // reference. The parameters found then belong to the copy and must be looked up there.
  cadcam::kr3dPolyLineUtils::SetBeginAtParameter(
      cadcam::kr3dPolyLineUtils::GetClosestParameter(copy, reference), copy);
  const std::vector<double> parameters = FindBladeSystemPoints(copy, isCounterClockwise);
  if (parameters.empty()) return copy.GetStartPoint();
  return cadcam::kr3dPolyLineUtils::GetPointAtParameter(copy, parameters[index]);
}

}  // namespace RotConfSpace
