// Unites, intersects and subtracts regions of the plane.
#pragma once

#include <cstdint>
#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/intersect/kr2dmultipleclosedpolyline.h"

namespace cadcam::kr2dPolygonBoolean {

enum class Operation : uint32_t {
  Intersection,
  Difference,           // the first region without the second
  SymmetricDifference,  // what belongs to only one of the two
  Union,
};

// The boundaries of the resulting region: outer ones run clockwise, holes counter-clockwise. A region is
// given by closed contours that don't cross; every second one from outside in is a hole, whatever their
// direction. Arcs are cut into chords within the tolerance on the way, and restored where the result follows
// them. Neighbours with a common side become one, also where rounding parts them: where contours touch,
// points may move by up to 1 / 2^22 of the largest coordinate.
KR_EXPORT std::vector<kr2dContour<double>> Run(const std::vector<kr2dContour<double>>& a,
                                               const std::vector<kr2dContour<double>>& b, Operation operation,
                                               double tolerance);

using Sets = std::vector<kr2dMultipleClosedPolyLine<double>>;
// The same for regions bounded by polylines. Each set of the result is a boundary with its holes.
KR_EXPORT Sets RunOnPolyLineSets(const Sets& a, const Sets& b, Operation operation);

}  // namespace cadcam::kr2dPolygonBoolean
