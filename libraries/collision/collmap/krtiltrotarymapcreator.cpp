#include "collision/collmap/krtiltrotarymapcreator.h"

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krmills.h"
#include "collision/checking/krtoolmanager.h"
#include "mathdef/krangles.h"

namespace collMap {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Box = cadcam::kr3dBoundingBox<double>;

constexpr double kExtraClearance = 0.15;  // degrees
constexpr double kFineFactor = 10.21;
// Cones around many obstacles are widened by this much, so that rounding never drops one of them.
constexpr double kConeSlack = 1e-6;

double GetTaperAngle(const cadcam::krTool& tool) {
  const auto* taper = dynamic_cast<const cadcam::krTaperMill*>(&tool);
  return taper ? taper->GetTaperAngle() : 0;
}

void SubtractSample(krDirectionMap& map, const Point& way, const krToolDistToAngleMapper& mapper,
                    double angle) {
  const double distance = way.Length();
  if (distance > 0) map.SubtractCap(way, mapper.GetAngle(distance) + angle);
}

}  // namespace

void krTiltRotaryMapCreator::AddTool(const std::vector<Point>& obstacles, const Tool& tool,
                                     const krToolParams& params) {
  cc::krCollOpPartsParams parts = params.parts;
  parts.clearance += kExtraClearance;
  const double radius = params.offsets.GetOffsetValue() + params.ballRadius;
  if (!(params.tolerance > 0 && params.tolerance < 2 * radius)) {
    throw misc::krException(0,
                            L"The tolerance of a collision map has to lie between 0 and the ball's diameter");
  }
  cc::krToolManager manager(params.tolerance);
  manager.SetTool(tool, parts, tool->GetUnits(), false);

  krToolEntry entry{{obstacles, [](const Point& p) { return Box(p, p); }, {.maxLeafSize = 16}},
                    {},
                    {*manager.GetCollTool(params.offsets), radius, params.pivotHeight, params.tolerance / 4},
                    0.5 / std::sqrt((2 * radius - params.tolerance) * params.tolerance),
                    1.1 * radius};
  const auto step = 1 + static_cast<size_t>(std::sqrt(static_cast<double>(obstacles.size())) / 8);
  for (size_t i = 0; i < obstacles.size(); i += step) entry.sample.push_back(entry.obstacles.GetItems()[i]);
  entries_.push_back(std::move(entry));
  largestToolAngle_ =
      std::max(largestToolAngle_, (GetTaperAngle(*tool) + parts.clearance) * mathdef::kDegToRad);
  largestMinimumConeAngle_ = std::max(largestMinimumConeAngle_, params.minimumConeAngle);
}

void krTiltRotaryMapCreator::AddPoints(krDirectionMap& map, const Point& pivot, double angle) const {
  constexpr double kOutOfReach = 1e308;
  const Point center = rotator_.Rotate(pivot);
  for (const krToolEntry& entry : entries_) {
    const double reach = entry.mapper.GetReach();
    // Boxes whose obstacles could only block what is blocked already count as out of reach.
    const auto getDistance = [&](const Box& box) {
      const Point way = (box.min + box.max) * 0.5 - center;
      const double radius = (box.max - box.min).Length() / 2, middle = way.Length();
      const double nearest = std::max(0.0, middle - radius);
      if (nearest > reach || map.IsEmpty()) return kOutOfReach;
      if (radius >= middle) return nearest;
      const double cone = std::asin(radius / middle) + angle + kConeSlack +
                          entry.mapper.GetLargestAngle(nearest, std::min(reach, middle + radius));
      return cone >= mathdef::kPi || map.HasFreeDirection(way, cone) ? nearest : kOutOfReach;
    };
    const auto subtract = [&](const Point& p) {
      const Point way = p - center;
      if (way.Length() <= reach) SubtractSample(map, way, entry.mapper, angle);
    };
    // Some obstacles from everywhere leave little more than the border of the map to the others.
    for (const Point& p : entry.sample) subtract(p);
    entry.obstacles.VisitNearest(
        getDistance, [&] { return reach; }, subtract);
  }
}

void krTiltRotaryMapCreator::AddTriangle(krDirectionMap& map, const Point& pivot, size_t tool,
                                         const std::array<Point, 3>& corners, double angle) const {
  const krToolEntry& entry = entries_.at(tool);
  const Point center = rotator_.Rotate(pivot);
  const Point a = rotator_.Rotate(corners[0]) - center, b = rotator_.Rotate(corners[1]) - center;
  const Point c = rotator_.Rotate(corners[2]) - center;
  const double height = (b - a).Normalized().Cross(c - a).Length();
  // Rows of samples from the side ab to c. Returns whether one came near the ball.
  const auto sample = [&](double density, bool isNearOnly) {
    bool isNear = false;
    const int rows = static_cast<int>(height * density) + 1;
    for (int i = 0; i <= rows; ++i) {
      const double t = static_cast<double>(i) / rows;
      const Point left = a + (c - a) * t, right = b + (c - b) * t;
      const int steps = static_cast<int>((right - left).Length() * density) + 1;
      for (int j = 0; j <= steps; ++j) {
        const Point way = left + (right - left) * (static_cast<double>(j) / steps);
        const bool isThisNear = way.Length() < entry.nearRadius;
        isNear |= isThisNear;
        if (isThisNear || !isNearOnly) SubtractSample(map, way, entry.mapper, angle);
      }
    }
    return isNear;
  };
  if (sample(entry.density, false)) sample(entry.density * kFineFactor, true);
}

}  // namespace collMap
