#include "engine/link/krstandingstock.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/kr2dpolylinereduction.h"
#include "engine/link/collectplaces.h"
#include "mathdef/krangles.h"

using Point = CIntersectionPoint::Point;
using Box = cadcam::kr3dBoundingBox<double>;

namespace {

// Of the tool's radius. Thinner stock is what cuts leave between their places, and no obstacle.
constexpr double kThinnest = 0.05;

}  // namespace

bool krTurnedBlank::IsInside(const Point& p) const {
  const auto [radius, height] = space.ToProfile(p);
  const auto& points = outline.GetPoints();
  bool isInside = false;
  for (size_t i = 1; i < points.size(); ++i) {
    const auto &a = points[i - 1], &b = points[i];
    if ((a.y > height) == (b.y > height)) continue;
    if (radius < a.x + (b.x - a.x) * (height - a.y) / (b.y - a.y)) isInside = !isInside;
  }
  return isInside;
}

bool krTurnedBlank::ComesNear(const Point& p, double distance) const {
  const cadcam::krTPoint2d<double> place = space.ToProfile(p);
  const auto& points = outline.GetPoints();
  for (size_t i = 1; i < points.size(); ++i) {
    if (cadcam::kr2dPolyLineUtils::DistanceToSegment(place, points[i - 1], points[i]) <= distance)
      return true;
  }
  return IsInside(p);
}

krStandingStock::krStandingStock(krTurnedBlank blank, const Cutter& cutter, const TPCuts& cuts)
    : blank_(std::move(blank)), cutter_(cutter) {
  const auto addPlaces = [&](const CContour& contour, size_t cut, std::vector<Place>& places) {
    for (const CIntersectionPoint& point : contour.points) {
      const Place next{point.position, Point(point.toolAxis), cut};
      const bool isFirst = places.empty();
      const Place last = isFirst ? next : places.back();
      const double way = Distance(last.tip, next.tip) + Distance(last.axis, next.axis) * cutter.length;
      // So close that less than the thinnest stock stands between them.
      const double step = cutter.radius / 2;
      if (!isFirst && way < step / 2 && &point != &contour.points.back()) continue;
      const int steps = std::max(1, static_cast<int>(std::ceil(way / step)));
      for (int i = 1; i <= steps; ++i) {
        const double share = static_cast<double>(i) / steps;
        places.push_back({last.tip + (next.tip - last.tip) * share,
                          i == steps ? next.axis : mathdef::TurnTowards(last.axis, next.axis, share), cut});
      }
    }
  };
  places_ = {CollectPlaces<Place>(cuts, addPlaces), [&](const Place& place) {
               Box box(place.tip, place.tip);
               box.Extend(place.tip + place.axis * cutter.length);
               return box.Inflate(cutter.radius, cutter.radius, cutter.radius);
             }};
}

// Of the cutter above its tip; negative where there is none.
double krStandingStock::GetRadius(double height) const {
  if (height < 0 || height > cutter_.length) return -1;
  const double corner = cutter_.cornerRadius, below = std::max(0.0, corner - height);
  return cutter_.radius - corner + std::sqrt(corner * corner - below * below);
}

bool krStandingStock::IsCutBy(const Place& place, const Point& p) const {
  const Point way = p - place.tip;
  const double height = way.Dot(place.axis), radius = GetRadius(height);
  return radius >= 0 && (way - place.axis * height).SquaredLength() <= radius * radius;
}

bool krStandingStock::IsStanding(const Point& p, size_t cutsDone) const {
  return blank_.IsInside(p) &&
         !places_.Visit([&](const Box& box) { return box.GetSquaredDistance(p) == 0; },
                        [&](const Place& done) { return done.cut < cutsDone && IsCutBy(done, p); });
}

// Looks round the cutter at a height above its tip.
bool krStandingStock::IsRingTouching(const CIntersectionPoint& place, double height, size_t cutsDone) const {
  constexpr int kSides = 16;
  const Point axis(place.toolAxis), side = cadcam::GetPerpendicular(axis), other = axis.Cross(side);
  const double thinnest = kThinnest * cutter_.radius, radius = GetRadius(height) - thinnest;
  for (int i = 0; i < kSides; ++i) {
    const double angle = 2 * mathdef::kPi * i / kSides;
    if (IsStanding(place.position + axis * (height + thinnest) +
                       (side * std::cos(angle) + other * std::sin(angle)) * radius,
                   cutsDone))
      return true;
  }
  return false;
}

// Looks at the front of the tool: the rest of it follows on the same way.
bool krStandingStock::IsTouching(const CIntersectionPoint& place, size_t cutsDone) const {
  const Point axis(place.toolAxis);
  const double thinnest = kThinnest * cutter_.radius, corner = cutter_.cornerRadius;
  // On most of its way the tool is far above the blank.
  if (!blank_.ComesNear(place.position + axis * (corner / 2 + thinnest),
                        std::hypot(cutter_.radius, corner / 2)))
    return false;
  if (IsStanding(place.position + axis * thinnest, cutsDone)) return true;
  // Up the corner by 30 degrees each.
  for (const double share : {1 - std::sqrt(0.75), 0.5, 1.0}) {
    if (IsRingTouching(place, share * corner, cutsDone)) return true;
  }
  return false;
}

bool krStandingStock::IsInWay(const std::vector<CIntersectionPoint>& way, size_t cutsDone) const {
  for (size_t i = 1; i < way.size(); ++i) {
    const CIntersectionPoint &from = way[i - 1], &to = way[i];
    const Point start(from.toolAxis), end(to.toolAxis);
    const double length = Distance(from.position, to.position) + Distance(start, end) * cutter_.length;
    const int steps = std::max(1, static_cast<int>(std::ceil(length / (cutter_.radius / 2))));
    for (int k = 1; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      const CIntersectionPoint place(
          from.position + (to.position - from.position) * share,
          CIntersectionPoint::Vector(k == steps ? end : mathdef::TurnTowards(start, end, share)));
      if (IsTouching(place, cutsDone)) return true;
      for (double height = cutter_.cornerRadius + cutter_.radius; height < 0.95 * cutter_.length;
           height += cutter_.radius) {
        if (IsRingTouching(place, height, cutsDone)) return true;
      }
    }
  }
  return false;
}

double krStandingStock::GetHeight(const std::function<CIntersectionPoint(double)>& getPlace, size_t cutsDone,
                                  double lowest, double highest) const {
  // The edge of a wall touches the front for a short while only.
  const int steps = static_cast<int>(std::ceil((highest - lowest) / (cutter_.radius / 12)));
  const double step = (highest - lowest) / std::max(1, steps);
  for (int i = steps; i >= 0; --i) {
    if (IsTouching(getPlace(lowest + i * step), cutsDone)) return std::min(highest, lowest + (i + 1) * step);
  }
  return lowest;
}
