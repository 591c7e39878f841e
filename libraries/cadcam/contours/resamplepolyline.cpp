/*
 * Walks the running length of a polyline and places points at equal steps, blending the two
 * neighbours of each step.
 */
#include "cadcam/contours/resamplepolyline.h"

#include <algorithm>

namespace cadcam {

kr3dPolyLine<double> ResamplePolyLine(const kr3dPolyLine<double>& polyLine, size_t count) {
  kr3dPolyLine<double> result;
  const auto& points = polyLine.GetPoints();
  if (points.empty()) return result;

  KR_ASSERT(count <= result.GetPoints().max_size());  // a negative number
  result.GetPoints().reserve(count);
  std::vector<double> lengths = {0};  // from the start to each point
  for (size_t i = 1; i < points.size(); ++i)
    lengths.push_back(lengths.back() + Distance(points[i - 1], points[i]));
  for (size_t i = 0; i < count; ++i) {
    // A count of 1 would divide by 0, so the first point takes no part in the division.
    const double at = i == 0 ? 0 : lengths.back() * (static_cast<double>(i) / static_cast<double>(count - 1));
    // The length before the one found is smaller, so segments of no length don't divide by 0. With
    // lengths 0, 3, 7 and at = 3.5, next is 2 and back is 3.5 / 4.
    const size_t next = std::lower_bound(lengths.begin(), lengths.end(), at) - lengths.begin();
    const double back = next == 0 ? 0 : (lengths[next] - at) / (lengths[next] - lengths[next - 1]);
    result.GetPoints().push_back(back == 0 ? points[next]
                                           : points[next] + back * (points[next - 1] - points[next]));
  }
  return result;
}

}  // namespace cadcam
