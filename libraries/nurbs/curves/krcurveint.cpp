/*
 * Builds curves, answers questions about them and changes them, leaving the mathematics to the kit
 * functions. Constructors convert their input to a kit::Curve and end in the one that takes such a
 * curve, which checks it and stores it through SetCurve. Readers get the stored curve from
 * GetChecked, which raises for an empty one. Changes compute a whole new curve and hand it to
 * SetCurve, so copies that share the old one don't notice.
 */
#include "nurbs/curves/krcurveint.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "misc/krkrshapedepotexception.h"
#include "nurbs/curves/controlpoints.h"
#include "nurbs/kit/kitloopcutter.h"

using cadcam::krControlPoint;

namespace {

// The sum is signed so that a negative degree can't wrap round. Four points of degree 3 need 4 + 3
// + 1 = 8 knots.
void CheckCounts(size_t points, size_t knots, short degree) {
  if (points == 0) throw krKRShapeDepotException(2090);
  if (knots == 0) throw krKRShapeDepotException(2091);
  if (static_cast<ptrdiff_t>(points) + degree + 1 != static_cast<ptrdiff_t>(knots)) {
    throw krKRShapeDepotException(2062);
  }
}

// The conversion also gets the index of the point, which lets the weighted variant look up the
// matching weight.
template <class SourcePoint, class Function>
kit::Curve MakeCurve(const std::vector<SourcePoint>& points, short degree, const std::vector<double>& knots,
                     Function&& convert) {
  CheckCounts(points.size(), knots.size(), degree);
  kit::Curve curve{degree, {}, knots};
  curve.points.reserve(points.size());
  for (size_t i = 0; i < points.size(); ++i) curve.points.push_back(convert(points[i], i));
  return curve;
}

template <class SourcePoint, class Function>
kit::Curve MakeWeightedCurve(const std::vector<SourcePoint>& points, const std::vector<double>& weights,
                             short degree, const std::vector<double>& knots, Function&& convert) {
  // Counts are checked here too, although MakeCurve repeats it, so that 2090, 2091 and 2062 take
  // precedence over 2082. The weights must be compared before MakeCurve runs, since the conversion
  // indexes them without a check.
  CheckCounts(points.size(), knots.size(), degree);
  if (weights.size() != points.size()) throw krKRShapeDepotException(2082);
  return MakeCurve(points, degree, knots,
                   [&](const SourcePoint& p, size_t i) { return Weigh(convert(p), weights[i]); });
}

}  // namespace

krCurveInt::krCurveInt(const std::vector<cadcam::krTPoint3d<double>>& points,
                       const std::vector<double>& weights, short degree, const std::vector<double>& knots)
    : krCurveInt(MakeWeightedCurve(points, weights, degree, knots, [](const auto& p) { return p; }),
                 krCurveSpace::euclidean3d) {}

krCurveInt::krCurveInt(const std::vector<cadcam::krPointUV>& points, const std::vector<double>& weights,
                       short degree, const std::vector<double>& knots)
    : krCurveInt(MakeWeightedCurve(points, weights, degree, knots,
                                   [](const cadcam::krPointUV& p) { return kit::Point(p.u, p.v, 0); }),
                 krCurveSpace::parameterUV) {}

krCurveInt::krCurveInt(const std::vector<krControlPoint>& points, short degree,
                       const std::vector<double>& knots, krCurveSpace space, const Geometry& geometry)
    : krCurveInt(MakeCurve(points, degree, knots, [](const auto& p, size_t) { return LimitWeight(p); }),
                 space) {
  // Must follow the delegated constructor, because SetCurve in there clears the geometry.
  geometry_ = geometry;
}

krCurveInt::krCurveInt(const std::vector<cadcam::krUVControlPoint>& points, short degree,
                       const std::vector<double>& knots)
    : krCurveInt(MakeCurve(points, degree, knots,
                           [](const auto& p, size_t) { return LimitWeight({p.u, p.v, 0, p.weight}); }),
                 krCurveSpace::parameterUV) {}

krCurveInt::krCurveInt(kit::Curve curve, krCurveSpace space) : space_(space) {
  const auto hasNoZ = [](const krControlPoint& p) { return p.z == kNoZ; };
  // Has to be found out before the loop below overwrites the markers. If just some points carry
  // the marker, the flag stays false and those points keep z = 0 for good.
  hasNoZ_ = std::all_of(curve.points.begin(), curve.points.end(), hasNoZ);
  for (krControlPoint& p : curve.points) {
    if (hasNoZ(p)) p.z = 0;
  }
  if (kit::CheckCurve(curve) != kit::Status::Success) throw krKRShapeDepotException(2092);
  SetCurve(std::move(curve));
}

std::vector<krControlPoint> krCurveInt::GetCurveNet() const {
  if (space_ != krCurveSpace::euclidean3d) throw krKRShapeDepotException(2097);
  std::vector<krControlPoint> net = GetChecked().points;
  // Puts the marker back into the copy, so callers get the z they handed in.
  if (hasNoZ_) {
    for (krControlPoint& p : net) p.z = kNoZ;
  }
  return net;
}

std::vector<cadcam::krUVControlPoint> krCurveInt::GetCurveUVNet() const {
  if (space_ != krCurveSpace::parameterUV && space_ != krCurveSpace::nativeSpace) {
    throw krKRShapeDepotException(2097);
  }
  std::vector<cadcam::krUVControlPoint> net;
  for (const krControlPoint& p : GetChecked().points) net.push_back({p.x, p.y, p.weight});
  return net;
}

bool krCurveInt::EvaluatePoint(double t, cadcam::krTPoint3d<double>& point) const {
  const kit::Curve& curve = GetChecked();
  if (std::isnan(t)) return false;
  point = kit::Evaluate(curve, t);
  return true;
}

bool krCurveInt::EvaluateTangent(double t, bool normalise, cadcam::krTPoint3d<double>& tangent) const {
  const kit::Curve& curve = GetChecked();
  if (std::isnan(t)) return false;
  // Entry 0 is the point and entry 1 the first derivative.
  kit::Point derivatives[kit::kMaxOrder + 1];
  kit::EvaluateDerivatives(curve, t, 1, kit::Side::Right, derivatives);
  tangent = derivatives[1];
  if (!normalise) return true;
  // A zero vector has no direction to normalise; the output has been written by then all the same.
  if (tangent.SquaredLength() == 0) return false;
  tangent.Normalize();
  return true;
}

bool krCurveInt::IsClosed() const {
  return kit::IsClosed(GetChecked());
}

bool krCurveInt::IsPeriodic() const {
  const kit::Curve& curve = GetChecked();
  const kit::Interval domain = curve.GetDomain();
  kit::Point start[kit::kMaxOrder + 1], end[kit::kMaxOrder + 1];
  // Each end is approached from inside the domain.
  kit::EvaluateDerivatives(curve, domain.low, 1, kit::Side::Right, start);
  kit::EvaluateDerivatives(curve, domain.high, 1, kit::Side::Left, end);
  if ((end[0] - start[0]).Length() > 1e-12) return false;
  // Smooth within one degree.
  const double lengths = start[1].Length() * end[1].Length();
  // Just the directions count, so speeds may differ: the cosine of the angle must reach about
  // 0.99985. Without the test for lengths above 0, a vanishing derivative would pass as 0 >= 0.
  return lengths > 0 && start[1].Dot(end[1]) >= lengths * std::cos(std::numbers::pi / 180);
}

bool krCurveInt::IsRational() const {
  return kit::IsRational(GetChecked());
}

double krCurveInt::Length() const {
  return kit::GetLength(GetChecked());
}

void krCurveInt::Reverse() {
  SetCurve(kit::Reverse(GetChecked()));
}

void krCurveInt::Trim(double first, double last) {
  const kit::Curve& curve = GetChecked();
  const kit::Interval domain = curve.GetDomain();
  const double margin = 1e-6 * domain.GetLength();
  // Fails where the margin is lost in rounding: at a domain from 1e12 to 1e12 + 1 it is 1e-6, far
  // less than the distance between neighbouring doubles there. The negated form also catches NaN.
  if (!(domain.low + margin > domain.low && domain.high - margin < domain.high)) {
    throw misc::krException(0, L"Trimming a curve that is smaller than treshold is not possible.");
  }
  if (std::isnan(first)) throw misc::krException(0, L"krCurveInt::Trim trim start failed.");
  // For a domain from 0 to 10 the margin is 0.00001. A first of 0.000005 keeps the start at 0, and
  // a last of 12 keeps the end at 10.
  const auto isInside = [&](double t) { return t > domain.low + margin && t < domain.high - margin; };
  kit::Interval piece = domain;
  if (isInside(first)) piece.low = first;
  if (isInside(last)) piece.high = last;
  if (std::isnan(last) || piece.low >= piece.high)
    throw misc::krException(0, L"krCurveInt::Trim trim end failed.");
  // SetCurve takes its argument by value, so the curve is copied before the one that the reference
  // points to is released. The geometry goes even if the piece is the whole domain.
  SetCurve(piece == domain ? curve : kit::CutPiece(curve, piece));
}

void krCurveInt::Trim(const cadcam::kr2dBoundingBox<double>& box, double tolerance) {
  kit::Result<kit::Curve> cut = kit::CutLoopToBox(GetChecked(), box, tolerance);
  // Raised before anything is stored, so the curve stays as it was.
  if (cut.status == kit::Status::InvalidInput) throw misc::krException(0, L"Internal error");
  SetCurve(std::move(cut.value));
  // The space is kept, but the curve becomes null and later reads raise 2084.
  if (cut.status != kit::Status::Success) curve_ = {};
}

void krCurveInt::Extend(double distance) {
  const kit::Curve& curve = GetChecked();
  // Returning before SetCurve keeps the planar geometry.
  if (kit::IsClosed(curve)) return;
  kit::Point start[kit::kMaxOrder + 1], end[kit::kMaxOrder + 1];
  kit::EvaluateDerivatives(curve, curve.GetDomain().low, 1, kit::Side::Right, start);
  kit::EvaluateDerivatives(curve, curve.GetDomain().high, 1, kit::Side::Left, end);
  // All three pieces run the same way: the first line ends at the start of the curve, the last
  // begins at its end.
  const kit::Curve pieces[] = {kit::MakeLine(start[0] - distance * start[1].Normalized(), start[0]), curve,
                               kit::MakeLine(end[0], end[0] + distance * end[1].Normalized())};
  // The parameters of the curve stay what they were; the first piece is 1 long.
  const double firstParameter = curve.GetDomain().low - 1;
  // With a domain from 2 to 5, firstParameter is 1: the first line takes 1 to 2 and the curve
  // keeps 2 to 5.
  SetCurve(kit::ChangeParameter(kit::Join(pieces).value, 1, firstParameter));
}

krCurveInt krCurveInt::Join(const std::vector<krCurveInt>& curves, bool isRing) {
  if (curves.empty()) throw krKRShapeDepotException(2084);
  krCurveInt result = curves.front();
  // This copy still has its planar geometry, which joining would drop. A single curve for a ring
  // goes on to kit::Join.
  if (curves.size() == 1 && !isRing) return result;
  std::vector<kit::Curve> pieces;
  pieces.reserve(curves.size());
  for (const krCurveInt& curve : curves) {
    // The space is compared first, so a default-constructed curve after one in space raises 2094,
    // not 2084.
    if (curve.space_ != result.space_) throw krKRShapeDepotException(2094);
    pieces.push_back(curve.GetChecked());
    // One curve with real z values is enough for the result to report z everywhere.
    result.hasNoZ_ = result.hasNoZ_ && curve.hasNoZ_;
  }
  kit::Result<kit::Curve> joined = kit::Join(pieces, isRing);
  if (joined.status != kit::Status::Success) throw krKRShapeDepotException(2093);
  result.SetCurve(std::move(joined.value));
  return result;
}

// The reference holds until SetCurve or an assignment replaces the curve.
const kit::Curve& krCurveInt::GetChecked() const {
  if (!curve_) throw krKRShapeDepotException(2084);
  return *curve_;
}

void krCurveInt::SetCurve(kit::Curve curve) {
  // Allocates a new curve instead of writing into the shared one. Space and hasNoZ_ stay, so
  // callers that need other values set them themselves.
  curve_ = misc::MakeAutoPointer<const kit::Curve>(std::move(curve));
  geometry_ = {};
}
