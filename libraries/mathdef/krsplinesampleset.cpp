/*
 * Turns vectors sampled at parameters into vectors at arbitrary parameters, by one of two paths.
 * Without smoothing, Evaluate interpolates between neighbouring samples and wraps around with
 * period 2. Smooth first measures the geometry polyline into arcLength_, then builds either
 * spline_ or segments_ over that length; from then on Evaluate maps the parameter to a length and
 * reads whichever of the two was built. Samples must be added before Smooth, since later ones
 * don't reach the smoothed data.
 */
#include "mathdef/krsplinesampleset.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace mathdef {
namespace {

using Point = krSplineSampleSet::Point;

// Collects what a segment must meet, for all three coordinates at once.
class krSplineConditionSet {
 public:
  explicit krSplineConditionSet(double t0) : t0_(t0) {}

  // Lengths are stored relative to t0, because krSplineSegment subtracts t0 before it evaluates
  // its polynomials.
  void Add(double length, const Point& value, int order) {
    for (int axis = 0; axis < 3; ++axis) conditions_[axis].push_back({length - t0_, value[axis], order});
  }
  // Value and two derivatives of a neighbouring segment.
  void AddJoin(double length, const Point& value, const krSplineSegment& neighbour, double neighbourLength) {
    // The value comes from the sample, the derivatives from the neighbour. The neighbour is asked
    // at its own length, which at the seam lies a whole turn below the blend's.
    Add(length, value, 0);
    Add(length, neighbour.FirstDerivative(neighbourLength), 1);
    Add(length, neighbour.SecondDerivative(neighbourLength), 2);
  }
  // Coordinates without a solution are 0.
  krSplineSegment Fit() const {
    krSplineSegment segment{t0_, {}, {}, {}};
    FitPolynomialToConditions(conditions_[0], segment.x);
    FitPolynomialToConditions(conditions_[1], segment.y);
    FitPolynomialToConditions(conditions_[2], segment.z);
    return segment;
  }

 private:
  double t0_;
  std::vector<krSplineCondition> conditions_[3];
};

krSplineSegment FitLine(double fromLength, const Point& from, double toLength, const Point& to) {
  krSplineConditionSet conditions(fromLength);
  conditions.Add(fromLength, from, 0);
  conditions.Add(toLength, to, 0);
  return conditions.Fit();
}

using SampleIterator = krSplineSampleSet::PointMap::const_iterator;

// The last sample before the parameter, or the first one.
SampleIterator FindBefore(const krSplineSampleSet::PointMap& samples, double parameter) {
  // A sample exactly at the parameter doesn't count as before it, but FindFrom returns it. Both
  // need at least one sample, which Smooth ensures by returning early without values.
  const SampleIterator next = samples.lower_bound(parameter);
  return next == samples.begin() ? next : std::prev(next);
}
// The first sample from the parameter on, or the last one.
SampleIterator FindFrom(const krSplineSampleSet::PointMap& samples, double parameter) {
  const SampleIterator next = samples.lower_bound(parameter);
  return next == samples.end() ? std::prev(next) : next;
}

}  // namespace

Point krSplineSegment::Evaluate(double length) const {
  const double t = length - t0;
  return {x.Evaluate(t), y.Evaluate(t), z.Evaluate(t)};
}

Point krSplineSegment::FirstDerivative(double length) const {
  const double t = length - t0;
  return {x.EvaluateDerivative(t), y.EvaluateDerivative(t), z.EvaluateDerivative(t)};
}

Point krSplineSegment::SecondDerivative(double length) const {
  const double t = length - t0;
  return {x.GetDerivative().EvaluateDerivative(t), y.GetDerivative().EvaluateDerivative(t),
          z.GetDerivative().EvaluateDerivative(t)};
}

Point krSplineSampleSet::InterpolateClamped(const PointMap& points, double parameter) {
  if (points.empty()) return {};
  const auto next = points.lower_bound(parameter);
  if (next == points.end()) return points.rbegin()->second;
  if (next == points.begin() || next->first == parameter) return next->second;
  const auto previous = std::prev(next);
  // Points at 0 and 2 asked at 0.5 give the weight 0.25: three quarters of the first and one
  // quarter of the second.
  const double weight = (parameter - previous->first) / (next->first - previous->first);
  return (1 - weight) * previous->second + weight * next->second;
}

void krSplineSampleSet::Smooth(bool blend) {
  // The length must be known over the whole range, so missing points at 0, 1 and 2 are added on
  // the polyline. Beyond its ends they repeat the end point and add no length; existing points
  // stay, as emplace doesn't replace them.
  for (const double parameter : {0.0, 1.0, 2.0}) {
    geometry_.emplace(parameter, InterpolateClamped(geometry_, parameter));
  }
  double length = 0;
  Point last = geometry_.begin()->second;
  for (const auto& [parameter, point] : geometry_) {
    length += Distance(last, point);
    arcLength_.Insert(parameter, length);
    last = point;
  }
  if (values_.empty()) return;
  blend ? BuildBlendSegments() : BuildExactSpline();
}

double krSplineSampleSet::GetLength() const {
  return arcLength_.GetElements().back().value;
}

// The length at the parameter, kept below the whole length: there the next turn begins. Above 16384 the
// whole length less 1e-12 would be the whole length again.
double krSplineSampleSet::GetLengthBelowEnd(double parameter) const {
  // Needs arcLength_ filled. At a whole length of 10, parameter 2 gives 10 - 1e-12 instead of 10,
  // which in a periodic spline would be the same place as 0.
  const double length = GetLength(), at = arcLength_.Evaluate(parameter);
  return at >= length ? std::min(length - 1e-12, std::nextafter(length, 0.0)) : at;
}

void krSplineSampleSet::BuildExactSpline() {
  spline_.SetPeriodic(0, GetLength());
  for (const auto& [parameter, value] : values_) {
    const double length = GetLengthBelowEnd(parameter);
    // With a whole length of 0, GetLengthBelowEnd returns -1e-12, which is below the period's
    // start.
    spline_.Insert(length >= 0 ? length : 0, value);
  }
}

void krSplineSampleSet::BuildBlendSegments() {
  // The halves run from a1 to a2 and from a3 to a4. Samples at 0, 0.5, 1.5 and 2 first give a2 =
  // 1.5 and a3 = 0.5; after the swap the straight pieces are 0 to 0.5 and 1.5 to 2, and the middle
  // blend spans the rest.
  const SampleIterator a1 = FindBefore(values_, 0.2), a4 = FindFrom(values_, 1.8);
  SampleIterator a2 = FindFrom(values_, 0.8), a3 = FindBefore(values_, 1.2);
  // Without a sample around the middle, both halves would reach across it.
  if (a3->first < a2->first) std::swap(a2, a3);
  const double u1 = GetLengthBelowEnd(a1->first), u2 = GetLengthBelowEnd(a2->first);
  const double u3 = GetLengthBelowEnd(a3->first), u4 = GetLengthBelowEnd(a4->first);
  const double length = GetLength();

  const krSplineSegment firstHalf = FitLine(u1, a1->second, u2, a2->second);
  const krSplineSegment secondHalf = FitLine(u3, a3->second, u4, a4->second);
  krSplineConditionSet middle(u2), seam(u4);
  // Each blend gets six conditions per coordinate: value, slope and second derivative at both
  // ends, so it continues the straight pieces without a kink.
  middle.AddJoin(u2, a2->second, firstHalf, u2);
  middle.AddJoin(u3, a3->second, secondHalf, u3);
  seam.AddJoin(u4, a4->second, secondHalf, u4);
  seam.AddJoin(u1 + length, a1->second, firstHalf, u1);
  const krSplineSegment seamAtEnd = seam.Fit();
  krSplineSegment seamAtStart = seamAtEnd;
  // The seam runs across the end of the range, so it is stored twice, one turn apart. With length
  // 10, u4 = 9 and u1 = 1 it covers 9 to 11, and the copy -1 to 1: lengths 0 and 10 both evaluate
  // it at t = 1.
  seamAtStart.t0 = u4 - length;

  // With few samples some pieces begin and end at the same one: they have no place.
  const std::pair<krSplineSegment, double> pieces[] = {
      {seamAtStart, u1}, {firstHalf, u2}, {middle.Fit(), u3}, {secondHalf, u4}, {seamAtEnd, u1 + length}};
  for (const auto& [segment, end] : pieces) {
    // A single sample at 1 between 0.8 and 1.2 is both a2 and a3, so the middle blend is left out
    // and the halves meet there.
    if (segment.t0 < end) segments_.emplace(segment.t0, segment);
  }
}

Point krSplineSampleSet::Evaluate(double parameter) const {
  return arcLength_.GetElements().empty() ? EvaluateLinear(parameter) : EvaluateSmoothed(parameter);
}

Point krSplineSampleSet::EvaluateLinear(double parameter) const {
  constexpr double kPeriod = 2;
  if (values_.empty()) return {};
  auto next = values_.lower_bound(parameter);
  if (next != values_.end() && std::abs(next->first - parameter) <= 1e-12) return next->second;
  const bool beforeFirst = next == values_.begin(), afterLast = next == values_.end();
  // Outside the samples, the last one and the first one a period later are the neighbours. With
  // samples at 0.5 and 1.5, parameter 0.1 counts as 2.1 between 1.5 and 2.5, which gives the
  // weight 0.6.
  const auto previous = beforeFirst || afterLast ? std::prev(values_.end()) : std::prev(next);
  if (afterLast) next = values_.begin();
  const double from = previous->first, to = next->first + (beforeFirst || afterLast ? kPeriod : 0);
  if (to == from) return previous->second;  // samples at both 0 and 2, asked outside the range
  const double weight = (parameter + (beforeFirst ? kPeriod : 0) - from) / (to - from);
  return (next->second - previous->second) * weight + previous->second;
}

Point krSplineSampleSet::EvaluateSmoothed(double parameter) const {
  const double length = arcLength_.Evaluate(parameter);
  if (!spline_.GetSamples().empty()) {
    return spline_.Eval(length >= spline_.GetBegin() ? std::min(length, spline_.GetEnd())
                                                     : spline_.GetBegin());
  }
  if (segments_.empty()) return {};
  // Takes the last segment that starts at or before the length; smaller lengths extend the first
  // segment.
  auto segment = segments_.upper_bound(length);
  if (segment != segments_.begin()) --segment;
  return segment->second.Evaluate(length);
}

std::vector<Point> krParametricVectorInterpolation::MultiBladeVectorInterpolation(
    const Samples& geometry, const Samples& values, const std::vector<double>& parameters, Method method) {
  if (method != NoSmoothing && method != ExactSpline) {
    throw misc::krException(
        0, L"krParametricVectorInterpolation::MultiBladeVectorInterpolation: Unknown method");
  }
  krSplineSampleSet samples;
  for (const auto& [parameter, point] : geometry) samples.AddGeometry(parameter, point);
  for (const auto& [parameter, value] : values) samples.AddValue(parameter, value);
  // Without this call arcLength_ stays empty, so Evaluate interpolates linearly and the geometry
  // has no influence.
  if (method == ExactSpline) samples.Smooth(false);
  std::vector<Point> result;
  result.reserve(parameters.size());
  for (const double parameter : parameters) result.push_back(samples.Evaluate(parameter));
  return result;
}

}  // namespace mathdef
