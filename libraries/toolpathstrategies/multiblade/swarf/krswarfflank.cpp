#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace {

using Point = krSwarfFlank::Point;

std::map<int, const cadcam::krTMesh<double>*> NumberMeshes(const meshtools::krMeshes& meshes) {
  std::map<int, const cadcam::krTMesh<double>*> numbered;
  for (const auto& mesh : meshes) numbered.emplace(static_cast<int>(numbered.size()), mesh.Get());
  return numbered;
}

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
                           const meshtools::krMeshes& surfaces)
    : tool_(tool),
      stock_(params.GetStockRemain()),
      tolerance_(params.GetCutTolerance()),
      surfaces_(NumberMeshes(surfaces)) {}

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

bool krSwarfFlank::Drop(const krBullNoseDropper& dropper, const krRailPair& rails, cc::krStaticPos& tool,
                        double& lift) const {
  if (!dropper.Drop(tool)) return false;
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

// A corner of the blade may touch as deep as its side, elsewhere on the tool: each peak is looked at closely.
krSwarfFlank::Gouge krSwarfFlank::FindDeepestGouge(const krSwarfPathPoint& position) const {
  const cc::krStaticPos& tool = position.tool;
  // The blade's top also touches a ball in the tool whose centre lies up to a radius above it.
  const double top = std::max(tool_.centerHeight, position.reach + tool_.radius);
  struct Sample : Gouge {
    double height = 0, contactHeight = 0;
  };
  const auto measure = [&](double height) -> Sample {
    const Point place = tool.point + tool.axis * height;
    const Nearest nearest = FindNearest(place);
    return {{GetRadius(height) - nearest.distance, place, nearest.wayOut},
            height,
            std::clamp((nearest.point - tool.point).Dot(tool.axis), tool_.centerHeight, top)};
  };
  // One sample lies where the blade ends: its corner is easily missed.
  constexpr int kMostSamples = 12;
  const double edge = std::clamp(position.reach, tool_.centerHeight, top);
  const double spacing = std::max(tool_.radius / 2, (edge - tool_.centerHeight) / kMostSamples);
  const int below = static_cast<int>(std::ceil((edge - tool_.centerHeight) / spacing));
  std::vector<double> heights;
  for (int i = 0; i < below; ++i) {
    heights.push_back(std::lerp(tool_.centerHeight, edge, i / double(below)));
    if (i > 0) continue;
    // A fillet that the tool stands in may end just above.
    for (double up = tool_.radius / 4; up < spacing && up <= tool_.radius; up *= 2)
      heights.push_back(tool_.centerHeight + up);
  }
  for (const double share : {0.0, 0.5, 1.0}) heights.push_back(std::lerp(edge, top, share));
  // So is the lower edge of a thick shank.
  if (const double shank = tool_.fluteLength + tool_.radius / 1000;
      tool_.shankRadius > tool_.radius && shank < top && shank > tool_.centerHeight)
    heights.insert(std::ranges::upper_bound(heights, shank), shank);
  std::vector<Sample> samples;
  for (size_t i = 0; i < heights.size(); ++i) {
    const double height = heights[i];
    Sample sample = measure(height);
    // The side of the blade begins just above a fillet that is touched below.
    const double next = i + 1 < heights.size() ? heights[i + 1] : height;
    if (sample.way.Dot(tool.axis) > 0.1 && height < edge && next - height > spacing / 2) {
      for (const double share : {0.75, 0.5, 0.25})
        heights.insert(heights.begin() + i + 1, std::lerp(height, next, share));
    }
    // The flank cuts deepest where it lies beside what it touches.
    if (std::abs(sample.contactHeight - sample.height) > spacing / 4) {
      const Sample beside = measure(sample.contactHeight);
      if (beside.depth > sample.depth) sample = beside;
    }
    samples.push_back(sample);
  }
  // Several may have found the same place beside them, and it would hide a peak between its neighbours.
  std::ranges::sort(samples, {}, &Sample::height);
  const auto isSame = [&](const Sample& a, const Sample& b) {
    return b.height - a.height < tool_.radius / 1000;
  };
  samples.erase(std::unique(samples.begin(), samples.end(), isSame), samples.end());
  const size_t best = std::ranges::max_element(samples, {}, &Sample::depth) - samples.begin();
  const auto getDepth = [&](size_t i) { return samples[std::min(i, samples.size() - 1)].depth; };
  const auto getBend = [&](size_t i) {
    return 2 * getDepth(i) - getDepth(i == 0 ? 0 : i - 1) - getDepth(i + 1);
  };
  Gouge deepest;
  for (size_t i = 0; i < samples.size(); ++i) {
    Sample peak = samples[i];
    const size_t before = i == 0 ? 0 : i - 1;
    if (peak.depth < getDepth(before) || peak.depth < getDepth(i + 1)) continue;
    // Along a straight side, which is touched beside the sample, there is little to find between samples. Two
    // that are equally deep may have the peak between them, and either may show the bend.
    const double aside = peak.contactHeight - peak.height;
    const bool isSharp = i == best || std::max({getBend(before), getBend(i), getBend(i + 1),
                                                aside * aside / tool_.radius}) > tolerance_ / 4;
    for (double step = spacing / 2; isSharp && step > tool_.radius / 50; step /= 2) {
      for (const double height : {peak.height - step, peak.height + step}) {
        const Sample other = measure(std::clamp(height, tool_.centerHeight, top));
        if (other.depth > peak.depth) peak = other;
      }
    }
    if (peak.depth > deepest.depth) deepest = peak;
  }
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
                                 const krBullNoseDropper& dropper) const {
  const krSwarfPathPoint middle = GetBetween(from, to, 0.5);
  cc::krStaticPos onHub = middle.tool;
  return dropper.Drop(onHub) && (onHub.point - middle.tool.point).Dot(onHub.axis) <= tolerance_ / 2;
}
