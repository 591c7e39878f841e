#include "engine/link/krstandingstock.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "engine/link/collectplaces.h"
#include "mathdef/krangles.h"

using Point = CIntersectionPoint::Point;
using Box = cadcam::kr3dBoundingBox<double>;
using cadcam::krMinSquaredDistance::PointToSegment3d;

namespace {

// Of the tool's radius. Thinner stock is what cuts leave between the places at which they are known, and no
// obstacle.
constexpr double kThinnest = 0.02;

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

krStandingStock::krStandingStock(krTurnedBlank blank, const krToolOutline& tool, const TPCuts& cuts)
    : blank_(std::move(blank)), tool_(tool) {
  double widest = tool.GetRadius(tool.GetCornerRadius());
  for (double height = tool.GetCornerRadius(); height <= tool.GetLength();
       height += tool.GetToolRadius() / 8) {
    const double radius = tool.GetRadius(height);
    if (radius < widest + 2 * kThinnest * tool.GetToolRadius()) continue;
    shoulders_.push_back(height);
    widest = radius;
  }
  const auto addPlaces = [&](const CContour& contour, size_t cut, std::vector<Place>& places) {
    const auto& points = contour.points;
    for (auto point = points.begin(); point != points.end(); ++point) {
      const Place next{point->position, Point(point->toolAxis), cut};
      const bool isFirst = places.empty();
      const Place last = isFirst ? next : places.back();
      const double way = Distance(last.tip, next.tip) + Distance(last.axis, next.axis) * tool.GetLength();
      // So close that less than the thinnest stock stands between them. Corners are places, however close.
      const double step = tool.GetToolRadius() / 3, aside = kThinnest / 2 * tool.GetToolRadius();
      const auto after = std::next(point);
      if (!isFirst && way < step / 2 && after != points.end() &&
          PointToSegment3d(next.tip, last.tip, after->position) < aside * aside)
        continue;
      const int steps = std::max(1, static_cast<int>(std::ceil(way / step)));
      for (int i = 1; i <= steps; ++i) {
        const double share = static_cast<double>(i) / steps;
        places.push_back({last.tip + (next.tip - last.tip) * share,
                          i == steps ? next.axis : mathdef::TurnTowards(last.axis, next.axis, share), cut});
      }
    }
  };
  const std::vector<Place> places = CollectPlaces<Place>(cuts, addPlaces);
  const auto makeTree = [&](double length) {
    const double widest = tool.GetWidestRadius(length);
    return PlaceTree(places, [length, widest](const Place& place) {
      Box box(place.tip, place.tip);
      box.Extend(place.tip + place.axis * length);
      const auto getReach = [&](double along) {
        return widest * std::sqrt(std::max(0.0, 1 - along * along));
      };
      return box.Inflate(getReach(place.axis.x), getReach(place.axis.y), getReach(place.axis.z));
    });
  };
  cut_ = makeTree(tool.GetFluteLength());
  passed_ = makeTree(tool.GetLength());
}

bool krStandingStock::IsInTool(const Place& place, const Point& p, double length) const {
  const Point way = p - place.tip;
  const double height = way.Dot(place.axis);
  if (height > length) return false;
  const double radius = tool_.GetRadius(height);
  return radius >= 0 && (way - place.axis * height).SquaredLength() <= radius * radius;
}

bool krStandingStock::IsStanding(const Point& p, bool isInFlutes, Look& look) const {
  if (!blank_.IsInside(p)) return false;
  const double length = isInFlutes ? tool_.GetFluteLength() : tool_.GetLength();
  if (look.last && IsInTool(*look.last, p, length)) return false;
  return !(isInFlutes ? cut_ : passed_)
              .Visit([&](const Box& box) { return box.GetSquaredDistance(p) == 0; },
                     [&](const Place& done) {
                       if (done.cut >= look.cutsDone || !IsInTool(done, p, length)) return false;
                       look.last = &done;
                       return true;
                     });
}

// Looks round the tool at a height above its tip.
bool krStandingStock::IsRingTouching(const CIntersectionPoint& place, double height, Look& look) const {
  constexpr int kSides = 24;
  const Point axis(place.toolAxis), side = cadcam::GetPerpendicular(axis), other = axis.Cross(side);
  const double thinnest = kThinnest * tool_.GetToolRadius(), radius = tool_.GetRadius(height) - thinnest;
  const bool isInFlutes = height < tool_.GetFluteLength();
  for (int i = 0; i < kSides; ++i) {
    const double angle = 2 * mathdef::kPi * i / kSides;
    if (IsStanding(place.position + axis * (height + thinnest) +
                       (side * std::cos(angle) + other * std::sin(angle)) * radius,
                   isInFlutes, look))
      return true;
  }
  return false;
}

// Looks at the front of the tool: the rest of it follows on the same way.
bool krStandingStock::IsTouching(const CIntersectionPoint& place, Look& look) const {
  const Point axis(place.toolAxis);
  const double thinnest = kThinnest * tool_.GetToolRadius(), corner = tool_.GetCornerRadius();
  const auto isNear = [&](double height, double reach) {
    return blank_.ComesNear(place.position + axis * (height + thinnest), reach);
  };
  // On most of its way the tool is far above the blank.
  if (isNear(corner / 2, std::hypot(tool_.GetToolRadius(), corner / 2))) {
    if (IsStanding(place.position + axis * thinnest, true, look)) return true;
    // Up the corner by 30 degrees each.
    for (const double share : {1 - std::sqrt(0.75), 0.5, 1.0}) {
      if (IsRingTouching(place, share * corner, look)) return true;
    }
  }
  return std::ranges::any_of(shoulders_, [&](double height) {
    return isNear(height, tool_.GetRadius(height)) && IsRingTouching(place, height, look);
  });
}

bool krStandingStock::IsInWay(const std::vector<CIntersectionPoint>& way, size_t cutsDone) const {
  Look look{cutsDone};
  for (size_t i = 1; i < way.size(); ++i) {
    const CIntersectionPoint &from = way[i - 1], &to = way[i];
    const Point start(from.toolAxis), end(to.toolAxis);
    const double length = Distance(from.position, to.position) + Distance(start, end) * tool_.GetLength();
    const int steps = std::max(1, static_cast<int>(std::ceil(length / (tool_.GetToolRadius() / 2))));
    for (int k = 1; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      const CIntersectionPoint place(
          from.position + (to.position - from.position) * share,
          CIntersectionPoint::Vector(k == steps ? end : mathdef::TurnTowards(start, end, share)));
      if (IsTouching(place, look)) return true;
      for (double height = tool_.GetCornerRadius() + tool_.GetToolRadius(); height < 0.95 * tool_.GetLength();
           height += tool_.GetToolRadius()) {
        if (IsRingTouching(place, height, look)) return true;
      }
    }
  }
  return false;
}

double krStandingStock::GetHeight(const std::function<CIntersectionPoint(double)>& getPlace, size_t cutsDone,
                                  double lowest, double highest) const {
  Look look{cutsDone};
  // The edge of a wall touches the front for a short while only.
  const int steps = static_cast<int>(std::ceil((highest - lowest) / (tool_.GetToolRadius() / 12)));
  const double step = (highest - lowest) / std::max(1, steps);
  for (int i = steps; i >= 0; --i) {
    if (IsTouching(getPlace(lowest + i * step), look)) return std::min(highest, lowest + (i + 1) * step);
  }
  return lowest;
}
