#include "nurbs/kit/kitconics.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace kit {
namespace {

struct Direction {
  double cosine, sine;
};

// Exact at quarter turns.
Direction GetDirection(double degrees) {
  const double quarters = std::remainder(degrees, 360) / 90, nearest = std::round(quarters);
  const double rest = (quarters - nearest) * 0.5 * std::numbers::pi;
  const double c = std::cos(rest), s = std::sin(rest);
  switch ((static_cast<int>(nearest) + 4) % 4) {
    case 0:
      return {c, s};
    case 1:
      return {-s, c};
    case 2:
      return {-c, -s};
    default:
      return {s, -c};
  }
}

struct Range {
  double start = 0, sweep = 0;
  bool isFull = false;
  // The angle at the end of a piece; that of a full turn is the start again.
  Direction GetDirectionAt(int piece, int count) const {
    return GetDirection(isFull && piece == count ? start : start + sweep * piece / count);
  }
};

Result<Range> MakeRange(double start, double end) {
  const double sweep = end - start;
  if (!std::isfinite(start) || !std::isfinite(end) || sweep == 0) return {{}, Status::InvalidInput};
  // Angles that were turned from radians into degrees miss the full turn by some bits.
  if (std::abs(sweep) < 360 - 1e-10) return {{start, sweep, false}};
  return {{start, std::copysign(360, sweep), true}};
}

// Knots of pieces that are equally long, each inner one as often as given.
std::vector<double> MakeKnots(int degree, int pieces, int multiplicity) {
  std::vector<double> knots(static_cast<size_t>(degree) + 1, 0);
  for (int i = 1; i < pieces; ++i)
    knots.insert(knots.end(), static_cast<size_t>(multiplicity), double(i) / pieces);
  knots.insert(knots.end(), static_cast<size_t>(degree) + 1, 1);
  return knots;
}

// Appends the pieces of the arc after its start, each of less than a quarter turn and a bit. All of it is
// measured from the chord: the centre of a flat arc lies too far away to be of use.
void AppendArc(Curve& arc, const Point& start, const Point& end, double bulge) {
  const Point middle = 0.5 * (start + end), half = middle - start, left(-half.y, half.x, 0);
  if (std::abs(bulge) > 0.415) {
    const Point top = middle - left * bulge;
    const double halfBulge = std::tan(std::atan(bulge) / 2);
    AppendArc(arc, start, top, halfBulge);
    AppendArc(arc, top, end, halfBulge);
    return;
  }
  const double square = bulge * bulge;
  arc.points.push_back(
      ToControlPoint(middle - left * (2 * bulge / (1 - square)), (1 - square) / (1 + square)));
  arc.points.push_back(ToControlPoint(end));
}

}  // namespace

Curve MakeArcFromBulge(const Point& start, const Point& end, double bulge) {
  Curve arc{2, {ToControlPoint(start)}, {}};
  AppendArc(arc, start, end, bulge);
  arc.knots = MakeKnots(2, static_cast<int>(arc.points.size() / 2), 2);
  return arc;
}

Result<Curve> MakeEllipticArc(const Frame& frame, double radiusX, double radiusY, double start, double end) {
  const Result<Range> range = MakeRange(start, end);
  if (range.status != Status::Success || !(radiusX > 0 && radiusY > 0)) return {{}, Status::InvalidInput};
  const int count = static_cast<int>(std::ceil(std::abs(range.value.sweep) / 90 - 1e-12));
  const auto place = [&](double x, double y) {
    return frame.origin + x * radiusX * frame.x + y * radiusY * frame.y;
  };
  Curve curve{2, {}, MakeKnots(2, count, 2)};
  Direction last = range.value.GetDirectionAt(0, count);
  curve.points.push_back(ToControlPoint(place(last.cosine, last.sine)));
  for (int i = 1; i <= count; ++i) {
    const Direction next = range.value.GetDirectionAt(i, count);
    // The middle point lies where the tangents meet.
    const double x = last.cosine + next.cosine, y = last.sine + next.sine, square = x * x + y * y;
    curve.points.push_back(ToControlPoint(place(2 * x / square, 2 * y / square), 0.5 * std::sqrt(square)));
    curve.points.push_back(ToControlPoint(place(next.cosine, next.sine)));
    last = next;
  }
  const Status status = CheckCurve(curve);
  return {std::move(curve), status};
}

Result<Curve> MakePolynomialArc(const Frame& frame, double radius, double start, double end,
                                double tolerance) {
  const Result<Range> range = MakeRange(start, end);
  if (range.status != Status::Success || !(radius > 0 && tolerance > 0)) return {{}, Status::InvalidInput};
  const double sweep = range.value.sweep / 180 * std::numbers::pi;
  // The error of a cubic that is exact in the middle; beyond 10,000 pieces there is only noise.
  const auto getError = [&](int count) {
    const double quarter = 0.25 * std::abs(sweep) / count;
    return radius * 2 / 27 * std::pow(std::sin(quarter), 6) / std::pow(std::cos(quarter), 2);
  };
  int count = static_cast<int>(std::ceil(std::abs(range.value.sweep) / 90 - 1e-12));
  while (getError(count) > tolerance && count < 10000) ++count;

  const double handle = 4.0 / 3 * std::tan(0.25 * sweep / count);
  Curve curve{3, {}, MakeKnots(3, count, 3)};
  const auto add = [&](double x, double y) {
    curve.points.push_back(ToControlPoint(frame.origin + radius * (x * frame.x + y * frame.y)));
  };
  Direction last = range.value.GetDirectionAt(0, count);
  add(last.cosine, last.sine);
  for (int i = 1; i <= count; ++i) {
    const Direction next = range.value.GetDirectionAt(i, count);
    add(last.cosine - handle * last.sine, last.sine + handle * last.cosine);
    add(next.cosine + handle * next.sine, next.sine - handle * next.cosine);
    add(next.cosine, next.sine);
    last = next;
  }
  const Status status = CheckCurve(curve);
  return {std::move(curve), status};
}

}  // namespace kit
