/*
 * Makes the manager's curve from plain vectors, either by the kit's interpolation or by joining
 * cubic pieces with given derivatives. Both ways first widen the input to 3D points in double
 * precision and end in SetCurve. That is the gate to the stored curve: a failed result raises
 * there, before anything is replaced.
 */
#include "nurbs/curves/krtnurbscurvmanager.h"

#include "nurbs/curves/thrownliberror.h"
#include "platform/nurbskit/kitfit.h"

namespace {

template <class V>
std::vector<kit::Point> ToPoints(const std::vector<V>& vectors) {
  std::vector<kit::Point> points;
  for (const V& v : vectors) {
    kit::Point& point = points.emplace_back(v.x, v.y, 0);
    if constexpr (requires { v.z; }) point.z = v.z;
  }
  return points;
}

// Cubic pieces with common derivatives where they meet; the parameter is the length of the way.
kit::Result<kit::Curve> JoinCubics(const std::vector<kit::Point>& points,
                                   const std::vector<kit::Point>& derivatives) {
  // SetCurve turns this status into an exception, so the caller sees 2069 for lists of different
  // lengths too.
  if (points.size() < 2 || derivatives.size() != points.size()) return {{}, kit::Status::InvalidInput};
  kit::Curve curve{3, {kit::ToControlPoint(points[0])}, std::vector<double>(4, 0)};
  for (size_t i = 1; i < points.size(); ++i) {
    const double length = (points[i] - points[i - 1]).Length();
    // Written as a negation so that a NaN length is refused as well as a zero one.
    if (!(length > 0)) return {{}, kit::Status::InvalidInput};
    // Inner control points lie a third of the piece along the derivatives: from (0, 0, 0) to (6,
    // 0, 0) with derivatives (1, 0, 0) they are at x = 2 and 4. The joints themselves aren't
    // stored. Their double knots make the curve pass them, since their neighbours lie on both
    // sides in proportion to the lengths. So n points give 2n control points and 2n + 4 knots.
    curve.points.push_back(kit::ToControlPoint(points[i - 1] + length / 3 * derivatives[i - 1]));
    curve.points.push_back(kit::ToControlPoint(points[i] - length / 3 * derivatives[i]));
    curve.knots.insert(curve.knots.end(), 2, curve.knots.back() + length);
  }
  curve.points.push_back(kit::ToControlPoint(points.back()));
  curve.knots.insert(curve.knots.end(), 2, curve.knots.back());
  return {std::move(curve)};
}

}  // namespace

template <class V>
void krTNURBSCurvManager<V>::Interpolate(const krSampledPath<V>& path, short degree) {
  const std::vector<double> parameters(path.parameters.begin(), path.parameters.end());
  SetCurve(kit::Interpolate(ToPoints(path.points), parameters, degree));
}

template <class V>
void krTNURBSCurvManager<V>::FitFirstDerivatives(const std::vector<V>& points,
                                                 const std::vector<V>& derivatives) {
  SetCurve(JoinCubics(ToPoints(points), ToPoints(derivatives)));
}

template <class V>
void krTNURBSCurvManager<V>::SetCurve(const kit::Result<kit::Curve>& curve) {
  // The status comes first, as the value is only worth checking after a success.
  if (curve.status != kit::Status::Success || kit::CheckCurve(curve.value) != kit::Status::Success) {
    ThrowNlibError(2069, L"Cannot build native curve");
  }
  curve_ = curve.value;
}

template class krTNURBSCurvManager<mathdef::krTVector2<float>>;
template class krTNURBSCurvManager<mathdef::krTVector2<double>>;
template class krTNURBSCurvManager<mathdef::krTVector3<float>>;
template class krTNURBSCurvManager<mathdef::krTVector3<double>>;
