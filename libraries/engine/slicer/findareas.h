// The free areas between the outlines of a configuration space, and how they open into each other.
#pragma once

#include <vector>

#include "engine/slicer/krrotaryconfigurationspace.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {

inline constexpr double kTurn = 2 * mathdef::kPi;  // of u

// A place where a free area ends and another one goes on.
struct krAreaPassage {
  size_t lower, upper;  // numbers of the areas
  double u;             // where it begins
};

// Areas come in rising t of their first rays.
void FindAreas(const std::list<krRay>& rays, std::list<krArea>& areas, std::vector<krAreaPassage>& passages);

// The free interval of an area on one of its rays. Both ends are missing on free rays.
struct krFreeInterval {
  const krPosition* left = nullptr;
  const krPosition* right = nullptr;

  double GetWidth() const;  // more than 0, at most one turn
  double GetV() const { return left->GetV(); }
  // 0 at the left end, 1 at the right one; the closer of both where u lies outside.
  double GetFraction(double u) const;
  double GetU(double fraction) const { return left->u + fraction * GetWidth(); }
};
// On all rays of the area, upwards; empty for free rays.
std::vector<krFreeInterval> GetFreeIntervals(const krArea& area);

}  // namespace RotConfSpace
