// Points of planar curves by a parameter, and back.
//
// The parameter runs from 0 at the start of a curve to 1 at its end, in proportion to the length. A curve of
// no length raises, and so does a parameter beyond 0 or 1 by more than 1e-12, where nothing else is said.
#pragma once

#include <variant>
#include <vector>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::krGeometryEvaluator {

using Point = krTPoint2d<double>;

// Lines and arcs go on beyond their ends. Those without a length raise only there, but always as a
// kr2dGeometry.
KR_EXPORT Point GetPointFromParameter(const kr2dLine<double>& line, double t);
KR_EXPORT Point GetPointFromParameter(const kr2dArc<double>& arc, double t);
KR_EXPORT Point GetPointFromParameter(const kr2dGeometry<double>& geometry, double t);

// The same for many points of one contour or polyline, which must not change meanwhile.
class KR_EXPORT krSampledGeometry {
 public:
  explicit krSampledGeometry(const kr2dContour<double>& contour) { Add(contour); }
  explicit krSampledGeometry(const kr2dPolyLine<double>& polyline) { Add(polyline); }

  double GetLength() const { return pieces_.empty() ? 0 : pieces_.back().end; }
  Point GetPointFromParameter(double t) const;

 private:
  // A line, an arc, or the first point of a polyline's segment; it reaches from one length to another.
  struct Piece {
    std::variant<const kr2dLine<double>*, const kr2dArc<double>*, const Point*> curve;
    double start, end;
  };
  void Add(const kr2dGeometry<double>& geometry);
  void AddPiece(decltype(Piece::curve) curve, double length);

  std::vector<Piece> pieces_;  // none without a length
};

// The parameter of a point that lies on the curve within 1e-12, or within 1e-12 of the point's coordinates;
// others raise. It lies in [0, 1]. Where the curve passes the point more than once, the first passage counts,
// or the last if the first lies in the second half.
KR_EXPORT double GetParameterFromPoint(const kr2dGeometry<double>& geometry, const Point& p);
// A line of no length gives 0.
KR_EXPORT double GetParameterFromPoint(const kr2dLine<double>& line, const Point& p);
KR_EXPORT double GetParameterFromPoint(const kr2dArc<double>& arc, const Point& p);

// Whether the point equals an end exactly; t is 0 or 1 then, and unchanged otherwise.
KR_EXPORT bool IsStartOrEndPoint(const kr2dGeometry<double>& geometry, const Point& p, double& t);

// The foot of a point on the infinite line from a to b, as a parameter without limits; 0 when they are equal.
inline double GetProjectionParameter(const Point& a, const Point& b, const Point& p) {
  const Point direction = b - a;
  const double squaredLength = direction.SquaredLength();
  return squaredLength == 0 ? 0 : (p - a).Dot(direction) / squaredLength;
}
KR_EXPORT double GetProjectionPointParameter(const kr2dLine<double>& line, const Point& p);
KR_EXPORT Point GetProjectionPoint(const kr2dLine<double>& line, const Point& p);
// The direction of a point from the arc's center, as a parameter that runs on beyond the arc's end through
// the whole turn.
KR_EXPORT double GetProjectionPointParameter(const kr2dArc<double>& arc, const Point& p);

}  // namespace cadcam::krGeometryEvaluator
