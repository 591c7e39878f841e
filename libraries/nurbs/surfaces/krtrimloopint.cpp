/*
 * Keeps the curve of a loop with its box, and on demand a polygon that follows the curve on a
 * surface. The curve can be set once. EnsurePolygon has to come before the getters that read the
 * polygon, its direction, its extent or the location of a point.
 */
#include "nurbs/surfaces/krtrimloopint.h"

#include <algorithm>
#include <cmath>

#include "misc/krkrshapedepotexception.h"

krTrimLoopInt::krTrimLoopInt(const krCurveInt& curve) {
  const krCurveSpace space = curve.GetSpaceModel();
  if (space != krCurveSpace::parameterUV && space != krCurveSpace::nativeSpace) {
    throw krKRShapeDepotException(2096);
  }
  SetParameterSpaceLoop(curve);
}

const krCurveInt& krTrimLoopInt::GetCurve() const {
  if (!curve_.GetCurve()) throw misc::krException(0, L"No curve setup yet");
  return curve_;
}

// A curve object without content is accepted and leaves the box empty; a real curve can then still
// be set.
void krTrimLoopInt::SetParameterSpaceLoop(const krCurveInt& curve) {
  if (curve_.GetCurve()) throw misc::krException(0, L"Shouldn't replace parameterspaceloop");
  curve_ = curve;
  if (!curve.GetCurve()) return;
  // Control points carry their coordinates multiplied by the weight: x = 3 with weight 2 stands
  // for 1.5.
  for (const cadcam::krControlPoint& p : curve.GetCurve()->points)
    box_.Extend({p.x / p.weight, p.y / p.weight});
}

krTrimLoopInt::Polygon krTrimLoopInt::ComputePolygon(const kit::Surface& surface, double tolerance) const {
  // A loop without a curve fails inside this block as well, so it also ends up as 2150.
  try {
    kit::Result<Polygon> polygon = kit::FollowCurveOnSurface(surface, *GetCurve().GetCurve(), tolerance);
    if (polygon.status != kit::Status::Success) throw krKRShapeDepotException(2086);
    Polygon& points = polygon.value;
    const kit::ParameterPoint gap = points.back() - points.front();
    // Makes the last point exactly equal to the first. An end within 1e-12 of the start is
    // replaced, while a wider gap gets one more edge.
    if (std::max(std::abs(gap.x), std::abs(gap.y)) < 1e-12) points.pop_back();
    points.push_back(points.front());
    return std::move(points);
  } catch (const misc::krException& exception) {
    throw krKRShapeDepotException(2150, &exception);
  }
}

void krTrimLoopInt::EnsurePolygon(const kit::Surface& surface, double tolerance) {
  // The surface isn't compared: before asking for the polygon on another one, call ResetPolygon.
  if (polygon_ && std::abs(tolerance - polygon_->tolerance) < 1e-5) return;
  cadcam::kr2dPolyLine<double> polyline;
  Polygon& points = polyline.GetPoints();
  points = ComputePolygon(surface, tolerance);
  double area = 0;
  cadcam::kr2dBoundingBox<double> box;
  for (size_t i = 1; i < points.size(); ++i) {
    // Adds up twice the signed area, as triangles from the first point. (0,0), (1,0), (1,1) give
    // 1, which is counterclockwise; a negative sum means clockwise.
    area += (points[i - 1] - points[0]).Cross(points[i] - points[0]);
    box.Extend(points[i]);
  }
  // Has to be built before the points are moved out of the polyline below.
  cadcam::krPointLocator locator(polyline);
  polygon_ = misc::MakeAutoPointer<const Kept>(
      Kept{std::move(points), tolerance, area < 0, box, std::move(locator)});
}

void krTrimLoopInt::TrimToSurfaceBounds(const kit::Surface& surface, double tolerance) {
  const kit::Interval u = surface.GetDomainU(), v = surface.GetDomainV();
  krCurveInt curve = GetCurve();
  curve.Trim({{u.low, v.low}, {u.high, v.high}}, tolerance);
  krTrimLoopInt trimmed(curve);
  // The polygon is made anew with the tolerance it had, not with the one for cutting.
  if (polygon_) trimmed.EnsurePolygon(surface, polygon_->tolerance);
  *this = trimmed;
}

const krTrimLoopInt::Kept& krTrimLoopInt::GetKept() const {
  if (!polygon_) throw misc::krException(0, L"No permanent polygon computed for this trim loop");
  return *polygon_;
}
