// Which contour lies directly inside which, as an array of parents: the number of the enclosing contour for
// each one, or its own number where nothing encloses it. The parents must not run in circles.
#pragma once

#include <cstddef>
#include <vector>

#include "platform/os/krexport.h"

namespace cadcam::kr2dContourUtils {

// How many contours enclose each one.
KR_EXPORT std::vector<size_t> CalculateDepths(const std::vector<size_t>& parents);
// What lies directly inside each one, in ascending order.
KR_EXPORT std::vector<std::vector<size_t>> CalculateChildren(const std::vector<size_t>& parents);

}  // namespace cadcam::kr2dContourUtils
