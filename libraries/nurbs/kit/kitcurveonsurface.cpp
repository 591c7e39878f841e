#include "nurbs/kit/kitcurveonsurface.h"

#include <algorithm>
#include <cmath>

namespace kit {
namespace {

constexpr double kSmallestTolerance = 1e-7;

class Follower {
 public:
  Follower(const Surface& surface, const Curve& curve) : surface_(surface), curve_(curve) {}

  // The longest way between points of the curve on the surface, roughly.
  double GetSize() const {
    cadcam::kr3dBoundingBox<double> box;
    for (const Interval& span : GetSpans(curve_)) {
      for (int i = 0; i < 4; ++i) box.Extend(GetPlace(span.low + 0.25 * i * span.GetLength()));
    }
    box.Extend(GetPlace(curve_.GetDomain().high));
    return box.GetDiagonalLength();
  }

  // Adds the parameters behind the start of a piece.
  void Refine(const Interval& piece, double tolerance, std::vector<double>& parameters) const {
    const double deviation = GetDeviation(piece);
    const int count =
        deviation <= tolerance
            ? 1
            : static_cast<int>(std::clamp(std::ceil(std::sqrt(deviation / tolerance)), 2.0, 16.0));
    const double step = piece.GetLength() / count;
    if (count == 1 || !(piece.low + step > piece.low)) {
      parameters.push_back(piece.high);
      return;
    }
    for (int i = 0; i < count; ++i) {
      Refine({piece.low + i * step, i + 1 == count ? piece.high : piece.low + (i + 1) * step}, tolerance,
             parameters);
    }
  }

  ParameterPoint GetParameters(double t) const {
    const Point p = Evaluate(curve_, t);
    return {surface_.GetDomainU().Clamp(p.x), surface_.GetDomainV().Clamp(p.y)};
  }

 private:
  Point GetPlace(const ParameterPoint& p) const { return Evaluate(surface_, p.x, p.y); }
  Point GetPlace(double t) const { return GetPlace(GetParameters(t)); }

  // How far a piece of the curve is from its chord in the parameter plane, both drawn on the surface.
  double GetDeviation(const Interval& piece) const {
    const ParameterPoint start = GetParameters(piece.low), chord = GetParameters(piece.high) - start;
    // One step of u and one of v may be of different length.
    SurfaceDerivatives derivatives;
    EvaluateDerivatives(surface_, start.x + 0.5 * chord.x, start.y + 0.5 * chord.y, 1, Side::Right,
                        Side::Right, derivatives);
    const double scaleU = derivatives[1][0].SquaredLength(), scaleV = derivatives[0][1].SquaredLength();
    const auto dot = [&](const ParameterPoint& a, const ParameterPoint& b) {
      return scaleU * a.x * b.x + scaleV * a.y * b.y;
    };
    const double squaredLength = dot(chord, chord);
    double deviation = 0;
    for (const double fraction : {0.12, 0.26, 0.38, 0.51, 0.64, 0.77, 0.89}) {
      const ParameterPoint p = GetParameters(piece.low + fraction * piece.GetLength());
      const double share =
          squaredLength > 0 ? std::clamp(dot(p - start, chord) / squaredLength, 0.0, 1.0) : 0;
      deviation = std::max(deviation, (GetPlace(p) - GetPlace(start + share * chord)).Length());
    }
    return deviation;
  }

  const Surface& surface_;
  const Curve& curve_;
};

}  // namespace

Result<std::vector<ParameterPoint>> FollowCurveOnSurface(const Surface& surface, const Curve& curve,
                                                         double tolerance) {
  if (!(tolerance >= kSmallestTolerance)) return {{}, Status::InvalidInput};
  const Follower follower(surface, curve);
  tolerance = std::max(std::min(tolerance, 0.01 * follower.GetSize()), kSmallestTolerance);
  std::vector<double> parameters{curve.GetDomain().low};
  for (const Interval& span : GetSpans(curve)) follower.Refine(span, tolerance, parameters);

  std::vector<ParameterPoint> points;
  for (const double t : parameters) {
    const ParameterPoint point = follower.GetParameters(t);
    if (points.empty() || point != points.back()) points.push_back(point);
  }
  const bool isClosed = points.front() == points.back();
  const Status status = isClosed && points.size() < 4 ? Status::InvalidInput : Status::Success;
  return {std::move(points), status};
}

}  // namespace kit
