/*
 * Checks, clamps, evaluates and cuts surfaces held as a net of control points, stored row after
 * row. Their x, y and z already contain the weight as a factor, so sums treat all four numbers
 * alike and the division by the weight comes last. Cutting is written for u alone: CutAlongU
 * passes columns to the curve code, and v is served by turning the net with Transpose before and
 * after. Evaluate and GetNormal rest on EvaluateDerivatives, while EvaluateGrid and GetCurveAtU
 * first blend rows into one line of control points along v.
 */
#include "nurbs/kit/kitsurface.h"

#include <algorithm>
#include <cmath>

namespace kit {
namespace {

using cadcam::krControlPoint;

// The weight is summed like a coordinate; the later division by it would give a wrong point
// otherwise.
void AddWeighed(krControlPoint& sum, const krControlPoint& p, double factor) {
  sum.x += factor * p.x;
  sum.y += factor * p.y;
  sum.z += factor * p.z;
  sum.weight += factor * p.weight;
}

// Cuts each column; u runs along them.
Surface CutAlongU(const Surface& surface, const Interval& interval) {
  Surface result = surface;
  for (size_t column = 0; column < surface.columns; ++column) {
    Curve piece = CutPiece(GetColumn(surface, column), interval);
    // The columns share degree and knots, so the first piece settles the number of rows and the
    // new knots for all of them. Old values that remain after the resize don't matter, because the
    // loop over the columns writes every place.
    if (column == 0) {
      result.rows = piece.points.size();
      result.knotsU = std::move(piece.knots);
      result.net.resize(result.rows * result.columns);
    }
    for (size_t row = 0; row < result.rows; ++row)
      result.net[row * result.columns + column] = piece.points[row];
  }
  return result;
}

// With degree 2 the knots 0 1 2 3 4 5 have the domain 2 to 3, so the outer knots differ from it
// and the surface needs a cut.
bool IsClamped(const BsplineBasis& basis, const std::vector<double>& knots) {
  return Interval{knots.front(), knots.back()} == basis.GetDomain();
}

}  // namespace

Result<Surface> MakeSurface(Surface surface) {
  // A curve with dummy points of weight 1 lets CheckCurve judge degree, knots and count of one
  // direction; the real points are checked once, further down.
  const auto isValid = [&](int degree, const std::vector<double>& knots, size_t count) {
    const Curve side{degree, std::vector<krControlPoint>(count, krControlPoint{0, 0, 0, 1}), knots};
    return CheckCurve(side) == Status::Success;
  };
  if (surface.net.size() != surface.rows * surface.columns ||
      !isValid(surface.degreeU, surface.knotsU, surface.rows) ||
      !isValid(surface.degreeV, surface.knotsV, surface.columns) ||
      !std::all_of(surface.net.begin(), surface.net.end(), IsValidPoint)) {
    return {{}, Status::InvalidInput};
  }
  if (!IsClamped(surface.GetBasisU(), surface.knotsU)) {
    surface = CutAlongU(surface, surface.GetBasisU().GetDomain());
  }
  // The domain is read from the surface before it is turned, where v is still v. In the turned
  // copy the same interval applies to u.
  if (!IsClamped(surface.GetBasisV(), surface.knotsV)) {
    surface = Transpose(CutAlongU(Transpose(surface), surface.GetBasisV().GetDomain()));
  }
  return {std::move(surface)};
}

Point Evaluate(const Surface& surface, double u, double v) {
  SurfaceDerivatives derivatives;
  EvaluateDerivatives(surface, u, v, 0, Side::Right, Side::Right, derivatives);
  return derivatives[0][0];
}

// For each u the net shrinks to one line of control points, which all v then share. With degree 3
// both ways, 10 columns and 100 values of v, that takes 40 + 400 weighted additions for one u,
// where single calls of Evaluate take 20 for each point, 2000 in all.
std::vector<Point> EvaluateGrid(const Surface& surface, std::span<const double> u,
                                std::span<const double> v) {
  const BsplineBasis basisU = surface.GetBasisU(), basisV = surface.GetBasisV();
  struct Place {
    // The degree + 1 control points from here on have a share in the point: with degree 3 and span
    // 5 these are 2 to 5.
    size_t first;  // control point
    double values[kMaxDegree + 1];
  };
  const auto locate = [](const BsplineBasis& basis, int degree, double t) {
    t = basis.GetDomain().Clamp(t);
    const size_t span = basis.FindSpan(t);
    BasisValues values;
    basis.Evaluate(span, t, 0, values);
    Place place{span - static_cast<size_t>(degree), {}};
    std::copy_n(values[0], degree + 1, place.values);
    return place;
  };
  std::vector<Place> places;
  places.reserve(v.size());
  for (const double t : v) places.push_back(locate(basisV, surface.degreeV, t));

  std::vector<Point> points;
  points.reserve(u.size() * v.size());
  std::vector<krControlPoint> line(surface.columns);
  for (const double t : u) {
    // The control points of the curve along v, then its points.
    const Place row = locate(basisU, surface.degreeU, t);
    // The line is reused for each u and summed into, so it must start from zero again.
    std::fill(line.begin(), line.end(), krControlPoint());
    for (int i = 0; i <= surface.degreeU; ++i) {
      const krControlPoint* source = &surface.GetPoint(row.first + static_cast<size_t>(i), 0);
      for (size_t j = 0; j < line.size(); ++j) AddWeighed(line[j], source[j], row.values[i]);
    }
    for (const Place& place : places) {
      krControlPoint sum;
      for (int j = 0; j <= surface.degreeV; ++j) {
        AddWeighed(sum, line[place.first + static_cast<size_t>(j)], place.values[j]);
      }
      points.push_back(ToPoint(sum));
    }
  }
  return points;
}

// First sums up the derivatives of the weighted coordinates and of the weight, then divides them
// out. Entries with i + j above the order are left untouched, so callers must not read them.
void EvaluateDerivatives(const Surface& surface, double u, double v, int order, Side sideU, Side sideV,
                         SurfaceDerivatives& derivatives) {
  const BsplineBasis basisU = surface.GetBasisU(), basisV = surface.GetBasisV();
  u = surface.GetDomainU().Clamp(u);
  v = surface.GetDomainV().Clamp(v);
  const size_t spanU = basisU.FindSpan(u, sideU), spanV = basisV.FindSpan(v, sideV);
  BasisValues valuesU, valuesV;
  basisU.Evaluate(spanU, u, order, valuesU);
  basisV.Evaluate(spanV, v, order, valuesV);

  krControlPoint sums[kMaxOrder + 1][kMaxOrder + 1];
  for (int i = 0; i <= surface.degreeU; ++i) {
    const krControlPoint* row = &surface.GetPoint(spanU - static_cast<size_t>(surface.degreeU - i),
                                                  spanV - static_cast<size_t>(surface.degreeV));
    // The sum along v doesn't depend on k, so it is made once for each l and shared by the
    // derivatives by u.
    for (int l = 0; l <= order; ++l) {
      krControlPoint sum;
      for (int j = 0; j <= surface.degreeV; ++j) AddWeighed(sum, row[j], valuesV[l][j]);
      for (int k = 0; k + l <= order; ++k) AddWeighed(sums[k][l], sum, valuesU[k][i]);
    }
  }

  // The quotient rule in both directions: lower derivatives come first.
  for (int k = 0; k <= order; ++k) {
    for (int l = 0; k + l <= order; ++l) {
      Point p(sums[k][l].x, sums[k][l].y, sums[k][l].z);
      for (int i = 0; i <= k; ++i) {
        // The term with i = j = 0 is the unknown itself and is left out; its weight is the divisor
        // below. For k = 1, l = 0 what remains is (sums[1][0] - weight of sums[1][0] *
        // derivatives[0][0]) / weight of sums[0][0].
        for (int j = i == 0 ? 1 : 0; j <= l; ++j) {
          p -= kBinomials[k][i] * kBinomials[l][j] * sums[i][j].weight * derivatives[k - i][l - j];
        }
      }
      derivatives[k][l] = p / sums[0][0].weight;
    }
  }
}

// Tries the given place first and then moves in by a thousandth of the domain at a time, in both
// parameters at once. From the corner 0, 0 of a domain 0 to 1 the last of the eight tries is at
// 0.007.
Result<Point> GetNormal(const Surface& surface, double u, double v) {
  const Interval domainU = surface.GetDomainU(), domainV = surface.GetDomainV();
  // The part of the domain that the span around t takes: 0.1 for the span 0 to 0.1 of a domain 0
  // to 1. It reduces a length over the whole domain to what the span itself contributes.
  const auto getSpanShare = [](const std::vector<double>& knots, const BsplineBasis& basis, double t) {
    const size_t span = basis.FindSpan(basis.GetDomain().Clamp(t));
    return (knots[span + 1] - knots[span]) / basis.GetDomain().GetLength();
  };
  constexpr int kMostSteps = 8;
  for (int step = 0; step < kMostSteps; ++step) {
    SurfaceDerivatives derivatives;
    EvaluateDerivatives(surface, u, v, 1, Side::Right, Side::Right, derivatives);
    // As long as the surface would be if it went on like this: at a pole one of them is nothing but rounding,
    // of which the shortest spans make the most. Files give coordinates with some 10 digits.
    const double lengthU = derivatives[1][0].Length() * domainU.GetLength();
    const double lengthV = derivatives[0][1].Length() * domainV.GetLength();
    const Point normal =
        derivatives[1][0].Cross(derivatives[0][1]) * domainU.GetLength() * domainV.GetLength();
    // With a point 900 from the origin and a length of 100 the noise is 1e-6. The last of the four
    // conditions below asks that the sine of the angle between the two directions exceeds 1e-9,
    // since the normal's length is lengthU * lengthV times that sine. All are strict, so a
    // vanishing derivative fails.
    const double noise = 1e-9 * (derivatives[0][0].Length() + std::max(lengthU, lengthV));
    if (lengthU * getSpanShare(surface.knotsU, surface.GetBasisU(), u) > noise &&
        lengthV * getSpanShare(surface.knotsV, surface.GetBasisV(), v) > noise &&
        std::min(lengthU, lengthV) > 1e-9 * std::max(lengthU, lengthV) &&
        normal.Length() > 1e-9 * lengthU * lengthV) {
      return {normal.Normalized()};
    }
    const auto moveIn = [](double t, const Interval& domain) {
      return t + (2 * t < domain.low + domain.high ? 1e-3 : -1e-3) * domain.GetLength();
    };
    u = moveIn(u, domainU);
    v = moveIn(v, domainV);
  }
  return {{}, Status::NotConverging};
}

// The points are compared after the division by their weights. Borders with different weights can
// thus count as closed, which is why ExtendAlongU compares the weights itself.
bool IsClosedU(const Surface& surface) {
  for (size_t column = 0; column < surface.columns; ++column) {
    const Point gap =
        ToPoint(surface.GetPoint(0, column)) - ToPoint(surface.GetPoint(surface.rows - 1, column));
    if (gap.Length() > kModelTolerance) return false;
  }
  return true;
}

bool IsClosedV(const Surface& surface) {
  return IsClosedU(Transpose(surface));
}

std::array<bool, 4> FindPoles(const Surface& surface, double tolerance) {
  // With positive weights a border lies within the hull of its control points, so when they are
  // all this near to the first one, the whole border is.
  const auto isPoint = [&](size_t firstRow, size_t lastRow, size_t firstColumn, size_t lastColumn) {
    const Point start = ToPoint(surface.GetPoint(firstRow, firstColumn));
    for (size_t i = firstRow; i <= lastRow; ++i) {
      for (size_t j = firstColumn; j <= lastColumn; ++j) {
        if ((ToPoint(surface.GetPoint(i, j)) - start).Length() > tolerance) return false;
      }
    }
    return true;
  };
  const size_t row = surface.rows - 1, column = surface.columns - 1;
  return {isPoint(0, 0, 0, column), isPoint(row, row, 0, column), isPoint(0, row, 0, 0),
          isPoint(0, row, column, column)};
}

Surface CutPiece(const Surface& surface, const Interval& u, const Interval& v) {
  return Transpose(CutAlongU(Transpose(CutAlongU(surface, u)), v));
}

Result<Surface> ExtendAlongU(const Surface& surface, const Interval& range) {
  const Interval domain = surface.GetDomainU();
  const double period = domain.GetLength();
  // Whole rounds to start and end with, 0 being the surface itself. For the domain 0 to 1, the
  // range 0.8 to 1.3 gives 0 and 1, the range -0.3 to 0.2 gives -1 and 0.
  const double first = std::floor((range.low - domain.low) / period),
               last = std::ceil((range.high - domain.high) / period);
  // The next round must start with the very control points that the last one ended with, weights
  // included. With weight 1 at the start and 2 at the end, the second round is scaled by 2 and the
  // third by 4. That works only if all columns have the same factor.
  const double factor = surface.GetPoint(surface.rows - 1, 0).weight / surface.GetPoint(0, 0).weight;
  bool isSame = IsClosedU(surface);
  for (size_t column = 0; column < surface.columns; ++column) {
    const double expected = factor * surface.GetPoint(0, column).weight;
    isSame &= std::abs(surface.GetPoint(surface.rows - 1, column).weight - expected) <= 1e-9 * expected;
  }
  if (!isSame || !(last - first <= 100)) return {{}, Status::OutsideOfDomain};
  Surface result = surface;
  for (double& knot : result.knotsU) knot += first * period;
  double scale = 1;
  for (double round = first + 1; round <= last; ++round) {
    scale *= factor;
    // Leaves out the first row, which is the last row of the round before.
    for (size_t i = surface.columns; i < surface.net.size(); ++i) {
      krControlPoint p;
      AddWeighed(p, surface.net[i], scale);
      result.net.push_back(p);
    }
    result.rows += surface.rows - 1;
    // One knot of the seam goes, so that it stays as often as the degree: with degree 2, 0 0 0 1 1
    // 1 becomes 0 0 0 1 1 2 2 2, which fits 3 + 2 rows. The maximum keeps rounding from making the
    // knots decrease.
    result.knotsU.pop_back();
    for (size_t i = static_cast<size_t>(surface.degreeU) + 1; i < surface.knotsU.size(); ++i)
      result.knotsU.push_back(std::max(surface.knotsU[i] + round * period, result.knotsU.back()));
  }
  // Whole rounds were appended, so what goes beyond the range is cut off here.
  return {CutAlongU(result, range)};
}

// Degrees, counts and knots change places along with the net. Applied twice, it gives the surface
// back.
Surface Transpose(const Surface& surface) {
  Surface result{surface.degreeV, surface.degreeU, surface.columns, surface.rows, {},
                 surface.knotsV,  surface.knotsU};
  result.net.reserve(surface.net.size());
  for (size_t column = 0; column < surface.columns; ++column) {
    for (size_t row = 0; row < surface.rows; ++row) result.net.push_back(surface.GetPoint(row, column));
  }
  return result;
}

Curve GetColumn(const Surface& surface, size_t column) {
  Curve result{surface.degreeU, {}, surface.knotsU};
  for (size_t row = 0; row < surface.rows; ++row) result.points.push_back(surface.GetPoint(row, column));
  return result;
}

// The blended points keep their weights, so the curve is exact for rational surfaces too.
Curve GetCurveAtU(const Surface& surface, double u) {
  const BsplineBasis basis = surface.GetBasisU();
  u = basis.GetDomain().Clamp(u);
  const size_t span = basis.FindSpan(u);
  BasisValues values;
  basis.Evaluate(span, u, 0, values);
  Curve curve{surface.degreeV, std::vector<krControlPoint>(surface.columns), surface.knotsV};
  for (int i = 0; i <= surface.degreeU; ++i) {
    const krControlPoint* row = &surface.GetPoint(span - static_cast<size_t>(surface.degreeU - i), 0);
    for (size_t j = 0; j < surface.columns; ++j) AddWeighed(curve.points[j], row[j], values[0][i]);
  }
  return curve;
}

}  // namespace kit
