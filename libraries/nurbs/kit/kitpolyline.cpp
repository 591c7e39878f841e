#include "nurbs/kit/kitpolyline.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/distancetosegment.h"

namespace kit {
namespace {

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
  const Point start = ToPoint(span.front()), end = ToPoint(span.back());
  double farthest = 0, heaviest = 0;
  for (const cadcam::krControlPoint& p : span) {
    farthest = std::max(farthest, GetDistanceToSegment(ToPoint(p), start, end));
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
