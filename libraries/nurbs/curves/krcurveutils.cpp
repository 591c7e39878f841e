#include "nurbs/curves/krcurveutils.h"

#include <algorithm>
#include <cmath>

#include "platform/nurbskit/kitcurvesearch.h"
#include "platform/nurbskit/kitfit.h"

namespace krCurveUtils {
namespace {

const kit::Curve& GetCurve(const krCurve& curve) {
  curve.GetDegree();  // raises for an empty curve
  return *curve.GetInt().GetCurve();
}

}  // namespace

bool ClosestPointToCurve(const krCurve& curve, const Point& point, Point& closest, double& parameter) {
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
  return std::adjacent_find(points.begin(), points.end(), [&](const auto& a, const auto& b) {
           return (kit::ToPoint(a) - kit::ToPoint(b)).Length() <= tolerance;
         }) != points.end();
}

bool Interpolate(const std::vector<Point>& points, short degree, misc::krAutoPointer<krCurve>& result) {
  kit::Result<kit::Curve> curve = kit::Interpolate(points, degree);
  if (curve.status != kit::Status::Success) return false;
  result = misc::MakeAutoPointer<krCurve>(krCurveInt(std::move(curve.value), krCurveSpace::euclidean3d));
  return true;
}

}  // namespace krCurveUtils
