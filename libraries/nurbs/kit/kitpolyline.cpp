#include "nurbs/kit/kitpolyline.h"

#include <algorithm>
#include <cmath>

namespace kit {
namespace {

double GetDistanceToChord(const Point& p, const Point& start, const Point& chord, double squaredLength) {
  const Point offset = p - start;
  const double share = squaredLength > 0 ? std::clamp(offset.Dot(chord) / squaredLength, 0.0, 1.0) : 0;
  return (offset - share * chord).Length();
}

// Adds the parameters behind the start of a curve without inner knots.
void Refine(const Curve& span, double tolerance, std::vector<double>& parameters) {
  const Interval domain = span.GetDomain();
  const double deviation = BoundDeviation(span.points);
  // The deviation falls with the square of the number of pieces, once they are short.
  const int count = static_cast<int>(std::min(std::ceil(std::sqrt(deviation / tolerance)), 64.0));
  const double step = domain.GetLength() / std::max(count, 1);
  if (count <= 1 || !(domain.low + step > domain.low)) {
    parameters.push_back(domain.high);
    return;
  }
  for (int i = 0; i < count; ++i) {
    const Interval piece{domain.low + i * step, i + 1 == count ? domain.high : domain.low + (i + 1) * step};
    Refine(CutPiece(span, piece), tolerance, parameters);
  }
}

}  // namespace

// The control points are at most that far, and the ends, which lie on the chord, always have their share in a
// point.
double BoundDeviation(std::span<const cadcam::krControlPoint> span) {
  const Point start = ToPoint(span.front()), chord = ToPoint(span.back()) - start;
  const double squaredLength = chord.SquaredLength();
  double farthest = 0, heaviest = 0;
  for (const cadcam::krControlPoint& p : span) {
    farthest = std::max(farthest, GetDistanceToChord(ToPoint(p), start, chord, squaredLength));
    heaviest = std::max(heaviest, p.weight);
  }
  const double endWeight = std::min(span.front().weight, span.back().weight);
  return farthest * (1 - std::ldexp(endWeight / heaviest, 2 - static_cast<int>(span.size())));
}

Result<std::vector<PolylinePoint>> MakePolyline(const Curve& curve, double tolerance) {
  if (!(tolerance > 0)) return {{}, Status::InvalidInput};
  // Finer than the coordinates are.
  double size = 0;
  for (const cadcam::krControlPoint& p : curve.points) size = std::max(size, ToPoint(p).Length());
  tolerance = std::max(tolerance, 1e-13 * size);

  std::vector<double> parameters{curve.GetDomain().low};
  for (const Interval& span : GetSpans(curve)) Refine(CutPiece(curve, span), tolerance, parameters);
  std::vector<PolylinePoint> polyline;
  polyline.reserve(parameters.size());
  for (double t : parameters) polyline.push_back({Evaluate(curve, t), t});
  return {std::move(polyline)};
}

cadcam::kr2dPolyLine<double> MakePolygon(const Curve& loop, double tolerance) {
  cadcam::kr2dPolyLine<double> polygon;
  for (const PolylinePoint& p : MakePolyline(loop, tolerance).value) polygon.AddPoint({p.point.x, p.point.y});
  polygon.GetPoints().back() = polygon.GetPoints().front();
  return polygon;
}

}  // namespace kit
