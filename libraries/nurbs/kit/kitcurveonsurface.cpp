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

  // Adds the parameters behind the start of the first span. Imported curves can have a thousand spans where
  // two points would do: those that are flat together get no points between them.
  void Refine(std::span<const Interval> spans, double tolerance, std::vector<double>& parameters) const {
    if (spans.size() == 1) return Refine(spans[0], tolerance, parameters);
    const Interval piece{spans.front().low, spans.back().high};
    std::vector<double> between;
    for (const Interval& span : spans) {
      between.push_back(0.5 * (span.low + span.high));
      between.push_back(span.high);
    }
    // What lies between these places may be off by the rest.
    const double flat = 0.3 * tolerance, deviation = GetDeviation(piece, between);
    if (deviation <= flat) {
      parameters.push_back(piece.high);
      return;
    }
    const double wanted = std::clamp(std::ceil(std::sqrt(deviation / flat)), 2.0, 16.0);
    const size_t count = std::min(static_cast<size_t>(wanted), spans.size());
    for (size_t i = 0; i < count; ++i) {
      const size_t first = spans.size() * i / count, end = spans.size() * (i + 1) / count;
      Refine(spans.subspan(first, end - first), tolerance, parameters);
    }
  }

  void Refine(const Interval& piece, double tolerance, std::vector<double>& parameters) const {
    std::vector<double> between;
    for (const double fraction : {0.12, 0.26, 0.38, 0.51, 0.64, 0.77, 0.89})
      between.push_back(piece.low + fraction * piece.GetLength());
    const double deviation = GetDeviation(piece, between);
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

  // How far a piece of the curve is from its chord in the parameter plane at these parameters, both drawn on
  // the surface.
  double GetDeviation(const Interval& piece, std::span<const double> between) const {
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
    for (const double t : between) {
      const ParameterPoint p = GetParameters(t);
      const double share =
          squaredLength > 0 ? std::clamp(dot(p - start, chord) / squaredLength, 0.0, 1.0) : 0;
      deviation = std::max(deviation, (GetPlace(p) - GetPlace(start + share * chord)).Length());
    }
    return deviation;
  }

  const Surface& surface_;
  const Curve& curve_;
};

// The spans up to each place where the curve may have a corner.
std::vector<std::vector<Interval>> GetPieces(const Curve& curve) {
  std::vector<std::vector<Interval>> pieces(1);
  for (const Interval& span : GetSpans(curve)) {
    const auto [first, last] = std::equal_range(curve.knots.begin(), curve.knots.end(), span.low);
    if (!pieces.back().empty() && last - first >= curve.degree) pieces.emplace_back();
    pieces.back().push_back(span);
  }
  return pieces;
}

std::vector<ParameterPoint> Follow(const Follower& follower, const Curve& curve, double tolerance) {
  std::vector<double> parameters{curve.GetDomain().low};
  for (const auto& spans : GetPieces(curve)) follower.Refine(spans, tolerance, parameters);
  std::vector<ParameterPoint> points;
  for (const double t : parameters) {
    const ParameterPoint point = follower.GetParameters(t);
    if (points.empty() || point != points.back()) points.push_back(point);
  }
  return points;
}

// Ends of loops in files can be a little apart.
bool IsThereAndBack(const std::vector<ParameterPoint>& points) {
  if (points.size() >= 4) return false;
  double length = 0;
  for (size_t i = 1; i < points.size(); ++i) length += (points[i] - points[i - 1]).Length();
  return (points.back() - points.front()).Length() <= 1e-3 * length;
}

}  // namespace

Result<std::vector<ParameterPoint>> FollowCurveOnSurface(const Surface& surface, const Curve& curve,
                                                         double tolerance) {
  if (!(tolerance >= kSmallestTolerance)) return {{}, Status::InvalidInput};
  const Follower follower(surface, curve);
  tolerance = std::max(std::min(tolerance, 0.01 * follower.GetSize()), kSmallestTolerance);
  std::vector<ParameterPoint> points = Follow(follower, curve, tolerance);
  // A face like a thin lens is narrower than the tolerance.
  while (IsThereAndBack(points) && tolerance > kSmallestTolerance) {
    tolerance = std::max(0.1 * tolerance, kSmallestTolerance);
    points = Follow(follower, curve, tolerance);
  }
  const bool isClosed = points.front() == points.back();
  const Status status = isClosed && points.size() < 4 ? Status::InvalidInput : Status::Success;
  return {std::move(points), status};
}

}  // namespace kit
