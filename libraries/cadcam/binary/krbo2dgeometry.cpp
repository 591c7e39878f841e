/*
 * Puts planar curves into the stream as a 32-bit type code followed by the values of the curve;
 * the elements of a contour are written as complete records by the same operator. A geometry is
 * visited twice, first to learn whether the visitor knows its class and then to write it. Curves
 * of other classes go to HandleBezier before a byte of them is written, so a subclass decides on
 * their whole record.
 */
#include "cadcam/binary/krbo2dgeometry.h"

#include "cadcam/binary/krgeometrycodes.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krvisitwith.h"

namespace cadcam {

krBO2dGeometry& krBO2dGeometry::operator<<(const krTPoint2d<double>& point) {
  basic_.WriteAll(static_cast<uint32_t>(krGeometryCode::Point), point.x, point.y);
  return *this;
}

void krBO2dGeometry::HandleBezier(const kr2dGeometry<double>&) {
  throw misc::krException(0, L"Please setup a valid Bezier object.");
}

void krBO2dGeometry::WriteBezier(const std::vector<krTPoint2d<double>>& points) {
  // Has to come before the subtraction below, which would turn a count of 0 into a degree of
  // 4294967295.
  if (points.empty()) throw misc::krException(0, L"A Bezier curve without points");
  // The degree is stored, not the count: four points give 3, and then each point follows with a
  // Point code of its own.
  basic_.WriteAll(static_cast<uint32_t>(krGeometryCode::Bezier), static_cast<uint32_t>(points.size() - 1));
  for (const auto& point : points) *this << point;
}

krBO2dGeometry& krBO2dGeometry::operator<<(const kr2dGeometry<double>& geometry) {
  // Stays false when AcceptVisitor calls no operation, which is how a host's own class shows
  // itself.
  bool isOurs = false;
  kr2dGeometryConstVisitorParam<double> visitor([&](const auto&) { isOurs = true; });
  geometry.AcceptVisitor(visitor);
  if (!isOurs) {
    HandleBezier(geometry);
    return *this;
  }
  const auto writeCode = [&](krGeometryCode code) { basic_.Write(static_cast<uint32_t>(code)); };
  VisitWith(
      geometry,
      krOverloaded{[&](const kr2dPoint<double>& point) { *this << krTPoint2d<double>(point.x, point.y); },
                   [&](const kr2dLine<double>& line) {
                     writeCode(krGeometryCode::Line);
                     *this << line.GetStartPoint() << line.GetEndPoint();
                   },
                   [&](const kr2dArc<double>& arc) {
                     writeCode(krGeometryCode::Arc);
                     *this << arc.GetCenter();
                     basic_.WriteAll(arc.GetRadius(), arc.GetStartAngle(), arc.GetSweepAngle());
                     *this << arc.GetStartPoint() << arc.GetEndPoint();
                   },
                   [&](const kr2dPolyLine<double>& polyline) {
                     writeCode(krGeometryCode::PolyLine);
                     basic_.Write<uint64_t>(polyline.GetPoints().size());
                     for (const auto& point : polyline.GetPoints()) *this << point;
                   },
                   [&](const kr2dContour<double>& contour) {
                     writeCode(krGeometryCode::Contour);
                     basic_.Write<uint64_t>(contour.GetElements().size());
                     // Going through the operator again lets contours nest and takes a host's
                     // curves inside a contour to HandleBezier too.
                     for (const auto& element : contour.GetElements()) *this << *element;
                   }});
  return *this;
}

}  // namespace cadcam
