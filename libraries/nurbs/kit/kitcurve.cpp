/*
 * Evaluates, reshapes, joins and measures NURBS curves whose control points hold their coordinates
 * already multiplied by the weight. The reshaping rests on GetPolarValue: ChangeKnots asks it for
 * one new control point at a time, CutPiece chooses the knots for ChangeKnots, and ElevateDegree
 * first has CutPiece clamp the curve and then raises it degree by degree. Join brings its curves
 * to a common degree that way, because Append needs clamped curves of equal degree. Points, areas
 * and lengths come from EvaluateDerivatives, taken span by span. Most functions expect a curve
 * that would pass CheckCurve and don't test it themselves; Join checks its own result.
 */
#include "nurbs/kit/kitcurve.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace kit {
namespace {

using cadcam::krControlPoint;

krControlPoint Mix(const krControlPoint& a, const krControlPoint& b, double share) {
  // With a share of exactly 0 or 1 one side drops out and the other comes back unrounded, which is
  // what lets GetPolarValue reproduce control points to the last bit.
  const double rest = 1 - share;
  return {rest * a.x + share * b.x, rest * a.y + share * b.y, rest * a.z + share * b.z,
          rest * a.weight + share * b.weight};
}

// The polynomial of a span, taken apart by de Boor's scheme with another parameter in each step. With one
// parameter for all steps it is the curve's point; with consecutive knots it is a control point. Taking the
// largest parameter first gives the curve's own control points back to the last bit.
krControlPoint GetPolarValue(const Curve& curve, size_t span, const double* parameters) {
  // The span must not be empty: each low knot below is at most the span's start and each high knot
  // at least its end, so no divisor is zero. For degree 2 with knots 0, 0, 0, 1, 1, 1, span 2 and
  // parameters 0 and 1, the first step (parameter 1) leaves the second and third points, and the
  // second step (parameter 0) picks the second one.
  const size_t degree = static_cast<size_t>(curve.degree);
  krControlPoint work[kMaxDegree + 1];
  std::copy_n(curve.points.begin() + static_cast<ptrdiff_t>(span - degree), degree + 1, work);
  for (size_t step = 1; step <= degree; ++step) {
    for (size_t i = 0; i + step <= degree; ++i) {
      const double low = curve.knots[span - degree + step + i], high = curve.knots[span + 1 + i];
      work[i] = Mix(work[i], work[i + 1], (parameters[degree - step] - low) / (high - low));
    }
  }
  return work[0];
}

// The span whose polynomial a new control point takes part in: the one behind its first knot.
size_t FindSource(const BsplineBasis& basis, double firstKnot) {
  return basis.FindSpan(basis.GetDomain().Clamp(firstKnot));
}

// Between a cut and a knot a hair beside it would be a span whose derivatives are nothing but rounding
// errors.
double SnapToKnot(const Curve& curve, double t) {
  constexpr double kMostShare = 1e-8;  // of the span: at poles dropped borders are no more exact
  const size_t span = curve.GetBasis().FindSpan(t);
  const double low = curve.knots[span], high = curve.knots[span + 1], margin = kMostShare * (high - low);
  return t - low <= margin ? low : high - t <= margin ? high : t;
}

// Each new control point is the mean of the old curve's polar values at its knots with one of them
// left out in turn. For a line raised to degree 2, the middle point has the knots 0 and 1; leaving
// out each gives the end and the start, so it lands halfway.
Curve ElevateOnce(const Curve& curve) {
  const Interval domain = curve.GetDomain();
  const BsplineBasis basis = curve.GetBasis();
  Curve result{curve.degree + 1, {}, {}};
  const size_t degree = static_cast<size_t>(result.degree);
  // Every knot once more, and clamped.
  result.knots.assign(degree + 1, domain.low);
  for (size_t i = degree; i + degree < curve.knots.size(); ++i) {
    const double knot = curve.knots[i];
    if (knot <= domain.low || knot >= domain.high) continue;
    // The first copy of an inner knot brings one extra, so a single knot becomes double and the
    // curve keeps its smoothness there: 0, 0, 0, 0.5, 1, 1, 1 turns into four zeros, two 0.5 and
    // four ones.
    if (result.knots.back() != knot) result.knots.push_back(knot);
    result.knots.push_back(knot);
  }
  result.knots.insert(result.knots.end(), degree + 1, domain.high);

  for (size_t i = 0; i + degree + 1 < result.knots.size(); ++i) {
    const size_t span = FindSource(basis, result.knots[i]);
    krControlPoint sum;
    double parameters[kMaxDegree + 1];
    for (size_t left = 0; left < degree; ++left) {
      for (size_t k = 0, n = 0; k < degree; ++k) {
        if (k != left) parameters[n++] = result.knots[i + 1 + k];
      }
      const krControlPoint part = GetPolarValue(curve, span, parameters);
      sum = {sum.x + part.x, sum.y + part.y, sum.z + part.z, sum.weight + part.weight};
    }
    const double count = static_cast<double>(degree);
    result.points.push_back({sum.x / count, sum.y / count, sum.z / count, sum.weight / count});
  }
  // The mean above can be off by rounding. The ends are taken directly, with all parameters at the
  // border of the domain, so that they stay exactly on the old ends.
  result.points.front() = GetPolarValue(curve, basis.FindSpan(domain.low), result.knots.data());
  result.points.back() = GetPolarValue(curve, basis.FindSpan(domain.high), &*(result.knots.end() - degree));
  return result;
}

double IntegrateSpeed(const Curve& curve, double low, double high) {
  constexpr double kPlaces[] = {0, 0.53846931010568309, 0.90617984593866399};
  constexpr double kShares[] = {0.56888888888888889, 0.47862867049936647, 0.23692688505618909};
  const double middle = 0.5 * (low + high), half = 0.5 * (high - low);
  const auto getSpeed = [&](double t) {
    Point derivatives[kMaxOrder + 1];
    EvaluateDerivatives(curve, t, 1, Side::Right, derivatives);
    return derivatives[1].Length();
  };
  // The shares add up to 2, the length of the interval from -1 to 1, hence the factor half at the
  // end. A constant speed of 3 from 0 to 4 gives a sum of 6, times 2 makes 12.
  double sum = kShares[0] * getSpeed(middle);
  for (int i = 1; i < 3; ++i) {
    sum += kShares[i] * (getSpeed(middle - half * kPlaces[i]) + getSpeed(middle + half * kPlaces[i]));
  }
  return sum * half;
}

// Appends a clamped curve of the same degree, whose start is taken to be the end of the first one.
void Append(Curve& curve, Curve next) {
  // Multiplying a whole curve by one factor leaves its shape alone. Here it makes the weights
  // agree at the joint, where a single control point serves both curves.
  const double factor = curve.points.back().weight / next.points.front().weight;
  const double shift = curve.knots.back() - next.knots.front();
  for (size_t i = 1; i < next.points.size(); ++i) {
    const krControlPoint& p = next.points[i];
    curve.points.push_back({p.x * factor, p.y * factor, p.z * factor, p.weight * factor});
  }
  // The joint keeps as many knots as the degree, one fewer than a clamped end. Lines with knots 0,
  // 0, 1, 1 and 0, 0, 2, 2 become 0, 0, 1, 3, 3 with three points. The maximum below keeps
  // rounding in the shift from making knots descend.
  curve.knots.pop_back();
  for (size_t i = static_cast<size_t>(next.degree) + 1; i < next.knots.size(); ++i) {
    curve.knots.push_back(std::max(next.knots[i] + shift, curve.knots.back()));
  }
}

}  // namespace

bool IsValidPoint(const krControlPoint& p) {
  constexpr double kFarthest = 1e150;
  const double size = std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  // Dividing by the weight is avoided by scaling the limit instead. A place up to 1e150 away still
  // has a finite square, 1e300, so lengths can be computed. The sum turns infinite or NaN if one
  // of its terms is.
  return p.weight > 0 && std::isfinite(p.x + p.y + p.z + p.weight) && size <= kFarthest * p.weight;
}

Status CheckCurve(const Curve& curve) {
  const size_t degree = static_cast<size_t>(curve.degree);
  // The order matters: the degree is tested before its unsigned form is relied on, NaN is ruled
  // out before the sorting test, and the domain is asked for only when the number of knots is
  // right.
  const bool valid =
      curve.degree >= 1 && curve.degree <= kMaxDegree && curve.points.size() > degree &&
      curve.knots.size() == curve.points.size() + degree + 1 &&
      std::all_of(curve.knots.begin(), curve.knots.end(), [](double t) { return std::isfinite(t); }) &&
      std::is_sorted(curve.knots.begin(), curve.knots.end()) && curve.GetDomain().GetLength() > 0 &&
      std::all_of(curve.points.begin(), curve.points.end(), IsValidPoint);
  return valid ? Status::Success : Status::InvalidInput;
}

Point Evaluate(const Curve& curve, double t) {
  Point derivatives[kMaxOrder + 1];
  EvaluateDerivatives(curve, t, 0, Side::Right, derivatives);
  return derivatives[0];
}

void EvaluateDerivatives(const Curve& curve, double t, int order, Side side,
                         Point (&derivatives)[kMaxOrder + 1]) {
  const BsplineBasis basis = curve.GetBasis();
  // Parameters outside the domain give the values at its nearer end. At an inner knot the side
  // decides which of the two neighbouring polynomials is used.
  t = basis.GetDomain().Clamp(t);
  const size_t span = basis.FindSpan(t, side);
  BasisValues values;
  basis.Evaluate(span, t, order, values);
  const krControlPoint* points = &curve.points[span - static_cast<size_t>(curve.degree)];
  double weights[kMaxOrder + 1];
  for (int k = 0; k <= order; ++k) {
    krControlPoint sum;
    for (int i = 0; i <= curve.degree; ++i) {
      const double value = values[k][i];
      sum.x += value * points[i].x;
      sum.y += value * points[i].y;
      sum.z += value * points[i].z;
      sum.weight += value * points[i].weight;
    }
    weights[k] = sum.weight;
    Point p(sum.x, sum.y, sum.z);
    // The quotient rule, solved for the derivative of order k: for k = 1 it is (sum - w' * point)
    // / w. It needs the lower derivatives, so they are filled in ascending order; entries above
    // the given order stay untouched.
    for (int j = 1; j <= k; ++j) p -= kBinomials[k][j] * weights[j] * derivatives[k - j];
    derivatives[k] = p / weights[0];
  }
}

Point GetStart(const Curve& curve) {
  return Evaluate(curve, curve.GetDomain().low);
}
Point GetEnd(const Curve& curve) {
  return Evaluate(curve, curve.GetDomain().high);
}

double GetLoopArea(const Curve& curve) {
  constexpr int kStepsInSpan = 16;
  const Point start = GetStart(curve);
  Point last;
  double area = 0;
  for (const Interval& span : GetSpans(curve)) {
    for (int i = 1; i <= kStepsInSpan; ++i) {
      // Measured from the start, so that the closing chord of an open curve adds nothing and
      // places far from the origin lose fewer digits. The result is the signed area in x and y of
      // a polygon of chords, positive when counter-clockwise.
      const Point next = Evaluate(curve, span.low + span.GetLength() * i / kStepsInSpan) - start;
      area += 0.5 * (last.x * next.y - last.y * next.x);
      last = next;
    }
  }
  return area;
}

bool IsClosed(const Curve& curve) {
  return (GetEnd(curve) - GetStart(curve)).Length() <= kModelTolerance;
}

bool IsRational(const Curve& curve) {
  // Weights are compared exactly and with each other, not with 1: a curve whose weights are all 2
  // isn't rational.
  return std::any_of(curve.points.begin(), curve.points.end(),
                     [&](const krControlPoint& p) { return p.weight != curve.points.front().weight; });
}

// Control point i is the polar value at the knots i + 1 to i + degree. The shape survives only if
// the new knots include the old ones inside the new domain. Adding 0.5 to a line from 0 to 10 with
// knots 0, 0, 1, 1 gives points at 0, 5 and 10.
Curve ChangeKnots(const Curve& curve, std::vector<double> knots) {
  const BsplineBasis basis = curve.GetBasis();
  Curve result{curve.degree, {}, std::move(knots)};
  const size_t count = result.knots.size() - static_cast<size_t>(curve.degree) - 1;
  result.points.reserve(count);
  for (size_t i = 0; i < count; ++i) {
    const size_t span = FindSource(basis, result.knots[i]);
    result.points.push_back(GetPolarValue(curve, span, &result.knots[i + 1]));
  }
  return result;
}

Curve CutPiece(const Curve& curve, const Interval& interval) {
  const size_t ends = static_cast<size_t>(curve.degree) + 1;
  Interval cut{SnapToKnot(curve, interval.low), SnapToKnot(curve, interval.high)};
  if (!(cut.low < cut.high)) cut = interval;  // all of it lies beside the knot
  std::vector<double> knots(ends, cut.low);
  // Only knots strictly inside the cut are kept, since the ends already have their full number of
  // copies.
  const auto first = std::upper_bound(curve.knots.begin(), curve.knots.end(), cut.low);
  knots.insert(knots.end(), first, std::lower_bound(first, curve.knots.end(), cut.high));
  knots.insert(knots.end(), ends, cut.high);
  Curve piece = ChangeKnots(curve, std::move(knots));
  // The points were computed with the snapped ends; now the piece gets the very domain the caller
  // asked for. The knots stay sorted, because snapping never passes over another knot.
  std::fill_n(piece.knots.begin(), ends, interval.low);
  std::fill_n(piece.knots.rbegin(), ends, interval.high);
  return piece;
}

Curve Reverse(const Curve& curve) {
  const Interval domain = curve.GetDomain();
  Curve result{curve.degree, {curve.points.rbegin(), curve.points.rend()}, {}};
  result.knots.reserve(curve.knots.size());
  for (size_t i = curve.knots.size(); i-- > 0;) {
    const double knot = curve.knots[i];
    // The ends of the domain stay as they are, to the last bit.
    result.knots.push_back(knot == domain.high  ? domain.low
                           : knot == domain.low ? domain.high
                                                : domain.low + (domain.high - knot));
  }
  return result;
}

// The scale must be positive, or the knots would no longer ascend.
Curve ChangeParameter(const Curve& curve, double scale, double shift) {
  Curve result = curve;
  for (double& knot : result.knots) knot = scale * knot + shift;
  return result;
}

Curve ElevateDegree(const Curve& curve, int degree) {
  // Clamps the curve even when its degree is already high enough; Join relies on this when it
  // takes the first and last control points for the ends.
  Curve result = CutPiece(curve, curve.GetDomain());
  while (result.degree < degree) result = ElevateOnce(result);
  return result;
}

Result<Curve> Join(std::span<const Curve> curves, bool isRing) {
  if (curves.empty()) return {{}, Status::InvalidInput};
  int degree = 1;
  for (const Curve& curve : curves) degree = std::max(degree, curve.degree);
  Curve result = ElevateDegree(curves.front(), degree);
  const double firstLength = GetPolygonLength(result);
  double length = firstLength;
  // Goes straight to the start of the next curve where that is farther away.
  const auto bridge = [&](const Point& start, double nextLength) {
    // Smaller gaps are closed by Append, which drops the next curve's first point. Between polygon
    // lengths of 10 and 2, a gap of 0.001 is swallowed and one of 0.01 gets a line.
    const Point end = ToPoint(result.points.back());
    if ((start - end).Length() > 1e-3 * std::min(length, nextLength))
      Append(result, ElevateDegree(MakeLine(end, start), degree));
  };
  for (const Curve& curve : curves.subspan(1)) {
    Curve next = ElevateDegree(curve, degree);
    const double nextLength = GetPolygonLength(next);
    bridge(ToPoint(next.points.front()), nextLength);
    Append(result, std::move(next));
    length = nextLength;
  }
  if (isRing) {
    // A copy, since bridging may append points and move the storage; the reference to the last
    // point is taken afterwards for the same reason.
    const krControlPoint first = result.points.front();
    bridge(ToPoint(first), firstLength);
    krControlPoint& last = result.points.back();
    // Puts the last point on the first one while keeping its own weight, so the ring closes even
    // where the gap was too small for a bridge.
    const double factor = last.weight / first.weight;
    last = {first.x * factor, first.y * factor, first.z * factor, last.weight};
  }
  const Status status = CheckCurve(result);  // numbers may have outgrown their range
  return {std::move(result), status};
}

std::vector<Interval> GetSpans(const Curve& curve) {
  const Interval domain = curve.GetDomain();
  std::vector<Interval> spans;
  for (double low = domain.low; low < domain.high; low = spans.back().high) {
    // Each span starts where the previous one ended, so repeated knots yield no empty spans.
    spans.push_back({low, curve.GetBasis().GetSpanEnd(low)});
  }
  return spans;
}

double GetPolygonLength(const Curve& curve) {
  double length = 0;
  for (size_t i = 1; i < curve.points.size(); ++i) {
    length += (ToPoint(curve.points[i]) - ToPoint(curve.points[i - 1])).Length();
  }
  return length;
}

double GetLength(const Curve& curve) {
  // Where the curve is a point, speeds are nothing but rounding and never agree.
  double noise = 0;
  for (const krControlPoint& p : curve.points) noise = std::max(noise, 1e-14 * ToPoint(p).Length());
  // Gauss's points for five terms, in pieces that are halved until they agree.
  const std::function<double(double, double, double, int)> measure = [&](double low, double high,
                                                                         double whole, int depth) {
    const double middle = 0.5 * (low + high);
    const double left = IntegrateSpeed(curve, low, middle), right = IntegrateSpeed(curve, middle, high);
    // A comparison with NaN is false, so the halving ends there at once. The noise term does the
    // same for pieces that have shrunk to a point, and the depth of 20 bounds the rest.
    const bool goesOn = std::abs(left + right - whole) > 1e-10 * (left + right) + noise;
    if (depth == 0 || !goesOn) return left + right;  // also where they are no numbers
    return measure(low, middle, left, depth - 1) + measure(middle, high, right, depth - 1);
  };
  double length = 0;
  for (const Interval& span : GetSpans(curve)) {
    // Spans are measured separately because the speed may have kinks or jumps at knots, which
    // would spoil the quadrature.
    length += measure(span.low, span.high, IntegrateSpeed(curve, span.low, span.high), 20);
  }
  return length;
}

void TransformPoints(std::span<krControlPoint> points, const cadcam::krMatrix<double, 4, 4>& matrix) {
  for (krControlPoint& p : points) {
    // The shift is multiplied by the weight because the coordinates are: x = 2 with weight 2 lies
    // at 1, and a shift by 5 makes it 12, which lies at 6.
    const Point moved = Point(p.x, p.y, p.z).Transform(matrix, true) + p.weight * matrix.GetColumn(3);
    p = {moved.x, moved.y, moved.z, p.weight};
  }
}

void ScaleWeights(Curve& curve, double factor) {
  // Coordinates and weight change together, so each point stays where it is. A factor that isn't
  // positive would make the curve fail CheckCurve.
  for (krControlPoint& p : curve.points) p = {factor * p.x, factor * p.y, factor * p.z, factor * p.weight};
}

Curve MakeLine(const Point& start, const Point& end) {
  // The domain has length 1 however long the line is, so each bridge in Join adds 1 to the
  // parameter range.
  return {1, {ToControlPoint(start), ToControlPoint(end)}, {0, 0, 1, 1}};
}

}  // namespace kit
