// What writer and reader of job files must agree on.
#pragma once

#include <cstdint>

#include "misc/krexception.h"

inline constexpr uint32_t kJobMarker = 0x4453524B;  // "KRSD"

// The planar geometry that a curve was made from.
struct JobGeometry {
  static constexpr int32_t None = 0, Arc = 1, Line = 2, Contour = 3;
};

// Contours and parameter stores hold others of their kind. What a reader refuses a writer must, too, or a
// saved job can't be opened.
inline void RequireShallow(int depth) {
  if (depth > 100) throw misc::krException(0, L"The job is nested too deeply");
}
