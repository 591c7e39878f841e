// Divides planar curves along a directed line.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"

namespace intersect {

// Where a line goes that runs along the dividing line.
enum class ImpossibleSplit : uint32_t { AddToFirst = 1, AddToSecond, AddToBoth, Skip, Throw };

// Appends what lies left of the dividing line, or on it, to the first contour and the rest to the second, as
// new lines and arcs in the order of travel. Only the segment between the ends of the dividing line cuts; a
// curve that it does not cut goes whole to the side of its middle. Points raise.
KR_EXPORT void kr2dContourSplit(const cadcam::kr2dGeometry<double>& geometry,
                                const cadcam::kr2dLine<double>& cut, ImpossibleSplit option,
                                cadcam::kr2dContour<double>& first, cadcam::kr2dContour<double>& second);

}  // namespace intersect
