/*
 * Converts between places on planar curves and parameters proportional to length. Lines and arcs
 * are computed directly, while polylines and contours are chains of pieces. From parameter to
 * point, krSampledGeometry lists the pieces with their running lengths and finds the right one by
 * binary search. From point to parameter, the chain is walked until a piece holds the point, and
 * the lengths passed are added up. Arcs and chains are measured from the nearer end, so that
 * places close to the end come out as exact as those close to the start.
 */
#include "cadcam/measure/krgeometryevaluator.h"

#include <algorithm>

#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "mathdef/krangles.h"

namespace cadcam::krGeometryEvaluator {
namespace {

using Geometry = kr2dGeometry<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

constexpr double kTolerance = 1e-12;

[[noreturn]] void Throw(const wchar_t* function, const wchar_t* text) {
  throw misc::krException(0, misc::krstring(L"cadcam::krGeometryEvaluator::") + function + L": " + text);
}
[[noreturn]] void ThrowZeroLength(const wchar_t* function) {
  Throw(function, L"Impossible to evaluate zero-length geometry.");
}
[[noreturn]] void ThrowNotOnGeometry(const wchar_t* function) {
  Throw(function, L"Point is not on the given geometry.");
}

bool IsParameter(double t) {
  return mathdef::is_within(t, 0, 1, true, true, kTolerance);
}

// Weighting both ends gives exactly the start at 0 and exactly the end at 1, which start + (end -
// start) * t would not promise.
Point Interpolate(const Point& start, const Point& end, double t) {
  return end * t + start * (1 - t);
}

// Adds to p the change of its offset d from the center. With sine 0 and cosine 1 that change is
// zero and p comes back unchanged, where center + d could be off by rounding.
Point Turn(const Point& p, const Point& center, double degrees) {
  double sine, cosine;
  mathdef::FastSinCos(degrees * mathdef::kDegToRad, sine, cosine);
  const Point d = p - center;
  return Point(cosine * d.x - sine * d.y, cosine * d.y + sine * d.x) - d + p;
}

// The length from one end of a chain of pieces up to the first place that holds the point; get(i) gives a
// piece.
template <class GetPiece>
double GetLengthToPoint(size_t count, const GetPiece& get, const Point& p, bool isFromEnd,
                        const wchar_t* function) {
  double length = 0;
  for (size_t i = 0; i < count; ++i) {
    const auto& piece = get(isFromEnd ? count - 1 - i : i);
    const double own = piece.GetLength();
    if (krMinSquaredDistance::IsPointOnGeometry(piece, p, kTolerance)) {
      // The evaluator for a kr2dGeometry raises for a curve of no length, so such a piece has to
      // answer before it is asked.
      if (own == 0) return length;
      const double t = GetParameterFromPoint(piece, p);
      // Seen from the end, the part already passed is the one behind the point: a piece of length
      // 4 with the point at 0.75 adds 1.
      return length + own * (isFromEnd ? 1 - t : t);
    }
    length += own;
  }
  ThrowNotOnGeometry(function);
}

// Small lengths are the exact ones: the second half is measured from the end.
template <class GetPiece>
double GetChainParameter(size_t count, double length, const GetPiece& get, const Point& p,
                         const wchar_t* function) {
  const double t = GetLengthToPoint(count, get, p, false, function) / length;
  // With pieces of 1 and 3 and a point 1 before the end, the first walk gives 3 / 4, so a second
  // one from the end gives 1 - 1 / 4.
  return t < 0.5 ? t : 1 - GetLengthToPoint(count, get, p, true, function) / length;
}

}  // namespace

Point GetPointFromParameter(const Line& line, double t) {
  if (!IsParameter(t) && line.GetLength() == 0) ThrowZeroLength(L"GetPointFromParameter");
  return Interpolate(line.GetStartPoint(), line.GetEndPoint(), t);
}

Point GetPointFromParameter(const Arc& arc, double t) {
  if (!IsParameter(t) && arc.GetLength() == 0) ThrowZeroLength(L"GetPointFromParameter");
  if (t == 0) return arc.GetStartPoint();
  if (t == 1) return arc.GetEndPoint();
  const double sweep = arc.GetSweepAngle();
  // With a sweep of 90 degrees, 0.75 turns the end back by 22.5 and 1.5 turns it on by 45.
  return t < 0.5 ? Turn(arc.GetStartPoint(), arc.GetCenter(), sweep * t)
                 : Turn(arc.GetEndPoint(), arc.GetCenter(), -(sweep * (1 - t)));
}

Point GetPointFromParameter(const Geometry& geometry, double t) {
  if (geometry.GetLength() == 0) ThrowZeroLength(L"GetPointFromParameter");
  if (t == 0) return geometry.GetStartPoint();
  if (t == 1) return geometry.GetEndPoint();
  // Polylines and contours get their list of pieces built anew on each call, so a caller with many
  // parameters should keep a krSampledGeometry.
  return VisitWith(
      geometry,
      krOverloaded{
          [&](const Line& line) { return GetPointFromParameter(line, t); },
          [&](const Arc& arc) { return GetPointFromParameter(arc, t); },
          [&](const PolyLine& line) { return krSampledGeometry(line).GetPointFromParameter(t); },
          [&](const Contour& contour) { return krSampledGeometry(contour).GetPointFromParameter(t); },
          [](const kr2dPoint<double>& point) -> Point { return point; },
      });
}

void krSampledGeometry::AddPiece(decltype(Piece::curve) curve, double length) {
  // Each piece starts where the last one ended, which the binary search relies on. Pieces of no
  // length are dropped, as a position within them would divide by zero.
  if (length > 0) pieces_.push_back({curve, GetLength(), GetLength() + length});
}

void krSampledGeometry::Add(const Geometry& geometry) {
  VisitWith(geometry, krOverloaded{
                          [&](const Line& line) { AddPiece(&line, line.GetLength()); },
                          [&](const Arc& arc) { AddPiece(&arc, arc.GetLength()); },
                          [&](const PolyLine& polyline) {
                            const std::vector<Point>& points = polyline.GetPoints();
                            for (size_t i = 1; i < points.size(); ++i) {
                              // Stores the address of the segment's first point and later reads
                              // the second one right behind it, so the vector must neither move
                              // nor go away while the samples are in use.
                              AddPiece(&points[i - 1], Distance(points[i - 1], points[i]));
                            }
                          },
                          [&](const Contour& contour) {
                            for (const Contour::Element& element : contour.GetElements()) Add(*element);
                          },
                          [](const kr2dPoint<double>&) {},
                      });
}

Point krSampledGeometry::GetPointFromParameter(double t) const {
  if (pieces_.empty()) ThrowZeroLength(L"GetPointFromParameter");
  if (!IsParameter(t)) Throw(L"GetPointFromParameter", L"Param should be within [0, 1] range");
  // At a joint the first half of the curve ends its piece and the second half starts one.
  const double length = t * GetLength();
  // With pieces of 3 and 1, t = 0.75 gives the length 3. No piece starts beyond that, and the step
  // back lands on the second piece at local position 0.
  auto piece = t < 0.5 ? std::lower_bound(
                             pieces_.begin(), pieces_.end(), length - kTolerance,
                             [](const Piece& piece, double at) { return piece.end < at; })
                       : std::upper_bound(
                             pieces_.begin(), pieces_.end(), length + kTolerance,
                             [](double at, const Piece& piece) { return at < piece.start; });
  // The first piece starts at 0, so the search never stops on it and there is always a piece to
  // step back to.
  if (t >= 0.5) --piece;
  const double local = std::clamp((length - piece->start) / (piece->end - piece->start), 0.0, 1.0);
  if (const auto* point = std::get_if<const Point*>(&piece->curve)) {
    return Interpolate((*point)[0], (*point)[1], local);
  }
  if (const auto* arc = std::get_if<const Arc*>(&piece->curve)) {
    return krGeometryEvaluator::GetPointFromParameter(**arc, local);
  }
  return krGeometryEvaluator::GetPointFromParameter(*std::get<const Line*>(piece->curve), local);
}

double GetParameterFromPoint(const Line& line, const Point& p) {
  if (!krMinSquaredDistance::IsPointOnGeometry(line, p, kTolerance)) {
    ThrowNotOnGeometry(L"GetParameterFromPointTemplate");
  }
  return std::clamp(GetProjectionPointParameter(line, p), 0.0, 1.0);
}

double GetParameterFromPoint(const Arc& arc, const Point& p) {
  if (!krMinSquaredDistance::IsPointOnGeometry(arc, p, kTolerance)) {
    ThrowNotOnGeometry(L"GetParameterFromPointTemplate");
  }
  const double t = GetProjectionPointParameter(arc, p);
  if (t <= 1) return t;
  // The point lies a rounding error beyond one of the ends: the nearer one.
  const double turn = 360 / std::abs(arc.GetSweepAngle());
  // For a sweep of 90 degrees the whole turn is 4. A t of 1.0000001 is just past the end and gives
  // 1; 3.9999999 is just before the start and gives 0.
  return t - 1 <= turn - t ? 1 : 0;
}

double GetParameterFromPoint(const Geometry& geometry, const Point& p) {
  const double length = geometry.GetLength();
  if (length == 0) ThrowZeroLength(L"GetParameterFromPoint");
  double t;
  // On a closed curve this gives 0 for the joint, since the start is compared first.
  if (IsStartOrEndPoint(geometry, p, t)) return t;
  return VisitWith(geometry, krOverloaded{
                                 [&](const Line& line) { return GetParameterFromPoint(line, p); },
                                 [&](const Arc& arc) { return GetParameterFromPoint(arc, p); },
                                 [&](const PolyLine& polyline) {
                                   const std::vector<Point>& points = polyline.GetPoints();
                                   // The length is not 0 here, so there are at least two points
                                   // and the subtraction can't wrap.
                                   return GetChainParameter(
                                       points.size() - 1, length,
                                       [&](size_t i) { return Line(points[i], points[i + 1]); }, p,
                                       L"GetPolyLengthFromStartOrEndToPointTemplate");
                                 },
                                 [&](const Contour& contour) {
                                   return GetChainParameter(
                                       contour.GetElements().size(), length,
                                       [&](size_t i) -> const Geometry& { return *contour.GetElements()[i]; },
                                       p, L"GetContourLengthFromStartToPointTemplate");
                                 },
                                 [](const kr2dPoint<double>&) { return 0.0; },
                             });
}

bool IsStartOrEndPoint(const Geometry& geometry, const Point& p, double& t) {
  const bool isStart = p == geometry.GetStartPoint();
  if (!isStart && p != geometry.GetEndPoint()) return false;
  t = isStart ? 0 : 1;
  return true;
}

double GetProjectionPointParameter(const Line& line, const Point& p) {
  return GetProjectionParameter(line.GetStartPoint(), line.GetEndPoint(), p);
}

Point GetProjectionPoint(const Line& line, const Point& p) {
  const Point start = line.GetStartPoint();
  return start + (line.GetEndPoint() - start) * GetProjectionPointParameter(line, p);
}

double GetProjectionPointParameter(const Arc& arc, const Point& p) {
  if (arc.GetLength() == 0) ThrowZeroLength(L"GetProjectionPointParameter");
  double t;
  // Rounding could put the start a hair before itself and so almost a full turn away; exact ends
  // are therefore matched first.
  if (IsStartOrEndPoint(arc, p, t)) return t;
  const double from = mathdef::GetPolarAngleDeg(arc.GetStartPoint() - arc.GetCenter());
  double turn = mathdef::GetPolarAngleDeg(p - arc.GetCenter()) - from;
  // Degrees count in the direction of travel. Clockwise from 90 to 0, a point at 45 gives -45,
  // flipped to 45, hence 0.5; one at 135 gives -45 after the flip, then 315, hence 3.5.
  if (arc.IsClockwise()) turn = -turn;
  if (turn < 0) turn += 360;
  return turn / std::abs(arc.GetSweepAngle());
}

}  // namespace cadcam::krGeometryEvaluator
