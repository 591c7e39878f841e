/*
 * Turns a NURBS curve into simpler forms: points with derivatives, a polyline, or a planar contour
 * of lines and arcs. GetContourData sends a copy flattened to z = 0 through GetPolyline and
 * Flatten to the arc fitter, unless the curve still has its planar geometry. IsSimple judges that
 * contour. Rotate puts a new curve in place of the held one, while range_ keeps the parameter
 * range found at construction.
 */
#include "nurbs/surfaces/krcurvent.h"

#include <algorithm>
#include <cmath>

#include "cadcam/contours/krparallelsegmentseliminator.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kroverloaded.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/planar/krcontourarcfitter.h"
#include "misc/krkrshapedepotexception.h"
#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/surfaces/krgeosinthashcodecalculator.h"

namespace {

using Contour = cadcam::kr2dContour<double>;
using Point2d = cadcam::krTPoint2d<double>;

constexpr double kMaxArcRadius = 1e6;
constexpr double kCornerAngle = 0.36;  // degrees

// A contour of its own, made of copies.
misc::krAutoPointer<Contour> CopyAsContour(const cadcam::kr2dGeometry<double>& geometry) {
  // The parameter arrives as a const reference; decay_t strips that, so the copy is an object of
  // the line's or arc's own type.
  const auto copyElement = [](const auto& element) {
    auto contour = misc::MakeAutoPointer<Contour>();
    contour->AddGeometry(misc::MakeAutoPointer<std::decay_t<decltype(element)>>(element));
    return contour;
  };
  return cadcam::VisitWith(
      geometry, cadcam::krOverloaded{
                    [](const Contour& contour) { return misc::MakeAutoPointer<Contour>(contour); },
                    [&](const cadcam::kr2dLine<double>& line) { return copyElement(line); },
                    [&](const cadcam::kr2dArc<double>& arc) { return copyElement(arc); },
                    [](const cadcam::kr2dGeometry<double>&) -> misc::krAutoPointer<Contour> {
                      throw misc::krException(0, L"GetGeometryFromKrCurve(): Unexpected geometry type");
                    }});
}

// Seen from above: different points only, and closed exactly when the ends lie within the tolerance.
cadcam::kr2dPolyLine<double> Flatten(const std::vector<kit::PolylinePoint>& polyline, double tolerance) {
  std::vector<Point2d> points;
  for (const kit::PolylinePoint& p : polyline) {
    const Point2d point(p.point.x, p.point.y);
    // The squared length of 1e-24 stands for a distance of 1e-12. Points that differ only in
    // height fall together, so a vertical line leaves a single point.
    if (points.empty() || (point - points.back()).SquaredLength() > 1e-24) points.push_back(point);
  }
  // Ends at (0, 0) and (0.004, 0) with a tolerance of 0.01 both become (0, 0). The moved end may
  // then equal the point before it, which would leave a piece without length, so one of the two
  // goes. Three points or fewer stay open, as A, B, A would only run there and back.
  if (points.size() > 3 && (points.back() - points.front()).Length() <= tolerance) {
    points.back() = points.front();
    if (points[points.size() - 2] == points.front()) points.pop_back();
  }
  cadcam::kr2dPolyLine<double> result;
  for (const Point2d& point : points) result.AddPoint(point);
  return result;
}

}  // namespace

krCurvEnt::krCurvEnt(const krCurveInt& curve) : curve_(curve) {
  if (!curve.GetCurve()) throw krKRShapeDepotException(2070);
  range_ = curve.GetCurve()->GetDomain();
}

std::vector<cadcam::krTPoint3d<double>> krCurvEnt::Evaluate(unsigned order, double t, kit::Side side) const {
  // Has to come before the evaluation, which writes order + 1 entries into an array of fixed size.
  if (order > kit::kMaxOrder) throw krKRShapeDepotException(2043);
  if (std::isnan(t)) throw krKRShapeDepotException(2075);
  kit::Point derivatives[kit::kMaxOrder + 1];
  kit::EvaluateDerivatives(*curve_.GetCurve(), t, static_cast<int>(order), side, derivatives);
  return {derivatives, derivatives + order + 1};
}

std::vector<kit::PolylinePoint> krCurvEnt::GetPolyline(double tolerance) const {
  kit::Result<std::vector<kit::PolylinePoint>> polyline = kit::MakePolyline(*curve_.GetCurve(), tolerance);
  if (polyline.status != kit::Status::Success) throw krKRShapeDepotException(2071);
  const auto isSame = [](const kit::PolylinePoint& a, const kit::PolylinePoint& b) {
    const kit::Point gap = a.point - b.point;
    return std::max({std::abs(gap.x), std::abs(gap.y), std::abs(gap.z)}) <= 1e-12;
  };
  std::vector<kit::PolylinePoint>& points = polyline.value;
  // The first point of a run of equal ones stays, and with it its parameter.
  points.erase(std::unique(points.begin(), points.end(), isSame), points.end());
  // The name is a reference into the result, so without the move the whole vector would be copied.
  return std::move(points);
}

misc::krAutoPointer<Contour> krCurvEnt::GetContourData(double tolerance) const {
  // Stored geometry is returned as a copy, whatever the tolerance.
  if (curve_.GetCadCamGeo()) return CopyAsContour(*curve_.GetCadCamGeo());
  kit::Curve flat = *curve_.GetCurve();
  // Flattening comes before the polyline, so that differences in height cost no points. The change
  // is made to a copy; the held curve keeps its z.
  for (cadcam::krControlPoint& p : flat.points) p.z = 0;
  // Half of the tolerance for the polyline and half for the arcs through it.
  const std::vector<kit::PolylinePoint> polyline =
      krCurvEnt(krCurveInt(flat, krCurveSpace::euclidean3d)).GetPolyline(0.5 * tolerance);
  const cadcam::kr2dPolyLine<double> points = Flatten(polyline, tolerance);
  if (points.GetPoints().size() < 2) return {};
  return cadcam::krContourArcFitter::ConvertToContour(points, kMaxArcRadius, 0.5 * tolerance);
}

bool krCurvEnt::IsSimple(double tolerance) const {
  const misc::krAutoPointer<Contour> contour = GetContourData(tolerance);
  if (!contour) return false;
  // Changes the contour in place, which is harmless here because GetContourData returns one that
  // belongs to the caller.
  cadcam::krParallelSegmentsEliminator::Eliminate(*contour, tolerance, false);
  return !cadcam::kr2dSelfIntersectionChecker::HasSelfIntersections(*contour);
}

std::vector<kit::Interval> krCurvEnt::GetG1Segments() const {
  return kit::GetSmoothPieces(*curve_.GetCurve(), kCornerAngle);
}

void krCurvEnt::Rotate(const cadcam::krTPoint3d<double>& axis, const cadcam::krTPoint3d<double>& point,
                       double angle) {
  cadcam::krMatrix<double, 4, 4> matrix;
  matrix.SetRotationAroundAxis(axis.Normalized(), point, angle);
  kit::Curve curve = *curve_.GetCurve();
  kit::TransformPoints(curve.points, matrix);
  // The new curve gets the turned points and the space model, but not the planar geometry, which
  // would still show the old position. The knots don't change, so range_ still fits.
  curve_ = krCurveInt(std::move(curve), curve_.GetSpaceModel());
}

misc::krstring krCurvEnt::GetHashKey() const {
  return krGeosIntHashCodeCalculator::GetCurveKey(curve_);
}
