/*
 * Joins surfaces into one by laying their borders together in v. In each round JoinSurfaces looks
 * for the closest pair of borders between the joined surface and the rest, Turn brings them to the
 * high and low end of v, and JoinAtBorder has Append put the control nets side by side. Where the
 * two borders don't match as curves, FollowBorder first rebuilds the second surface with the first
 * one's parameter. The rebuilding is done by FollowCurves, which MakeCubicInU uses as well.
 */
#include "nurbs/kit/kitjoinsurfaces.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/kit/kitfit.h"

namespace kit {
namespace {

using cadcam::krControlPoint;
using Borders = std::array<Curve, 4>;

// At the low and high end of u, then at those of v.
Borders GetBorders(const Surface& surface) {
  // A column runs along u, so the borders at the ends of u need the transposed surface. The order
  // matters to Turn: borders 0 and 1 belong to u, and odd ones are high ends.
  const Surface turned = Transpose(surface);
  return {GetColumn(turned, 0), GetColumn(turned, surface.rows - 1), GetColumn(surface, 0),
          GetColumn(surface, surface.columns - 1)};
}

Point EvaluateShare(const Curve& curve, double share) {
  const Interval domain = curve.GetDomain();
  return Evaluate(curve, domain.low + share * domain.GetLength());
}

// How far the curves are apart, whatever their directions; anything beyond the limit once it is that far.
double MeasureGap(const Curve& a, const Curve& b, double limit) {
  // Measured both ways, because a short curve that lies on a long one is close to it everywhere,
  // but not the other way round.
  constexpr int kSteps = 20;
  double gap = 0;
  for (const auto& [from, to] : {std::pair(&a, &b), std::pair(&b, &a)}) {
    for (int i = 0; i <= kSteps && gap <= limit; ++i) {
      const Point place = EvaluateShare(*from, static_cast<double>(i) / kSteps);
      gap = std::max(gap, (FindClosestPoint(*to, place).point - place).Length());
    }
  }
  return gap;
}

bool RunOppositely(const Curve& a, const Curve& b) {
  double same = 0, opposite = 0;
  for (const double share : {0.0, 0.25, 0.75, 1.0}) {  // also tells the directions of closed curves
    const Point place = EvaluateShare(a, share);
    same += (EvaluateShare(b, share) - place).Length();
    opposite += (EvaluateShare(b, 1 - share) - place).Length();
  }
  return opposite < same;
}

Surface ReverseV(Surface surface) {
  const Interval domain = surface.GetDomainV();
  for (auto row = surface.net.begin(); row != surface.net.end();
       row += static_cast<ptrdiff_t>(surface.columns))
    std::reverse(row, row + static_cast<ptrdiff_t>(surface.columns));
  // Mirrors the knots within the same domain: 0 0 1 3 3 becomes 0 0 2 3 3.
  std::reverse(surface.knotsV.begin(), surface.knotsV.end());
  for (double& knot : surface.knotsV) knot = domain.low + domain.high - knot;
  return surface;
}

// Brings one of the borders to an end of v.
Surface Turn(const Surface& surface, size_t border, bool toHighEnd) {
  Surface turned = border < 2 ? Transpose(surface) : surface;
  return (border % 2 == 1) == toHighEnd ? turned : ReverseV(std::move(turned));
}

// Between the curves of these control points, at most. A weight moves the curve by its share of the size.
double GetDeviation(const std::vector<krControlPoint>& a, const std::vector<krControlPoint>& b) {
  // Compares point by point, so both curves need the same degree, knots and number of points. For
  // a size of 100, points 0.02 apart and weights 1.001 and 1 give 0.02 + 0.001 * 100 = 0.12.
  double size = 0, deviation = 0, weight = 0;
  for (size_t i = 0; i < a.size(); ++i) {
    size = std::max(size, (ToPoint(a[i]) - ToPoint(a[0])).Length());
    deviation = std::max(deviation, (ToPoint(a[i]) - ToPoint(b[i])).Length());
    weight = std::max(weight, std::abs(a[i].weight / b[i].weight - 1));
  }
  return deviation + weight * size;
}

// A surface that is cubic in u and has, within the tolerance, the given curves along v. All of them have the
// same degree and knots.
Result<Surface> FollowCurves(const Interval& domain, const std::function<Curve(double)>& getCurve,
                             double tolerance) {
  constexpr int kMostSteps = 1024;
  for (int steps = 8; steps <= kMostSteps; steps *= 2) {
    std::vector<double> parameters;
    std::vector<Curve> curves;
    for (int i = 0; i <= steps; ++i) {
      // The last parameter is set exactly, since rounding could leave the domain and FollowBorder
      // compares u with its ends.
      parameters.push_back(i == steps ? domain.high : domain.low + domain.GetLength() * i / steps);
      curves.push_back(getCurve(parameters.back()));
    }
    std::vector<Curve> columns;
    // Control point j of all the curves makes a line of its own, and a cubic through it becomes
    // column j of the surface.
    for (size_t j = 0; j < curves[0].points.size(); ++j) {
      std::vector<krControlPoint> line;
      for (const Curve& curve : curves) line.push_back(curve.points[j]);
      Result<Curve> column = Interpolate(line, parameters, 3);
      if (column.status != Status::Success) break;  // a weight that isn't positive
      columns.push_back(std::move(column.value));
    }
    if (columns.size() < curves[0].points.size()) continue;
    Surface surface = MakeSurfaceOfRows(columns, curves[0].degree, curves[0].knots);
    double deviation = 0;
    // The surface passes the curves at the parameters themselves, so it is checked halfway between
    // them. If it is too far off, the steps are doubled, up to 1024.
    for (size_t i = 0; i + 1 < parameters.size() && deviation <= tolerance; ++i) {
      const double middle = 0.5 * (parameters[i] + parameters[i + 1]);
      deviation =
          std::max(deviation, GetDeviation(getCurve(middle).points, GetCurveAtU(surface, middle).points));
    }
    if (deviation <= tolerance) return {std::move(surface)};
  }
  return {{}, Status::NotWithinTolerance};
}

Surface ElevateV(const Surface& surface, int degree) {
  const Surface turned = Transpose(surface);
  std::vector<Curve> rows;
  // Column i of the transposed surface runs along v, so raising its degree raises that of v.
  // MakeSurfaceOfRows lays the curves along u, hence the second transpose.
  for (size_t i = 0; i < surface.rows; ++i) rows.push_back(ElevateDegree(GetColumn(turned, i), degree));
  return Transpose(MakeSurfaceOfRows(rows, surface.degreeU, surface.knotsU));
}

// The second surface goes on in v where the first one ends. NotWithinTolerance when their common border isn't
// the same curve with the same parameter.
Result<Surface> Append(const Surface& given, const Surface& next, double tolerance) {
  const int degree = std::max(given.degreeV, next.degreeV);
  const Surface first = ElevateV(given, degree), second = ElevateV(next, degree);
  // The joint keeps one knot less than a clamped end has, to match the column that is dropped
  // below. Two cubic ends with 4 columns each give 7 + 4 = 11 knots for 7 columns.
  std::vector<double> knots(first.knotsV.begin(), first.knotsV.end() - 1);
  const double shift = knots.back() - second.knotsV.front();
  for (size_t i = static_cast<size_t>(degree) + 1; i < second.knotsV.size(); ++i)
    knots.push_back(std::max(second.knotsV[i] + shift, knots.back()));

  std::vector<Curve> columns;
  for (size_t j = 0; j < first.columns; ++j) columns.push_back(GetColumn(first, j));
  for (size_t j = 0; j < second.columns; ++j) columns.push_back(GetColumn(second, j));
  // Columns from both surfaces need common knots before their points can be compared or put into
  // one net.
  MakeCompatible(columns, 1);
  const Curve &end = columns[first.columns - 1], &start = columns[first.columns];
  // One factor for all weights of a surface leaves its shape alone, so the second surface can take
  // on the weight of the first at the joint.
  const double factor = end.points[0].weight / start.points[0].weight;
  for (size_t j = first.columns; j < columns.size(); ++j) ScaleWeights(columns[j], factor);
  if (!(GetDeviation(end.points, start.points) <= tolerance)) return {{}, Status::NotWithinTolerance};
  // The border of the first surface stays for both, so that of the second moves by no more than
  // the tolerance.
  columns.erase(columns.begin() + static_cast<ptrdiff_t>(first.columns));
  return MakeSurface(MakeSurfaceOfRows(columns, degree, std::move(knots)));
}

// Gives the second surface the parameter that the first one has at their common border.
Result<Surface> FollowBorder(const Surface& first, const Surface& second, double tolerance) {
  const Interval domain = first.GetDomainU(), secondDomain = second.GetDomainU();
  const Curve secondBorder = GetColumn(second, 0);
  return FollowCurves(
      domain,
      [&](double u) {
        const krControlPoint place = GetCurveAtU(first, u).points.back();
        // The ends are paired directly, because on a closed border the closest point could just as
        // well be the other end.
        const double secondU = u == domain.low    ? secondDomain.low
                               : u == domain.high ? secondDomain.high
                                                  : FindClosestPoint(secondBorder, ToPoint(place)).t;
        Curve curve = GetCurveAtU(second, secondU);
        ScaleWeights(curve, place.weight / curve.points[0].weight);
        return curve;
      },
      tolerance);
}

Result<Surface> JoinAtBorder(const Surface& first, Surface second, double tolerance) {
  // Turns the second surface round in u, as Append and FollowBorder both rely on borders that run
  // the same way.
  if (RunOppositely(GetColumn(first, first.columns - 1), GetColumn(second, 0))) {
    second = Transpose(ReverseV(Transpose(second)));
  }
  Result<Surface> joined = Append(first, second, tolerance);
  if (joined.status == Status::Success) return joined;
  // Append is tried first because it keeps the shapes. The rebuilt surface may use a tenth of the
  // tolerance, which leaves the rest for the gap at the border.
  const Result<Surface> followed = FollowBorder(first, second, 0.1 * tolerance);
  return followed.status == Status::Success ? Append(first, followed.value, tolerance) : followed;
}

}  // namespace

Result<Surface> JoinSurfaces(std::span<const Surface> surfaces, double tolerance) {
  if (surfaces.empty()) return {{}, Status::InvalidInput};
  // Each joint may add its own deviation, so n surfaces share the tolerance among n - 1 joints.
  if (surfaces.size() > 1) tolerance /= static_cast<double>(surfaces.size() - 1);
  Result<Surface> joined{surfaces[0]};
  std::vector<Surface> rest(surfaces.begin() + 1, surfaces.end());
  // Runs parallel to the rest, with the same index for a surface and its borders, so both are
  // erased together.
  std::vector<Borders> borders;
  for (const Surface& surface : rest) borders.push_back(GetBorders(surface));
  while (!rest.empty()) {
    const Borders own = GetBorders(joined.value);
    const std::array<bool, 4> ownPoles = FindPoles(joined.value);
    double smallest = tolerance;
    size_t best = rest.size(), ownBorder = 0, otherBorder = 0;
    for (size_t k = 0; k < rest.size(); ++k) {
      const std::array<bool, 4> poles = FindPoles(rest[k]);
      for (size_t i = 0; i < 4; ++i) {
        for (size_t j = 0; j < 4; ++j) {
          if (ownPoles[i] || poles[j]) continue;
          const double gap = MeasureGap(own[i], borders[k][j], smallest);
          // The first pair may be as far apart as the tolerance itself; after that only a smaller
          // gap wins, so among equal ones the earliest stays.
          if (gap > smallest || (gap == smallest && best < rest.size())) continue;
          smallest = gap;
          best = k;
          ownBorder = i;
          otherBorder = j;
        }
      }
    }
    if (best == rest.size()) return {{}, Status::NotWithinTolerance};
    // Turn may exchange or reverse u and v, so the result needn't have the directions of the first
    // surface. Its borders are therefore taken anew in each round.
    joined =
        JoinAtBorder(Turn(joined.value, ownBorder, true), Turn(rest[best], otherBorder, false), tolerance);
    if (joined.status != Status::Success) return joined;
    rest.erase(rest.begin() + static_cast<ptrdiff_t>(best));
    borders.erase(borders.begin() + static_cast<ptrdiff_t>(best));
  }
  return joined;
}

Result<Surface> MakeCubicInU(const Surface& surface, double tolerance) {
  if (surface.degreeU <= 3) return {surface};
  return FollowCurves(surface.GetDomainU(), [&](double u) { return GetCurveAtU(surface, u); }, tolerance);
}

}  // namespace kit
