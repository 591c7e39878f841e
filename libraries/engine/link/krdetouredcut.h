// A cut into which detours are put: each leads from one of its points back to it.
#pragma once

#include <vector>

#include "engine/link/krlinkcollisionutils.h"
#include "engine/link/krshrinkingstock.h"

class krDetouredCut {
 public:
  using Points = std::vector<CIntersectionPoint>;
  // All must outlive the object.
  krDetouredCut(Points& points, krLinkCollisionUtils& collisions, krShrinkingStock& stock)
      : points_(points), collisions_(collisions), stock_(stock) {}

  // How many points come before the end of the last detour: the next one begins at the last of these, or
  // later.
  size_t GetPassed() const { return passed_; }
  // Not where the tool would touch something on it. What it takes is gone for all that is still asked for.
  void Add(size_t point, const CContour& detour);
  // Until then the cut keeps its points.
  void Finish();

 private:
  Points& points_;
  krLinkCollisionUtils& collisions_;
  krShrinkingStock& stock_;
  Points all_;  // up to the last detour, with that
  size_t passed_ = 0;
};
