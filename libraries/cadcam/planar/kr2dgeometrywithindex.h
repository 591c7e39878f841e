// The pieces that splitting and offsetting hand on: a line or an arc with its origin.
#pragma once

#include <cstddef>

#include "cadcam/geometry/kr2dgeometry.h"

namespace cadcam {

inline constexpr size_t kNoIndex = static_cast<size_t>(-1);

// A curve cut from an element of a list.
struct kr2dGeometryWithIndex {
  misc::krAutoPointer<kr2dGeometry<double>> geometry;
  size_t sourceIndex = kNoIndex;  // of that element
};

// A piece of a raw offset. It comes either from a curve of the graph or from the join at one of its vertices.
struct kr2dContourGraphOffsetGeometry {
  misc::krAutoPointer<kr2dGeometry<double>> geometry;
  size_t vertex = kNoIndex;
  size_t sourceGeometry = kNoIndex;  // in the graph's list of unique geometries
};

}  // namespace cadcam
