/*
 * Lays B-spline curves through points by solving linear equations for the control points.
 * Parameters give the knots, each point gives one equation, and only coefficients near the
 * diagonal are stored. Where derivatives are given, cubics are written down directly; if they are
 * known at the ends only, the same solver first spreads them to the inner points. Results carry a
 * status that must be read before the curve is used.
 */
#include "nurbs/kit/kitfit.h"

#include <algorithm>
#include <cmath>

namespace kit {
namespace {

// Each inner knot is the mean of the parameters around it: the equations can then always be solved.
std::vector<double> MakeKnots(std::span<const double> parameters, size_t degree) {
  // Parameters 0, 0.2, 0.5, 0.8, 1 with degree 3 give one inner knot, 0.5, between four knots at
  // each end: 9 in all, the 5 points plus degree plus 1.
  std::vector<double> knots(degree + 1, parameters.front());
  for (size_t i = 1; i + degree < parameters.size(); ++i) {
    double sum = 0;
    for (size_t k = i; k < i + degree; ++k) sum += parameters[k];
    knots.push_back(sum / static_cast<double>(degree));
  }
  knots.insert(knots.end(), degree + 1, parameters.back());
  return knots;
}

// Equations whose coefficients stand at most `width` columns beside the diagonal.
class BandedEquations {
 public:
  BandedEquations(size_t count, size_t width)
      : count_(count), width_(width), rows_(count * (2 * width + 1)) {}
  // Valid only within the band; a column farther off would land in another row. For width 1, row 2
  // and column 1 give index 6, the first of that row's three.
  double& At(size_t row, size_t column) { return rows_[row * (2 * width_ + 1) + column + width_ - row]; }

  // Replaces the right sides by the solution. Rows needn't be exchanged: for B-spline functions the diagonal
  // never vanishes.
  void Solve(std::vector<Point>& sides) {
    // Only the next `width` rows can have a coefficient below the pivot. Those aren't cleared, as
    // nothing reads them again, but the rest is overwritten: the equations serve for one solution.
    for (size_t pivot = 0; pivot < count_; ++pivot) {
      const size_t end = std::min(pivot + width_ + 1, count_);
      for (size_t row = pivot + 1; row < end; ++row) {
        const double factor = At(row, pivot) / At(pivot, pivot);
        if (factor == 0) continue;
        for (size_t column = pivot + 1; column < end; ++column) At(row, column) -= factor * At(pivot, column);
        sides[row] -= factor * sides[pivot];
      }
    }
    // Goes upwards, since each row needs the solved values of the rows below it.
    for (size_t row = count_; row-- > 0;) {
      const size_t end = std::min(row + width_ + 1, count_);
      for (size_t column = row + 1; column < end; ++column) sides[row] -= At(row, column) * sides[column];
      sides[row] = sides[row] / At(row, row);
    }
  }

 private:
  size_t count_, width_;
  std::vector<double> rows_;
};

// Equal neighbours fail, and so does a NaN beside another value, for which no comparison holds.
bool AreRising(std::span<const double> parameters) {
  return std::adjacent_find(parameters.begin(), parameters.end(),
                            [](double a, double b) { return !(a < b); }) == parameters.end();
}

}  // namespace

// Places at 0, 3 and 4 on a line give 0, 0.75 and 1. If all points coincide, the parameters stay
// 0, and interpolation refuses them.
std::vector<double> GetChordParameters(std::span<const Point> points) {
  std::vector<double> parameters(points.size(), 0);
  for (size_t i = 1; i < points.size(); ++i) {
    parameters[i] = parameters[i - 1] + (points[i] - points[i - 1]).Length();
  }
  const double length = parameters.empty() ? 0 : parameters.back();
  if (length > 0) {
    for (double& parameter : parameters) parameter /= length;
  }
  return parameters;
}

Result<Curve> Interpolate(std::span<const Point> points, std::span<const double> parameters, int degree) {
  const size_t count = points.size(), width = static_cast<size_t>(std::clamp(degree, 1, kMaxDegree));
  // A degree outside the allowed range differs from its clamped value and is refused. A curve also
  // needs at least one point more than its degree.
  if (static_cast<size_t>(degree) != width || count <= width || parameters.size() != count ||
      !AreRising(parameters)) {
    return {{}, Status::InvalidInput};
  }
  Curve curve{degree, {}, MakeKnots(parameters, width)};
  const BsplineBasis basis = curve.GetBasis();
  BandedEquations equations(count, width);
  for (size_t row = 0; row < count; ++row) {
    // At most degree + 1 functions differ from zero at a parameter, and the last of them belongs
    // to the column `span`. Degree 3 and span 4 fill columns 1 to 4.
    const size_t span = basis.FindSpan(parameters[row]);
    BasisValues values;
    basis.Evaluate(span, parameters[row], 0, values);
    for (size_t i = 0; i <= width; ++i) {
      if (values[0][i] != 0) equations.At(row, span - width + i) = values[0][i];
    }
  }
  std::vector<Point> solution(points.begin(), points.end());
  equations.Solve(solution);
  for (const Point& p : solution) curve.points.push_back(ToControlPoint(p));
  const Status status = CheckCurve(curve);
  return {std::move(curve), status};
}

// Coordinates and weights are interpolated apart, as they are stored. Equal parameters and degree
// give both the same knots, so the control points match one to one.
Result<Curve> Interpolate(std::span<const cadcam::krControlPoint> points, std::span<const double> parameters,
                          int degree) {
  std::vector<Point> places, weights;
  for (const cadcam::krControlPoint& p : points) {
    places.push_back({p.x, p.y, p.z});
    weights.push_back({p.weight, 0, 0});
  }
  Result<Curve> curve = Interpolate(places, parameters, degree);
  const Result<Curve> weight = Interpolate(weights, parameters, degree);
  if (curve.status != Status::Success) return curve;
  for (size_t i = 0; i < points.size(); ++i) curve.value.points[i].weight = weight.value.points[i].x;
  // Checked again with the weights in place: interpolated ones can swing below zero even where all
  // given ones are positive.
  curve.status = CheckCurve(curve.value);
  return curve;
}

Result<Curve> Interpolate(std::span<const Point> points, int degree) {
  std::vector<Point> different(points.begin(), points.end());
  // Repeated neighbours would get equal parameters. A last point equal to the first stays, so
  // closed curves remain closed. Too few may be left: four points with one repeated are refused
  // for degree 3.
  different.erase(std::unique(different.begin(), different.end()), different.end());
  return Interpolate(different, GetChordParameters(different), degree);
}

Result<Curve> InterpolateWithDerivatives(std::span<const Point> points, std::span<const double> parameters,
                                         std::span<const Point> derivatives) {
  const size_t count = points.size();
  if (count < 2 || parameters.size() != count || derivatives.size() != count || !AreRising(parameters))
    return {{}, Status::InvalidInput};
  Curve curve{3, {ToControlPoint(points[0])}, {parameters[0], parameters[0]}};
  // Each stretch is a cubic whose inner controls lie a third of its length along the end
  // derivatives. Double inner knots keep the first derivative continuous. Two points give 4
  // controls and 8 knots.
  for (size_t i = 0; i < count; ++i) {
    curve.knots.insert(curve.knots.end(), 2, parameters[i]);
    if (i > 0)
      curve.points.push_back(
          ToControlPoint(points[i] - (parameters[i] - parameters[i - 1]) / 3 * derivatives[i]));
    if (i + 1 < count)
      curve.points.push_back(
          ToControlPoint(points[i] + (parameters[i + 1] - parameters[i]) / 3 * derivatives[i]));
  }
  curve.points.push_back(ToControlPoint(points[count - 1]));
  curve.knots.insert(curve.knots.end(), 2, parameters[count - 1]);
  const Status status = CheckCurve(curve);
  return {std::move(curve), status};
}

std::vector<Point> SpreadEndDerivatives(std::span<const Point> points, std::span<const double> parameters,
                                        const Point& start, const Point& end) {
  // The second derivatives agree from both sides of each inner point.
  const size_t count = points.size();
  // Needs rising parameters, as it divides by their differences. With two points just the given
  // ends come back.
  BandedEquations equations(count, 1);
  std::vector<Point> derivatives(count);
  // These rows hold the end derivatives fixed.
  equations.At(0, 0) = equations.At(count - 1, count - 1) = 1;
  derivatives.front() = start;
  derivatives.back() = end;
  for (size_t i = 1; i + 1 < count; ++i) {
    const double before = parameters[i] - parameters[i - 1], behind = parameters[i + 1] - parameters[i];
    equations.At(i, i - 1) = behind;
    // Outweighs the two other coefficients together, so here too no rows need exchanging. With
    // steps of 1 the equation reads: derivative before, plus 4 times this one, plus the next,
    // equals 3 times the difference of the outer points.
    equations.At(i, i) = 2 * (before + behind);
    equations.At(i, i + 1) = before;
    derivatives[i] =
        3 * behind / before * (points[i] - points[i - 1]) + 3 * before / behind * (points[i + 1] - points[i]);
  }
  equations.Solve(derivatives);
  return derivatives;
}

}  // namespace kit
