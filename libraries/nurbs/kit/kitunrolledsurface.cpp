#include "nurbs/kit/kitunrolledsurface.h"

#include <cmath>

namespace kit {

UnrolledSurface::UnrolledSurface(const Surface& surface)
    : surface_(surface),
      periods_(IsClosedU(surface) ? surface.GetDomainU().GetLength() : 0,
               IsClosedV(surface) ? surface.GetDomainV().GetLength() : 0, 0),
      poles_(FindPoles(surface)) {
  // Borders that are points only look like closed ones.
  if (poles_[0] && poles_[1]) periods_.x = 0;
  if (poles_[2] && poles_[3]) periods_.y = 0;
}

bool UnrolledSurface::IsBoundless() const {
  return (periods_.x > 0 || (poles_[0] && poles_[1])) && (periods_.y > 0 || (poles_[2] && poles_[3]));
}

Point UnrolledSurface::ToDomain(Point place) const {
  for (int k = 0; k < 2; ++k) {
    const Interval domain = GetDomain(k);
    const bool isInside = place[k] >= domain.low && place[k] <= domain.high;
    // A place on the high border counts as inside, so it stays there and doesn't jump to the low
    // one. With a domain from 0 to 4, 9 becomes 1 and -1 becomes 3.
    if (periods_[k] > 0 && !isInside)
      place[k] -= periods_[k] * std::floor((place[k] - domain.low) / periods_[k]);
    place[k] = domain.Clamp(place[k]);
  }
  return place;
}

Point UnrolledSurface::GetPoint(const Point& place) const {
  const Point inside = ToDomain(place);
  return Evaluate(surface_, inside.x, inside.y);
}

bool UnrolledSurface::IsAtPole(const Point& place) const {
  for (size_t i = 0; i < 4; ++i) {
    const int k = static_cast<int>(i / 2);
    const Interval domain = GetDomain(k);
    const double border = i % 2 == 0 ? domain.low : domain.high;
    if (poles_[i] && std::abs(place[k] - border) <= 1e-9 * domain.GetLength()) return true;
  }
  return false;
}

Point UnrolledSurface::MoveToPole(Point place) const {
  double nearest = INFINITY;
  Point result = place;
  for (size_t i = 0; i < 4; ++i) {
    const int k = static_cast<int>(i / 2);
    const Interval domain = GetDomain(k);
    const double border = i % 2 == 0 ? domain.low : domain.high;
    const double distance = std::abs(place[k] - border) / domain.GetLength();
    // Distances are shares of the domain's length, so that u and v compare. Of equally near poles
    // the first one stays.
    if (!poles_[i] || distance >= nearest) continue;
    nearest = distance;
    result = place;
    result[k] = border;
  }
  return result;
}

Point UnrolledSurface::GetMove(const Point& last, const Point& next) const {
  Point move;
  for (int k = 0; k < 2; ++k) {
    if (periods_[k] == 0) continue;
    // The surface is on the left where the border of low v is followed forwards, and that of low u backwards.
    const Interval other = GetDomain(1 - k);
    const bool isLow = 2 * last[1 - k] < other.low + other.high;
    // Decides ties only. With period 4, last u 0 and next u 2, the ratio is -0.5: at low v it
    // rounds to 0 and the way leads forwards to 2, at high v to -1 and it leads back to -2.
    const double preference = isLow == (k == 0) ? 1e-6 : -1e-6;
    move[k] = periods_[k] * std::round((last[k] - next[k]) / periods_[k] + preference);
  }
  return move;
}

void MoveCurve(Curve& curve, const Point& move) {
  for (cadcam::krControlPoint& p : curve.points) {
    // Control points hold their coordinates times the weight, so the move needs the same factor.
    p.x += move.x * p.weight;
    p.y += move.y * p.weight;
  }
}

}  // namespace kit
