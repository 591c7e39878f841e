/*
 * Measures how far a slightly thinner mill can turn between two walls on one ray: from a free
 * angle it steps to the first collision on either side, then narrows both down.
 */
#include "toolpathstrategies/rotary/tightslots.h"

#include <cmath>

namespace kr::Rotary {

std::optional<TightSlots::Stretch> TightSlots::FindRoom(double v, const Stretch& stretch) const {
  const auto& [from, to] = stretch;
  const auto collides = [&](double u) { return settings_.thinMill->Check(u, v); };
  // From the middle outwards: there it mostly is, unless more stands on one side than on the other.
  const double middle = (from + to) / 2, step = 0.9 * settings_.leastPlay;
  double free = middle;
  for (int i = 1; collides(free); ++i) {
    // Tries go to middle + step, - step, + 2 steps, - 2 steps; as a step is shorter than the least
    // play, such room can't slip between them.
    free = middle + (i % 2 == 0 ? -1 : 1) * ((i + 1) / 2) * step;
    if (free < from || free > to) return {};
  }
  double walls[2];
  for (const int side : {0, 1}) {
    double colliding = free;
    do {
      walls[side] = colliding;
      colliding += side == 0 ? -step : step;
      if (std::abs(colliding - free) > settings_.mostPlay + step) return {};
    } while (!collides(colliding));
    settings_.thinMill->NarrowDown(v, walls[side], colliding,
                                   [&] { return std::abs(colliding - walls[side]) <= settings_.tolerance; });
  }
  if (walls[1] - walls[0] > settings_.mostPlay) return {};
  return Stretch{walls[0], walls[1]};
}

}  // namespace kr::Rotary
