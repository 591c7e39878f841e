/*
 * Passes questions about one krCurve on to the kit functions and turns their answers into the
 * types that hosts use. What reads a curve gets the kit::Curve inside it from GetCurve, so an
 * empty curve raises before the kit works on it. What makes a curve from points goes the other way
 * and ends in Take, which sets the result only on success. InterpolateWithTangents works out
 * derivatives and leaves the rest to InterpolateWithDerivatives.
 */
#include "nurbs/curves/krcurveutils.h"

#include <algorithm>
#include <cmath>

#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/kit/kitfit.h"
#include "nurbs/kit/kitremoveknots.h"

namespace krCurveUtils {
namespace {

// The reference doesn't keep the curve alive, so the krCurve has to outlast it.
const kit::Curve& GetCurve(const krCurve& curve) {
  curve.GetDegree();  // raises for an empty curve
  return *curve.GetInt().GetCurve();
}

bool Take(kit::Result<kit::Curve> curve, misc::krAutoPointer<krCurve>& result) {
  if (curve.status != kit::Status::Success) return false;
  result = misc::MakeAutoPointer<krCurve>(krCurveInt(std::move(curve.value), krCurveSpace::euclidean3d));
  return true;
}

}  // namespace

bool ClosestPointToCurve(const krCurve& curve, const Point& point, double /*tolerance*/, Point& closest,
                         double& parameter) {
  // One sum tests all three coordinates: an infinity or NaN survives each addition, and infinities
  // of opposite sign give NaN. The outputs stay as they were.
  if (!std::isfinite(point.x + point.y + point.z)) return false;
  const kit::CurveFoot foot = kit::FindClosestPoint(GetCurve(curve), point);
  closest = foot.point;
  parameter = foot.t;
  return true;
}

void CutCurveWithPlane(const krCurve& curve, const Point& planePoint, const Point& planeNormal,
                       krCurvArray& pieces) {
  const kit::Curve& whole = GetCurve(curve);
  const kit::Interval domain = whole.GetDomain();
  std::vector<double> cuts{domain.low};
  // Pieces as short as rounding are none.
  const double margin = 1e-12 * domain.GetLength();
  // The crossings have to come in rising order, since one that isn't beyond the last cut is
  // dropped. On a domain from 0 to 10 the margin is 1e-11, so crossings at 0, 4 and 4 leave the
  // cuts 0, 4 and 10, which make two pieces.
  for (const double t : kit::FindPlaneCrossings(whole, planePoint, planeNormal.Normalized())) {
    if (t > cuts.back() + margin && t < domain.high - margin) cuts.push_back(t);
  }
  cuts.push_back(domain.high);
  for (size_t i = 1; i < cuts.size(); ++i) {
    pieces.AddCurve(
        krCurve(krCurveInt(kit::CutPiece(whole, {cuts[i - 1], cuts[i]}), krCurveSpace::euclidean3d)));
  }
}

bool HasDuplicatedControlPoints(const krCurve& curve, double tolerance) {
  const auto& points = GetCurve(curve).points;
  // Compares neighbours in the list only, so the equal first and last points of a closed curve
  // don't count.
  return std::adjacent_find(points.begin(), points.end(), [&](const auto& a, const auto& b) {
           return (kit::ToPoint(a) - kit::ToPoint(b)).Length() <= tolerance;
         }) != points.end();
}

bool Interpolate(const std::vector<Point>& points, short degree, misc::krAutoPointer<krCurve>& result) {
  return Take(kit::Interpolate(points, degree), result);
}

bool Interpolate(const std::vector<Point>& points, const std::vector<double>& parameters, short degree,
                 misc::krAutoPointer<krCurve>& result) {
  return Take(kit::Interpolate(points, parameters, degree), result);
}

bool InterpolateWithDerivatives(const std::vector<Point>& points, const std::vector<Point>& derivatives,
                                misc::krAutoPointer<krCurve>& result) {
  return Take(kit::InterpolateWithDerivatives(points, kit::GetChordParameters(points), derivatives), result);
}

bool InterpolateWithTangents(const std::vector<Point>& points, const Point& start, const Point& end,
                             misc::krAutoPointer<krCurve>& result) {
  const std::vector<double> parameters = kit::GetChordParameters(points);
  // The parameter covers the whole way in one unit, so the end derivatives have to be as long as
  // the way. Points (0, 0, 0), (3, 4, 0) and (3, 10, 0) give 5 + 6 = 11.
  double length = 0;
  for (size_t i = 1; i < points.size(); ++i) length += (points[i] - points[i - 1]).Length();
  if (points.size() < 2 || start.SquaredLength() == 0 || end.SquaredLength() == 0) return false;
  return InterpolateWithDerivatives(
      points,
      kit::SpreadEndDerivatives(points, parameters, length * start.Normalized(), length * end.Normalized()),
      result);
}

bool RemoveKnots(krCurve& curve, double tolerance, size_t limit) {
  kit::Curve simplified = kit::RemoveKnots(GetCurve(curve), tolerance, limit);
  if (simplified == GetCurve(curve)) return false;
  // Keeps the space model, which Take would replace by euclidean3d.
  curve = krCurve(krCurveInt(std::move(simplified), curve.GetSpaceModel()));
  return true;
}

std::vector<double> FindDeviations(const krCurve& curve, const SampledPath& path, double tolerance) {
  const kit::Curve& fitted = GetCurve(curve);
  if (path.points.size() != fitted.points.size() || path.parameters.size() != path.points.size()) {
    throw misc::krException(0, L"Invalid number of points inside the original path!");
  }
  std::vector<double> deviations;
  for (size_t i = 1; i < path.points.size(); ++i) {
    if ((path.points[i] - path.points[i - 1]).Length() <= tolerance) continue;
    const double start = path.parameters[i - 1], length = path.parameters[i] - start;
    // Between the parameters 2 and 6 it looks at 3, 4 and 5. The path's own points aren't
    // compared.
    for (const double share : {0.25, 0.5, 0.75}) {
      const double t = start + share * length;
      if ((path.evaluate(t) - kit::Evaluate(fitted, t)).Length() > tolerance) deviations.push_back(t);
    }
  }
  return deviations;
}

}  // namespace krCurveUtils
