#include "collision/collmap/krtiltrotarymapcreator.h"

#include <algorithm>
#include <cmath>
#include <numbers>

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

// About all directions that obstacles within the radius about the end of the way block.
double GetCone(const Point& way, double radius, const krToolDistToAngleMapper& mapper, double angle) {
  const double middle = way.Length();
  if (radius >= middle) return mathdef::kPi;
  const double cone = std::asin(radius / middle) + angle + kConeSlack +
                      mapper.GetLargestAngle(middle - radius, std::min(mapper.GetReach(), middle + radius));
  return std::min(cone, mathdef::kPi);
}

bool MayBlock(const krDirectionMap& map, const Point& way, double cone) {
  return cone < mathdef::kPi ? map.HasFreeDirection(way, cone) : !map.IsEmpty();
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
                    {*manager.GetCollTool(params.offsets), radius, params.pivotHeight, params.tolerance / 4},
                    0.5 / std::sqrt((2 * radius - params.tolerance) * params.tolerance),
                    1.1 * radius};
  entries_.push_back(std::move(entry));
  largestToolAngle_ =
      std::max(largestToolAngle_, (GetTaperAngle(*tool) + parts.clearance) * mathdef::kDegToRad);
  largestMinimumConeAngle_ = std::max(largestMinimumConeAngle_, params.minimumConeAngle);
}

void krTiltRotaryMapCreator::AddPoints(krDirectionMap& map, const Point& pivot, double angle) const {
  const Point center = rotator_.Rotate(pivot);
  for (const krToolEntry& entry : entries_) {
    const double reach = entry.mapper.GetReach();
    const auto getWay = [&](const Box& box) { return (box.min + box.max) * 0.5 - center; };
    const auto getSize = [](const Box& box) { return (box.max - box.min).Length(); };
    // Near obstacles stand for many far ones behind them. What only blocks what is blocked already is left
    // out.
    entry.obstacles.VisitLargest([&](const Box& box) { return getSize(box) / getWay(box).Length(); },
                                 [&](const Box& box) {
                                   const Point way = getWay(box);
                                   const double radius = getSize(box) / 2;
                                   return way.Length() - radius <= reach &&
                                          MayBlock(map, way, GetCone(way, radius, entry.mapper, angle));
                                 },
                                 [&](const Point& p) {
                                   const Point way = p - center;
                                   if (way.Length() <= reach) SubtractSample(map, way, entry.mapper, angle);
                                 });
  }
}

void krTiltRotaryMapCreator::AddTriangle(krDirectionMap& map, const Point& pivot, size_t tool,
                                         const std::array<Point, 3>& corners, double angle) const {
  const krToolEntry& entry = entries_.at(tool);
  const Point center = rotator_.Rotate(pivot);
  // Its parts, large ones first: most small ones could only block what is blocked by then.
  std::vector<std::array<Point, 3>> parts(1);
  for (size_t i = 0; i < 3; ++i) parts[0][i] = rotator_.Rotate(corners[i]) - center;
  for (size_t i = 0; i < parts.size(); ++i) {
    auto [a, b, c] = parts[i];
    // The longest side becomes ab.
    if (Distance(b, c) > std::max(Distance(a, b), Distance(c, a))) {
      std::swap(a, c);
    } else if (Distance(c, a) > Distance(a, b)) {
      std::swap(b, c);
    }
    const Point middle = (a + b + c) / 3;
    const double radius = std::max({Distance(a, middle), Distance(b, middle), Distance(c, middle)});
    const double distance = middle.Length(), nearest = distance - radius;
    if (nearest > entry.mapper.GetReach()) continue;
    const double density = entry.density * (nearest < entry.nearRadius ? kFineFactor : 1);
    const bool isSmall = Distance(a, b) * density <= std::numbers::sqrt2;  // 1 on average
    if (!isSmall) {
      const double cone = GetCone(middle, radius, entry.mapper, angle);
      if (!MayBlock(map, middle, cone)) continue;
      if (cone < entry.mapper.GetAngle(distance) + 1.5 * angle) {
        map.SubtractCap(middle, cone);  // hardly more than its own
        continue;
      }
    }
    SubtractSample(map, middle, entry.mapper, angle);
    if (isSmall) continue;
    const Point half = (a + b) / 2;
    parts.push_back({a, half, c});
    parts.push_back({half, b, c});
  }
}

}  // namespace collMap
