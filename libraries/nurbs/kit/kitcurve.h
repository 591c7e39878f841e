// NURBS curves as plain data, and the functions that evaluate, cut and join them.
//
// A curve runs over its domain, which for an unclamped knot vector is shorter than the vector. Parameters
// outside it count as its ends. The functions take curves that CheckCurve accepts.
#pragma once

#include <span>
#include <vector>

#include "cadcam/geometry/krcontrolnet.h"
#include "mathdef/krmatrix.h"
#include "nurbs/kit/bsplinebasis.h"

namespace kit {

using Point = cadcam::krTPoint3d<double>;

enum class Status {
  Success = 1000,
  InvalidInput = 1007,
  OutsideOfDomain = 1020,
  NotWithinTolerance = 1021,
  NotConverging = 1022
};

template <class T>
struct Result {
  T value{};
  Status status = Status::Success;
};

// The limits that stored weights are held to.
inline constexpr double kMinWeight = 1e-6, kMaxWeight = 1e12;
// Points closer than this are one point of the model.
inline constexpr double kModelTolerance = 1e-6;

struct Curve {
  int degree = 0;
  std::vector<cadcam::krControlPoint> points;  // as stored: coordinates times weight
  std::vector<double> knots;                   // as given, also unclamped

  BsplineBasis GetBasis() const { return {knots, degree}; }
  Interval GetDomain() const { return GetBasis().GetDomain(); }
  friend bool operator==(const Curve&, const Curve&) = default;
};

inline Point ToPoint(const cadcam::krControlPoint& p) {
  return {p.x / p.weight, p.y / p.weight, p.z / p.weight};
}
inline cadcam::krControlPoint ToControlPoint(const Point& p, double weight = 1) {
  return {p.x * weight, p.y * weight, p.z * weight, weight};
}

// With a positive weight, and no coordinate beyond 1e150, whose square would be infinite.
KR_EXPORT bool IsValidPoint(const cadcam::krControlPoint& point);
// InvalidInput for a degree or numbers of points and knots that don't fit together, for knots that fall or
// leave no domain, and for points that aren't valid.
KR_EXPORT Status CheckCurve(const Curve& curve);

KR_EXPORT Point Evaluate(const Curve& curve, double t);
// The point, then the derivatives up to the order, which is at most 3.
KR_EXPORT void EvaluateDerivatives(const Curve& curve, double t, int order, Side side,
                                   Point (&derivatives)[kMaxOrder + 1]);
KR_EXPORT Point GetStart(const Curve& curve);
KR_EXPORT Point GetEnd(const Curve& curve);

// The stretches between different knots of the domain.
KR_EXPORT std::vector<Interval> GetSpans(const Curve& curve);
KR_EXPORT double GetLength(const Curve& curve);
// That of the lines from control point to control point: no shorter than the curve.
KR_EXPORT double GetPolygonLength(const Curve& curve);
// What a curve in the xy plane surrounds when a straight piece closes it; positive when it runs
// counter-clockwise. Off by a few thousandths where spans bend strongly.
KR_EXPORT double GetLoopArea(const Curve& curve);
// Whether the ends meet within the model tolerance.
KR_EXPORT bool IsClosed(const Curve& curve);
// Whether the weights differ.
KR_EXPORT bool IsRational(const Curve& curve);

// The same curve over more knots: sorted, with every knot of the curve in their range as often as it has it.
// They may leave out the ends of the curve.
KR_EXPORT Curve ChangeKnots(const Curve& curve, std::vector<double> knots);
// The piece over an interval inside the domain, clamped. Its ends keep the parameters.
KR_EXPORT Curve CutPiece(const Curve& curve, const Interval& interval);
KR_EXPORT Curve Reverse(const Curve& curve);
// The same curve with another parameter: t becomes scale * t + shift; the scale is positive.
KR_EXPORT Curve ChangeParameter(const Curve& curve, double scale, double shift);
// The same curve, clamped, with a degree that isn't lower.
KR_EXPORT Curve ElevateDegree(const Curve& curve, int degree);

// One clamped curve through all curves in their order; the parameter starts with the first one's and runs on.
// Ends closer than a thousandth of the shorter curve meet in the first one's end, wider gaps get a straight
// piece. InvalidInput without curves. A ring also joins the last end to the first start.
KR_EXPORT Result<Curve> Join(std::span<const Curve> curves, bool isRing = false);

// Moves, turns or scales control points, and with them the curve or surface.
KR_EXPORT void TransformPoints(std::span<cadcam::krControlPoint> points,
                               const cadcam::krMatrix<double, 4, 4>& matrix);
// All by the same factor, which leaves the curve as it is.
void ScaleWeights(Curve& curve, double factor);

// A straight piece with the parameter from 0 to 1.
KR_EXPORT Curve MakeLine(const Point& start, const Point& end);

}  // namespace kit
