/*
 * Makes NURBS curves from segments, circles, ellipses, their arcs and lists of points. Whatever
 * the input, the data is lifted into space by ToPoint and GetFrame, with z 0 for plane vectors, so
 * that one set of kit functions serves both. The way back is MakeCurve, which raises if the kit
 * failed and otherwise picks the curve's space by the vector type of CS. Angles arrive in radians
 * and are turned into degrees for the kit.
 */
#include "nurbs/curves/krgeos2nurbs.h"

#include <numbers>

#include "nurbs/kit/kitconics.h"

namespace {

// Asks the vector type itself: one without a member z is planar.
template <class Vector>
constexpr bool kIsPlanar = !requires(Vector v) { v.z; };

template <class Vector>
kit::Point ToPoint(const Vector& v) {
  if constexpr (kIsPlanar<Vector>) {
    return {v.x, v.y, 0};
  } else {
    return {v.x, v.y, v.z};
  }
}

template <class CS>
krCurve MakeCurve(kit::Result<kit::Curve> curve) {
  if (curve.status != kit::Status::Success) {
    const misc::krException cause(0, L"Nlib error occurred: 0 - Nlib internal exception.");
    throw misc::krException(2069, L"Cannot build native curve", &cause);
  }
  return krCurve(krCurveInt(std::move(curve.value), kIsPlanar<typename CS::Vector>
                                                        ? krCurveSpace::parameterUV
                                                        : krCurveSpace::euclidean3d));
}

template <class CS>
kit::Frame GetFrame(const CS& system) {
  const kit::Point x = ToPoint(system.GetAxis(0));
  // A single axis is enough in the plane.
  const bool isTurned = kIsPlanar<typename CS::Vector> && system.GetAxisCount() == 1;
  // A single axis is completed by turning it a quarter counterclockwise: (0.6, 0.8) gets (-0.8,
  // 0.6) as its partner.
  return {ToPoint(system.GetOrigin()), x, isTurned ? kit::Point(-x.y, x.x, 0) : ToPoint(system.GetAxis(1))};
}

template <class CS>
krCurve MakeArc(const CS& system, double firstRadius, double secondRadius, double startAngle,
                double sweepAngle) {
  constexpr double kDegrees = 180 / std::numbers::pi;
  const double start = startAngle * kDegrees;
  // The kit takes the end angle, not the sweep: a start of pi / 2 with a sweep of pi runs from 90
  // to 270.
  return MakeCurve<CS>(kit::MakeEllipticArc(GetFrame(system), firstRadius, secondRadius, start,
                                            start + sweepAngle * kDegrees));
}

}  // namespace

template <class T, class CS>
krCurve krGeos2Nurbs<T, CS>::Convert(const geoDef::krTSegment<T, CS>& segment) {
  Vector start, end;
  // Corners count from 1.
  segment.GetCorner(start, 1);
  segment.GetCorner(end, 2);
  // The braces wrap the bare curve in a Result with its default status, so that it can take the
  // same way as the others.
  return MakeCurve<CS>({kit::MakeLine(ToPoint(start), ToPoint(end))});
}

template <class T, class CS>
krCurve krGeos2Nurbs<T, CS>::Convert(const geoDef::krTCircle<T, CS>& circle) {
  const double radius = circle.GetRadius();
  return MakeCurve<CS>(kit::MakeEllipticArc(GetFrame(circle.GetCoordSystem()), radius, radius, 0, 360));
}

template <class T, class CS>
krCurve krGeos2Nurbs<T, CS>::Convert(const geoDef::krTArcCircle<T, CS>& arc) {
  return MakeArc(arc.GetCoordSystem(), arc.GetRadius(), arc.GetRadius(), arc.GetStartAngle(),
                 arc.GetSweepAngle());
}

template <class T, class CS>
krCurve krGeos2Nurbs<T, CS>::Convert(const geoDef::krTEllipse<T, CS>& ellipse) {
  return MakeCurve<CS>(kit::MakeEllipticArc(GetFrame(ellipse.GetCoordSystem()), ellipse.GetFirstRadius(),
                                            ellipse.GetSecondRadius(), 0, 360));
}

template <class T, class CS>
krCurve krGeos2Nurbs<T, CS>::Convert(const geoDef::krTArcEllipse<T, CS>& arc) {
  return MakeArc(arc.GetCoordSystem(), arc.GetFirstRadius(), arc.GetSecondRadius(), arc.GetStartAngle(),
                 arc.GetSweepAngle());
}

template <class T, class CS>
krCurve krGeos2Nurbs<T, CS>::Convert(const std::vector<Vector>& points) {
  // A single point would leave the knots 0, 0, 0, a curve without any length in the parameter.
  if (points.size() < 2) throw misc::krException(0, L"Number of points must be greater than 1 ! ");
  // A curve of degree 1 needs two knots more than points, so the first and last knots are doubled.
  // The 0 here is the extra one at the start: three points give 0, 0, 10, 20, 20.
  kit::Curve curve{1, {}, {0}};
  for (size_t i = 0; i < points.size(); ++i) {
    curve.points.push_back(kit::ToControlPoint(ToPoint(points[i])));
    curve.knots.push_back(10.0 * static_cast<double>(i));
  }
  curve.knots.push_back(curve.knots.back());
  return MakeCurve<CS>({std::move(curve)});
}

template <class T, class CS>
krCurve krGeos2Nurbs<T, CS>::ConvertNonRational(const geoDef::krTArcCircle<T, CS>& arc, const T& tolerance) {
  constexpr double kDegrees = 180 / std::numbers::pi;
  // The factor is a double, so angles given as float are converted in double precision.
  const double start = arc.GetStartAngle() * kDegrees;
  return MakeCurve<CS>(kit::MakePolynomialArc(GetFrame(arc.GetCoordSystem()), arc.GetRadius(), start,
                                              start + arc.GetSweepAngle() * kDegrees, tolerance));
}

// The members are defined in this source file, so only the combinations listed here can be linked.
// A new one also needs its extern line in the header.
template class krGeos2Nurbs<float, geoDef::krTAbstractCoordSystem2d<float>>;
template class krGeos2Nurbs<float, geoDef::krTAbstractCoordSystem3d<float>>;
template class krGeos2Nurbs<double, geoDef::krTAbstractCoordSystem2d<double>>;
template class krGeos2Nurbs<double, geoDef::krTAbstractCoordSystem3d<double>>;
