// The outline of a surface that was put together from patches.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"
#include "platform/os/krexport.h"

namespace cadcam {

using krPointList = std::vector<krTPoint3d<double>>;

// Takes the boundaries of patches, closed lines whose last point is joined to the first. Parts that run along
// another boundary within the tolerance are seams and drop out; what is left is joined into closed lines
// where ends lie within 1.5 times the tolerance. These repeat their first point at the end. Where more than
// two patches meet along a seam, pairs of them cancel each other.
KR_EXPORT std::vector<krPointList> MergeBoundaryPolylines(const std::vector<krPointList>& boundaries,
                                                          double tolerance);

}  // namespace cadcam
