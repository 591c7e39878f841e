#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// The free directions of a sample, not empty, to ask often. Mostly they are few where they are asked most,
// and what lies far above or below is told at once. Directions are in the rotator's frame. Refers to the
// region.
class krSampleMap {
 public:
  explicit krSampleMap(const collMap::krSweepPolySet& region) : region_(&region) { Measure(); }
  // Unless nothing would be left.
  void Intersect(const collMap::krSweepPolySet& other) {
    auto common = std::make_shared<const collMap::krSweepPolySet>(collMap::Intersect(*region_, other));
    if (common->IsEmpty()) return;
    own_ = std::move(common);
    region_ = own_.get();
    Measure();
  }

  bool Contains(const krAnglePair& angles) const {
    return angles.y >= lowest_ && angles.y <= highest_ && IsInside(*region_, angles, true);
  }
  // The direction, which has these angles, or the nearest one within reach.
  std::optional<krToolPosition::Point> Find(const krToolPosition::Point& d, const krAnglePair& angles,
                                            double reach) const {
    using mathdef::kPi;
    if (angles.y < lowest_ - reach || angles.y > highest_ + reach) return {};
    if (Contains(angles)) return d;
    const double farthest = std::min(kPi, reach / std::max(1e-3, std::sqrt(d.x * d.x + d.y * d.y)));
    const double aside = std::abs(angles.x - middle_);
    if (std::min(aside, std::abs(2 * kPi - aside)) > halfWidth_ + farthest) return {};
    const collMap::krNearestPoint none{angles, farthest * farthest};
    const auto nearest = FindNearestPoint(*region_, angles, collMap::krXAxis::Angle, none);
    if (nearest.squaredDistance >= none.squaredDistance) return {};
    const double across = std::sin(nearest.point.y);
    const krToolPosition::Point found(across * std::cos(nearest.point.x), across * std::sin(nearest.point.x),
                                      std::cos(nearest.point.y));
    return found.Dot(d) >= std::cos(reach) ? std::optional(found) : std::nullopt;
  }

 private:
  void Measure() {
    const auto bounds = GetPeriodicBounds(*region_);
    lowest_ = bounds.min.y;
    highest_ = bounds.max.y;
    middle_ = (bounds.min.x + bounds.max.x) / 2;
    halfWidth_ = (bounds.max.x - bounds.min.x) / 2;
  }

  const collMap::krSweepPolySet* region_;
  std::shared_ptr<const collMap::krSweepPolySet> own_;
  double lowest_ = 0, highest_ = 0, middle_ = 0, halfWidth_ = 0;
};

}  // namespace RotConfSpace
