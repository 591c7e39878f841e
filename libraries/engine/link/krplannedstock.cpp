/*
 * Finds out whether other cuts leave stock that a job was to take. One way puts test points into
 * the tool's tip at every planned stop and looks for a long enough run of stops with stock inside;
 * the other adds up the volumes of samples that still stand where the tool has room. Both mark
 * their items stretch by stretch first and then read the marks in order, so neighbours in the
 * lists should be neighbours in space.
 */
#include "engine/link/krplannedstock.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "mathdef/longestrun.h"

namespace {

using Point = CIntersectionPoint::Point;

// Out from the tool's axis and up from its tip, so deep below the surface of its tip.
std::vector<cadcam::krTPoint2d<double>> FindPointsInTip(const krToolOutline& tool, double depth) {
  // The points lie on the tip's outline moved inwards by the depth. With radius 10 and depth 3.5 a
  // sharp corner gives (0, 3.5) and three times (6.5, 3.5).
  const double corner = std::max(depth, tool.GetCornerRadius()), round = corner - depth;
  std::vector<cadcam::krTPoint2d<double>> points{{0, depth}};
  for (const double angle : {0.0, mathdef::kPi / 4, mathdef::kPi / 2})
    points.emplace_back(tool.GetToolRadius() - corner + round * std::sin(angle),
                        corner - round * std::cos(angle));
  return points;
}

}  // namespace

bool krPlannedStock::IsLeftBy(const krShrinkingStock& cuts, interact::krUpdateHandlerExecutant& progress,
                              std::optional<Point>* place) const {
  // In radii. Where flat tips lean their corners leave more than balls do.
  constexpr double kDeepestRidge = 0.25, kMoreOfCorners = 0.1;
  constexpr int kSides = 12;
  const double radius = tool_.GetToolRadius();
  // With radius 10 a ball is tested 2.5 deep, a flat tip 3.5.
  const double depth = kDeepestRidge * radius + kMoreOfCorners * (radius - tool_.GetCornerRadius());
  const auto points = FindPointsInTip(tool_, depth);
  const auto findLeft = [&](const krShrinkingStock::Stop& stop,
                            krShrinkingStock::Taker& nearby) -> std::optional<Point> {
    const Point side = cadcam::GetPerpendicular(stop.axis), other = stop.axis.Cross(side);
    for (const cadcam::krTPoint2d<double>& point : points) {
      // On the axis all directions give the same point, so one will do.
      for (int i = 0; i < (point.x > 0 ? kSides : 1); ++i) {
        const double angle = 2 * mathdef::kPi * i / kSides;
        const Point out = side * std::cos(angle) + other * std::sin(angle);
        const Point p = stop.tip + stop.axis * point.y + out * point.x;
        if (cuts.IsStanding(p, SIZE_MAX, nearby)) return p;
      }
    }
    return std::nullopt;
  };
  // Not bool, whose packed elements different threads could not write safely.
  std::vector<char> left(planned_.size());
  krShrinkingStock::ForEachStretch(0, left.size(), progress, [&](size_t first, size_t end) {
    krShrinkingStock::Taker nearby;
    for (size_t i = first; i < end; ++i) left[i] = findLeft(planned_[i], nearby).has_value();
  });
  double length = 0;
  for (size_t i = 1; i < left.size(); ++i) {
    // A free stop or a new cut sets the length back to zero, so a lone stop never counts. With
    // radius 5 and stops 2 apart, the fourth in a row makes 6 and is enough.
    const bool goesOn = left[i - 1] && left[i] && planned_[i - 1].cut == planned_[i].cut;
    length = goesOn ? length + Distance(planned_[i - 1].tip, planned_[i].tip) : 0;
    if (length <= radius) continue;
    krShrinkingStock::Taker nearby;
    // Only marks were kept, so the point is sought again.
    if (place) *place = findLeft(planned_[i], nearby);
    return true;
  }
  return false;
}

double krPlannedStock::MeasureLeft(const std::vector<Sample>& samples, const krShrinkingStock& cuts,
                                   const std::function<bool(const Point&)>& hasRoom,
                                   interact::krUpdateHandlerExecutant& progress,
                                   std::optional<Point>* place) {
  std::vector<char> left(samples.size());
  krShrinkingStock::ForEachStretch(0, left.size(), progress, [&](size_t first, size_t end) {
    krShrinkingStock::Taker nearby;
    for (size_t i = first; i < end; ++i) {
      const Point& point = samples[i].point;
      left[i] = cuts.IsStanding(point, SIZE_MAX, nearby) && hasRoom(point);
    }
  });
  // Without a run the place stays as it was.
  if (const auto middle = mathdef::FindMiddleOfLongestRun(left); place && middle)
    *place = samples[*middle].point;
  double volume = 0;
  for (size_t i = 0; i < left.size(); ++i) volume += left[i] ? samples[i].volume : 0;
  return volume;
}
