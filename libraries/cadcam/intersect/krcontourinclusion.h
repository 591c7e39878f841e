// Which of several closed polylines lie inside others.
//
// The inclusion number of a polyline is the count of the others that enclose it: 0 for an outer boundary, odd
// for holes, even for islands. An open polyline raises. Where inclusion numbers are passed in, there is one
// for each polyline; an empty list stands for those of the polylines.
#pragma once

#include <cstddef>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dContourUtils {

using PolyLines = std::vector<kr2dPolyLine<double>>;

// An array of parents: for each polyline the number of the smallest one that encloses it, or its own. Of
// equal ones the later encloses the earlier. To validate is to raise where polylines cross themselves or each
// other.
KR_EXPORT std::vector<size_t> CalculateParents(const PolyLines& polylines, bool validate);
// How many contours enclose each one. Here and below the parents must not run in circles.
KR_EXPORT std::vector<size_t> CalculateDepths(const std::vector<size_t>& parents);
// What lies directly inside each one, in ascending order.
KR_EXPORT std::vector<std::vector<size_t>> CalculateChildren(const std::vector<size_t>& parents);

KR_EXPORT std::vector<size_t> CalculateInclusionNumbers(const PolyLines& polylines, bool validate);

// Groups polylines by the outermost one that encloses them. With a period, inclusion numbers are taken modulo
// it, and each polyline that gets a 0 heads a group of its own: 2 makes groups of a boundary with its holes.
struct krInclusionMember {
  size_t index, inclusionNumber;
};
KR_EXPORT std::vector<std::vector<krInclusionMember>> FindInclusionGroups(const PolyLines& polylines,
                                                                          size_t period, bool validate);
// The same with the polylines themselves.
struct krInclusionGroup {
  PolyLines polylines;
  std::vector<size_t> inclusionNumbers;
};
KR_EXPORT std::vector<krInclusionGroup> CreateInclusionGroups(PolyLines polylines, size_t period,
                                                              bool validate);

// Those with inclusion number 0, and the others.
KR_EXPORT PolyLines GetOuterPolyLines(const PolyLines& polylines,
                                      const std::vector<size_t>& inclusionNumbers = {});
KR_EXPORT PolyLines GetInnerPolyLines(const PolyLines& polylines,
                                      const std::vector<size_t>& inclusionNumbers = {});

// Makes polylines with even inclusion numbers run as said, the others against it. Open ones raise.
KR_EXPORT void OrientByInclusion(PolyLines& polylines, bool clockwise,
                                 const std::vector<size_t>& inclusionNumbers = {});

}  // namespace cadcam::kr2dContourUtils
