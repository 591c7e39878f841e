/*
 * Finds parameters on a curve span by span, since only knots can hold corners. Plane crossings
 * come from cutting each span into a polynomial piece and halving it until its sign changes are
 * isolated. The nearest point comes from samples in every span, which Newton's steps then refine
 * wherever the box round the span's control points could still beat the best distance so far.
 * Smooth pieces grow by comparing the tangents on both sides of each inner knot.
 */
#include "nurbs/kit/kitcurvesearch.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace kit {
namespace {

// A polynomial over 0 to 1, by its values at the control points of its graph: it changes its sign at most as
// often as they do.
using Coefficients = std::vector<double>;

// Cuts it in two halves.
std::pair<Coefficients, Coefficients> Halve(Coefficients values) {
  // De Casteljau's scheme: each round averages neighbours, and the ends of the shrinking row
  // belong to the halves. {4, 0, -2} becomes {2, -1}, then {0.5}, which gives {4, 2, 0.5} and
  // {0.5, -1, -2}.
  Coefficients left{values.front()}, right{values.back()};
  for (size_t count = values.size() - 1; count > 0; --count) {
    for (size_t i = 0; i < count; ++i) values[i] = 0.5 * (values[i] + values[i + 1]);
    left.push_back(values[0]);
    right.push_back(values[count - 1]);
  }
  std::reverse(right.begin(), right.end());
  return {std::move(left), std::move(right)};
}

// Zeros are skipped, so {1, 0, -1} has one change, and a zero at either end adds none.
int CountSignChanges(const Coefficients& values) {
  int changes = 0;
  double last = 0;
  for (double value : values) {
    if (value == 0) continue;
    changes += last * value < 0;
    last = value;
  }
  return changes;
}

// Roots strictly inside.
void FindInnerRoots(const Coefficients& values, const Interval& interval, std::vector<double>& roots) {
  // Two changes may still mean no root; halving goes on until the count drops to zero.
  if (CountSignChanges(values) == 0) return;
  const double middle = 0.5 * (interval.low + interval.high);
  if (interval.GetLength() <= 4e-16 * std::max(std::abs(interval.low), std::abs(interval.high)) ||
      middle <= interval.low || middle >= interval.high) {
    roots.push_back(middle);
    return;
  }
  const auto [left, right] = Halve(values);
  FindInnerRoots(left, {interval.low, middle}, roots);
  // A root right at the middle is an end of both halves, so neither call reports it. Adding it
  // between them keeps the order rising.
  if (right.front() == 0) roots.push_back(middle);
  FindInnerRoots(right, {middle, interval.high}, roots);
}

// Holds the curve in a span.
cadcam::kr3dBoundingBox<double> GetHull(const Curve& curve, const Interval& span) {
  // With positive weights, the curve in a span stays within the hull of these degree + 1 points.
  const size_t last = curve.GetBasis().FindSpan(span.low);
  cadcam::kr3dBoundingBox<double> hull;
  for (size_t i = last - static_cast<size_t>(curve.degree); i <= last; ++i)
    hull.Extend(ToPoint(curve.points[i]));
  return hull;
}

double GetSquaredDistance(const Curve& curve, double t, const Point& point) {
  return (Evaluate(curve, t) - point).SquaredLength();
}

// Newton's steps towards the nearest point, halved until they come nearer. The curve has no corners inside
// the interval.
double Approach(const Curve& curve, const Interval& interval, double t, const Point& point) {
  double distance = GetSquaredDistance(curve, t, point);
  for (int i = 0; i < 50; ++i) {
    Point derivatives[kMaxOrder + 1];
    // At the upper end the right side may already belong to the next span, behind a corner.
    EvaluateDerivatives(curve, t, 2, t < interval.high ? Side::Right : Side::Left, derivatives);
    const Point offset = derivatives[0] - point;
    // Slope and curvature are half the first and second derivatives of the squared distance.
    const double slope = offset.Dot(derivatives[1]);
    const double curvature = derivatives[1].SquaredLength() + offset.Dot(derivatives[2]);
    // Away from a minimum the curve's own speed gives the step.
    double step = -slope / (curvature > 0 ? curvature : derivatives[1].SquaredLength());
    // Where the curve has no speed, the division gives no usable step.
    if (!std::isfinite(step)) break;
    double next = t, nextDistance = distance;
    for (; std::abs(step) > 1e-16 * interval.GetLength(); step *= 0.5) {
      next = interval.Clamp(t + step);
      nextDistance = GetSquaredDistance(curve, next, point);
      if (nextDistance < distance || next == t) break;
    }
    // No shortened step came nearer, so t stays; the result is never farther away than the start.
    if (!(nextDistance < distance)) break;
    t = next;
    distance = nextDistance;
  }
  return t;
}

}  // namespace

std::vector<double> FindPlaneCrossings(const Curve& curve, const Point& planePoint, const Point& normal) {
  std::vector<double> crossings;
  for (const Interval& span : GetSpans(curve)) {
    const Curve piece = CutPiece(curve, span);
    Coefficients heights;
    for (const cadcam::krControlPoint& p : piece.points) {
      // This is the weight times the height over the plane, which has the same roots: x = 6 stored
      // with weight 2 against a plane at x = 1 gives 6 - 2 = 4, or 2 * (3 - 1).
      heights.push_back((Point(p.x, p.y, p.z) - p.weight * planePoint).Dot(normal));
    }
    if (std::all_of(heights.begin(), heights.end(), [](double height) { return height == 0; })) continue;
    if (heights.front() == 0) crossings.push_back(span.low);
    std::vector<double> inner;
    FindInnerRoots(heights, {0, 1}, inner);
    for (double share : inner) crossings.push_back(span.low + share * span.GetLength());
    if (heights.back() == 0) crossings.push_back(span.high);
  }
  // A place on a knot is found from both sides.
  const double margin = 1e-14 * curve.GetDomain().GetLength();
  crossings.erase(
      std::unique(crossings.begin(), crossings.end(), [&](double a, double b) { return b - a <= margin; }),
      crossings.end());
  return crossings;
}

CurveFoot FindClosestPoint(const Curve& curve, const Point& point) {
  struct Sample {
    double t, distance;
  };
  const size_t steps = 3 * static_cast<size_t>(curve.degree);
  const std::vector<Interval> spans = GetSpans(curve);
  std::vector<Sample> samples;
  Sample best{0, INFINITY};
  for (const Interval& span : spans) {
    for (size_t i = 0; i <= steps; ++i) {
      const double t = i == steps ? span.high : std::lerp(span.low, span.high, double(i) / double(steps));
      samples.push_back({t, GetSquaredDistance(curve, t, point)});
      if (samples.back().distance < best.distance) best = samples.back();
    }
  }
  for (size_t span = 0; span < spans.size(); ++span) {
    if (!(GetHull(curve, spans[span]).GetSquaredDistance(point) < best.distance)) continue;
    // Each span has steps + 1 samples in a row; for a cubic, span 2 starts at sample 20.
    const Sample* own = &samples[span * (steps + 1)];
    for (size_t i = 0; i <= steps; ++i) {
      const Sample &before = own[i == 0 ? 0 : i - 1], &behind = own[std::min(i + 1, steps)];
      // Only samples no farther than their neighbours can start a descent; at a span's end the
      // missing neighbour is the sample itself, so the search never crosses a knot.
      if (own[i].distance > before.distance || own[i].distance > behind.distance) continue;
      const double t = Approach(curve, {before.t, behind.t}, own[i].t, point);
      const double distance = GetSquaredDistance(curve, t, point);
      if (distance < best.distance) best = {t, distance};
    }
  }
  return {best.t, Evaluate(curve, best.t)};
}

std::vector<Interval> GetSmoothPieces(const Curve& curve, double maxAngle) {
  const double cosine = std::cos(maxAngle * std::numbers::pi / 180);
  std::vector<Interval> pieces;
  for (const Interval& span : GetSpans(curve)) {
    if (!pieces.empty()) {
      Point left[kMaxOrder + 1], right[kMaxOrder + 1];
      EvaluateDerivatives(curve, span.low, 1, Side::Left, left);
      EvaluateDerivatives(curve, span.low, 1, Side::Right, right);
      const double lengths = left[1].Length() * right[1].Length();
      // Multiplying instead of dividing lets a tangent of zero length count as smooth. For 60
      // degrees, (2, 0, 0) and (1, 1, 0) give 2 >= 0.5 * 2.83, so the piece goes on.
      if (left[1].Dot(right[1]) >= cosine * lengths) {
        pieces.back().high = span.high;
        continue;
      }
    }
    pieces.push_back(span);
  }
  return pieces;
}

}  // namespace kit
