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

// The boundaries of the resulting region: outer ones run clockwise, holes counter-clockwise. They touch each
// other in corners at most, and never themselves.
//
// A region is given by closed contours, whatever their direction: it is what lies inside an odd number of
// them, so that every second one from outside in is a hole. Where outlines of one region overlap they leave
// out what they share, as in offsets.
//
// Arcs are cut into chords within the tolerance on the way, and restored where the result follows them.
// Neighbours with a common side become one, also where rounding parts them: where contours touch, points may
// move by up to 1 / 2^22 of the size of what hangs together. Where there are arcs, what would
// be thinner than a tenth of the tolerance is left out. Points at 1e9 or beyond raise.
KR_EXPORT std::vector<kr2dContour<double>> Run(const std::vector<kr2dContour<double>>& a,
                                               const std::vector<kr2dContour<double>>& b, Operation operation,
                                               double tolerance);

using Sets = std::vector<kr2dMultipleClosedPolyLine<double>>;
// The same for regions bounded by polylines, which are taken as they are. Each set of the result is a
// boundary with its holes.
KR_EXPORT Sets RunOnPolyLineSets(const Sets& a, const Sets& b, Operation operation);

}  // namespace cadcam::kr2dPolygonBoolean
