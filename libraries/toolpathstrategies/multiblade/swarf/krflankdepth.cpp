/*
 * Searches the heights along a tool's axis for the ball with the least room to a triangle, where
 * negative room is depth. GetLeastRoom bounds the room for whole boxes of the tree, and tangents
 * bound it within one triangle. The caller's Gouge is both start and result: the deeper it is
 * already, the less is left to search.
 */
#include "toolpathstrategies/multiblade/swarf/krflankdepth.h"

#include <algorithm>
#include <cmath>

#include "meshtools/listtriangles.h"

namespace {

using Point = krFlankDepth::Point;
using Flank = krFlankDepth::Flank;

// How much room there is at least between the flank and a box.
double GetLeastRoom(const Flank& flank, const cadcam::kr3dBoundingBox<double>& box) {
  const Point half = (box.max - box.min) / 2, way = (box.min + box.max) / 2 - flank.bottom;
  // Half the box's extent along a unit direction.
  const auto getReach = [&](const Point& direction) {
    return std::abs(direction.x) * half.x + std::abs(direction.y) * half.y + std::abs(direction.z) * half.z;
  };
  const double height = way.Dot(flank.axis), reach = getReach(flank.axis);
  const Point aside = way - flank.axis * height;
  const double distance = aside.Length();
  // Measured to the axis as an endless line. A box centred on it has no direction aside, and gets
  // 0.
  const double gap = distance > 0 ? std::max(0.0, distance - getReach(aside / distance)) : 0;
  // Balls grow upwards, so the one closest to the box may sit above it, and the root allows for
  // that. With gap 10, growth 0.6, radius 3 and the box's top at height 5, it's 10 * 0.8 - 3 - 3 =
  // 2.
  const double beside =
      gap * std::sqrt(1 - flank.growth * flank.growth) - flank.radius - (height + reach) * flank.growth;
  const double beyond = std::max(height - reach - flank.length, -height - reach);
  // Neither bound exceeds the true room, so the larger one may be used.
  return std::max(beside, beyond - flank.radius - flank.length * flank.growth);
}

}  // namespace

krFlankDepth::krFlankDepth(const meshtools::krMeshes& surfaces, double accuracy)
    : accuracy_(accuracy), triangles_(meshtools::ListTriangles(surfaces)) {}

// Along the axis the room beside a triangle is convex: it lies above its tangents, and where two of them meet
// is the next place to look at.
void krFlankDepth::FindDeepest(const Flank& flank, Gouge& deepest) const {
  struct Sample {
    double height, room, slope;

    double GetTangent(double at) const { return room + slope * (at - height); }
  };
  const auto measure = [&](const cadcam::krTriangleCorners& triangle, double height) -> Sample {
    const Point place = flank.bottom + flank.axis * height;
    const Point way = place - cadcam::ClosestPointOnTriangle3d(triangle, place);
    const double distance = way.Length(), room = distance - flank.radius - height * flank.growth;
    const bool isInside = distance == 0;
    if (-room > deepest.depth) {
      // A place on the triangle has no way out of its own, so the normal serves, and its side
      // follows from the order of the corners.
      const Point out = isInside ? (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0).Normalized()
                                 : way / distance;
      deepest = {-room, place, out};
    }
    return {height, room, isInside ? 0 : way.Dot(flank.axis) / distance - flank.growth};
  };
  const auto visit = [&](uint32_t, const cadcam::krTriangleCorners& triangle) {
    const auto heights = std::minmax({(triangle.p0 - flank.bottom).Dot(flank.axis),
                                      (triangle.p1 - flank.bottom).Dot(flank.axis),
                                      (triangle.p2 - flank.bottom).Dot(flank.axis)});
    // A cone is nearest from above.
    const double last = flank.growth > 0 ? flank.length : std::clamp(heights.second, 0.0, flank.length);
    Sample below = measure(triangle, std::clamp(heights.first, 0.0, flank.length));
    // Convex room that doesn't fall here won't fall higher up, and the lower end is measured
    // already.
    if (below.slope >= 0 || below.GetTangent(last) >= -deepest.depth) return;
    Sample above = measure(triangle, last);
    constexpr int kMostRounds = 50;
    for (int i = 0; i < kMostRounds && below.slope < 0 && above.slope > 0; ++i) {
      // With room 5 and slope -0.5 at height 0, and room 4 and slope 0.5 at height 10, they meet
      // at height 6 with room 2, and no height has less.
      const double next = (above.GetTangent(0) - below.GetTangent(0)) / (below.slope - above.slope);
      if (below.GetTangent(next) >= -deepest.depth - accuracy_) return;
      const Sample between = measure(triangle, next);
      (between.slope < 0 ? below : above) = between;
    }
  };
  // The limit is a function because visits deepen the gouge meanwhile.
  triangles_.VisitNearest([&](const auto& box) { return GetLeastRoom(flank, box); },
                          [&] { return -deepest.depth - accuracy_; }, visit);
}
