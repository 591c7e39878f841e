// Slots that a mill just fits. Rounding would decide on each ray anew whether it does.
#pragma once

#include "engine/slicer/krcollcheck2manifold.h"
#include "toolpathstrategies/rotary/layermap.h"

namespace kr::Rotary {

class TightSlots {
 public:
  // Angles from and to; the second may lie beyond the seam.
  using Stretch = std::pair<double, double>;

  struct Settings {
    misc::krAutoPointer<const LayerMap> map;
    // Of a mill that is a little thinner, with its tip as low.
    misc::krAutoPointer<RotConfSpace::krCollCheck2Manifold> thinMill;
    // All in radians: the mill's width, the least and the most play that the thin one has in such a slot, and
    // how exactly the middle is wanted.
    double width, leastPlay, mostPlay, tolerance;
  };
  explicit TightSlots(Settings settings) : settings_(std::move(settings)) {}

  // Where there may be slots on a ray. No others are found.
  std::vector<Stretch> GetStretches(double v) const {
    return settings_.map->GetTightStretches(v, settings_.width);
  }
  // The room of the thin mill between two walls in the stretch, if it has no more than in such a slot.
  std::optional<Stretch> FindRoom(double v, const Stretch& stretch) const;

 private:
  const Settings settings_;
};

}  // namespace kr::Rotary
