#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "meshtools/numbermeshes.h"

namespace {

using Point = krSwarfFlank::Point;

// What leans more than this away from a blade's side belongs to a fillet.
constexpr double kSteepest = 15 * mathdef::kDegToRad;

}  // namespace

krSwarfPathPoint GetBetween(const krSwarfPathPoint& from, const krSwarfPathPoint& to, double share) {
  const auto mix = [&](const auto& a, const auto& b) { return a * (1 - share) + b * share; };
  return {{mix(from.tool.point, to.tool.point), mathdef::TurnTowards(from.tool.axis, to.tool.axis, share),
           from.tool.reference},
          mix(from.reach, to.reach),
          mix(from.way, to.way)};
}

Point krRailPair::GetWayOut(double share, const Point& axis) const {
  const Point way = lowerOut * (1 - share) + upperOut * share, out = way - axis * way.Dot(axis);
  const double length = out.Length();
  return length > 0 ? out / length : cadcam::GetPerpendicular(axis);
}

krSwarfFlank::krSwarfFlank(const krSwarfTool& tool, const krSwarfParams& params,
                           const meshtools::krMeshes& surfaces, const meshtools::krMeshes& whole)
    : tool_(tool),
      stock_(params.GetStockRemain()),
      tolerance_(params.GetCutTolerance()),
      surfaces_(meshtools::NumberMeshes(surfaces)),
      depth_(whole.empty() ? surfaces : whole, tolerance_ / 50) {}

double krSwarfFlank::GetRadius(double height) const {
  if (height > tool_.fluteLength) return tool_.shankRadius + stock_;
  return tool_.radius + stock_ + (height - tool_.centerHeight) * std::sin(tool_.taperAngle);
}

krSwarfFlank::Nearest krSwarfFlank::FindNearest(const Point& place) const {
  const auto nearest = surfaces_.FindClosest(place);
  // A place on the surface itself has only the surface's normal to leave it by.
  return {nearest.closest, nearest.distance,
          nearest.distance > 0 ? (place - nearest.closest) / nearest.distance : nearest.normal.Normalized()};
}

double krSwarfFlank::GetSlope(const Nearest& nearest, const Point& side) const {
  return nearest.wayOut.Dot(side) - std::sin(tool_.taperAngle + kSteepest);
}

std::optional<double> krSwarfFlank::FindFromOutside(const Point& place, const Point& out, double from,
                                                    double to) const {
  constexpr int kMostSteps = 30;
  for (int i = 0; i < kMostSteps && from > to; ++i) {
    const double free = FindNearest(place + out * from).distance;
    if (free < tool_.radius / 1000) return from;
    from -= free;
  }
  return {};
}

bool krSwarfFlank::Drop(const krBullNoseDropper& floor, const krRailPair& rails, cc::krStaticPos& tool,
                        double& lift) const {
  if (!floor.Drop(tool)) return false;
  const Point side = (rails.upper - rails.lower).Normalized();
  // How much higher the tool must stand, by the slope of what holds it.
  const auto getRise = [&](double height) {
    const Point center = tool.point + tool.axis * (tool_.centerHeight + height);
    const Nearest nearest = FindNearest(center);
    const double depth = GetRadius(tool_.centerHeight) - nearest.distance - tolerance_ / 4;
    return depth > 0 && GetSlope(nearest, side) > 0 ? depth / nearest.wayOut.Dot(side) : 0;
  };
  const double step = tool_.radius / 8;
  double height = (rails.lower - tool.point).Dot(tool.axis) - tool_.centerHeight;
  // Far away the hub isn't below the blade.
  if (std::abs(height) > 2 * (cadcam::Distance(rails.lower, rails.upper) + tool_.radius)) return false;
  while (height > lift && getRise(height) == 0) height -= step;
  lift = std::max(lift, height);
  constexpr int kMostRises = 20;
  double rise = 1e308;
  for (int i = 0; i < kMostRises && rise > tolerance_ / 100; ++i) {
    rise = getRise(lift);
    lift += rise;
  }
  tool.point += tool.axis * lift;
  return true;
}

krSwarfFlank::Gouge krSwarfFlank::FindDeepestGouge(const krSwarfPathPoint& position) const {
  const cc::krStaticPos& tool = position.tool;
  // The blade's top also touches a ball in the tool whose centre lies up to a radius above it.
  const double bottom = tool_.centerHeight, top = std::max(bottom, position.reach + tool_.radius);
  const double edge = std::clamp(tool_.fluteLength, bottom, top);
  Gouge deepest;
  depth_.FindDeepest({tool.point + tool.axis * bottom, tool.axis, edge - bottom, tool_.radius + stock_,
                      std::sin(tool_.taperAngle)},
                     deepest);
  // A blade that ends below a thick shank isn't touched by it. The tool gives way gently before it gets
  // there.
  const double above = position.reach + tool_.radius / 2 - edge;
  const double shank = tool_.shankRadius + stock_ + std::min(0.0, above);
  if (edge < top && (above > 0 || shank > GetRadius(edge)))
    depth_.FindDeepest({tool.point + tool.axis * edge, tool.axis, top - edge, shank}, deepest);
  return deepest;
}

// While the tool turns, it may cut deepest anywhere between.
bool krSwarfFlank::IsWayFree(const krSwarfPathPoint& from, const krSwarfPathPoint& to) const {
  constexpr int kFewestSteps = 4;
  constexpr double kBetweenSteps = 0.15;  // of the tolerance: that much deeper it may cut between long steps
  const auto getTop = [](const krSwarfPathPoint& position) {
    return position.tool.point + position.tool.axis * position.reach;
  };
  const double length =
      std::max(cadcam::Distance(from.tool.point, to.tool.point), cadcam::Distance(getTop(from), getTop(to)));
  const int steps = std::max(kFewestSteps, static_cast<int>(std::ceil(4 * length / tool_.radius)));
  const auto getDepth = [&](double step) {
    return FindDeepestGouge(GetBetween(from, to, step / steps)).depth;
  };
  const double most = (1 - kBetweenSteps * std::min(1.0, 4 * length / (steps * tool_.radius))) * tolerance_;
  double deepest = tolerance_ / 2;  // both ends may be that deep
  int peak = 0;
  for (int i = 1; i < steps; ++i) {
    const double depth = getDepth(i);
    if (depth > most) return false;
    if (depth > deepest) deepest = depth, peak = i;
  }
  // A corner of the blade may stand out beside the deepest step.
  return peak == 0 || (getDepth(peak - 0.5) <= most && getDepth(peak + 0.5) <= most);
}

// Deepest in the middle of its way a tool cuts into the hub.
bool krSwarfFlank::StaysAboveHub(const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                                 const krBullNoseDropper& floor) const {
  const krSwarfPathPoint middle = GetBetween(from, to, 0.5);
  cc::krStaticPos onHub = middle.tool;
  return floor.Drop(onHub) && (onHub.point - middle.tool.point).Dot(onHub.axis) <= tolerance_ / 2;
}
