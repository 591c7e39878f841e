#include "engine/link/krplannedstock.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;

// Out from the tool's axis and up from its tip, so deep below the surface of its tip.
std::vector<cadcam::krTPoint2d<double>> FindPointsInTip(const krToolOutline& tool, double depth) {
  const double corner = std::max(depth, tool.GetCornerRadius()), round = corner - depth;
  std::vector<cadcam::krTPoint2d<double>> points{{0, depth}};
  for (const double angle : {0.0, mathdef::kPi / 4, mathdef::kPi / 2})
    points.emplace_back(tool.GetToolRadius() - corner + round * std::sin(angle),
                        corner - round * std::cos(angle));
  return points;
}

}  // namespace

bool krPlannedStock::IsLeftBy(const krShrinkingStock& cuts,
                              interact::krUpdateHandlerExecutant& progress) const {
  // In radii. Where flat tips lean their corners leave more than balls do.
  constexpr double kDeepestRidge = 0.25, kMoreOfCorners = 0.1;
  constexpr int kSides = 12;
  const double radius = tool_.GetToolRadius();
  const double depth = kDeepestRidge * radius + kMoreOfCorners * (radius - tool_.GetCornerRadius());
  const auto points = FindPointsInTip(tool_, depth);
  const auto isLeft = [&](const krShrinkingStock::Stop& place, krShrinkingStock::Taker& nearby) {
    const Point side = cadcam::GetPerpendicular(place.axis), other = place.axis.Cross(side);
    return std::ranges::any_of(points, [&](const cadcam::krTPoint2d<double>& point) {
      for (int i = 0; i < (point.x > 0 ? kSides : 1); ++i) {
        const double angle = 2 * mathdef::kPi * i / kSides;
        const Point out = side * std::cos(angle) + other * std::sin(angle);
        if (cuts.IsStanding(place.tip + place.axis * point.y + out * point.x, SIZE_MAX, nearby)) return true;
      }
      return false;
    });
  };
  std::vector<char> left(planned_.size());
  krShrinkingStock::ForEachStretch(0, left.size(), progress, [&](size_t first, size_t end) {
    krShrinkingStock::Taker nearby;
    for (size_t i = first; i < end; ++i) left[i] = isLeft(planned_[i], nearby);
  });
  double length = 0;
  for (size_t i = 1; i < left.size() && length <= radius; ++i) {
    const bool goesOn = left[i - 1] && left[i] && planned_[i - 1].cut == planned_[i].cut;
    length = goesOn ? length + Distance(planned_[i - 1].tip, planned_[i].tip) : 0;
  }
  return length > radius;
}

double krPlannedStock::MeasureLeft(const std::vector<Sample>& samples, const krShrinkingStock& cuts,
                                   const std::function<bool(const Point&)>& hasRoom,
                                   interact::krUpdateHandlerExecutant& progress) {
  std::vector<double> left(samples.size());
  krShrinkingStock::ForEachStretch(0, left.size(), progress, [&](size_t first, size_t end) {
    krShrinkingStock::Taker nearby;
    for (size_t i = first; i < end; ++i) {
      const auto& [point, volume] = samples[i];
      if (cuts.IsStanding(point, SIZE_MAX, nearby) && hasRoom(point)) left[i] = volume;
    }
  });
  return std::accumulate(left.begin(), left.end(), 0.0);
}
