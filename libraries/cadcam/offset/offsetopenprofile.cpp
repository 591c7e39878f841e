#include "cadcam/offset/offsetopenprofile.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"

namespace cadcam {

namespace {

using Point = krTPoint2d<double>;

// Points next to an end may lie in any direction from it.
void RemovePointsNearStart(std::vector<Point>& points, double tolerance) {
  size_t next = 1;
  while (next + 1 < points.size() && Distance(points[next], points[0]) <= tolerance) ++next;
  points.erase(points.begin() + 1, points.begin() + static_cast<std::ptrdiff_t>(next));
}

// Takes the half circle round an end of the profile off the beginning of the points. What isn't behind the
// end, seen along the profile, belongs to the offset itself.
void CutOffHalfCircle(std::vector<Point>& points, const Point& end, const Point& next, double distance,
                      double tolerance) {
  const Point inwards = next - end;
  const double slack = tolerance + 1e-6 * std::abs(distance);
  size_t last = 0;
  while (last < points.size() && (points[last] - end).Dot(inwards) <= slack * inwards.Length() &&
         std::abs(Distance(points[last], end) - std::abs(distance)) <= slack)
    ++last;
  if (last > 1) points.erase(points.begin(), points.begin() + static_cast<std::ptrdiff_t>(last - 1));
}

}  // namespace

std::vector<kr2dPolyLine<double>> OffsetOpenProfile(const kr2dPolyLine<double>& profile, double distance,
                                                    double tolerance) {
  if (profile.GetPoints().size() < 2 || std::abs(distance) <= 1e-12)
    return kr2dContourOffsetter::OffsetPolylinesToPolylines({profile}, distance, tolerance);
  // Profiles that were cut from meshes turn back on themselves by rounding, and an offset would go round the
  // end of such a spike to the profile's other side.
  std::vector<Point> source = kr2dPolyLineUtils::RemoveShortSegments(profile, 0.1 * tolerance).GetPoints();
  for (int end = 0; end < 2; ++end) {
    RemovePointsNearStart(source, tolerance);
    std::ranges::reverse(source);
  }
  std::vector<kr2dPolyLine<double>> offset =
      kr2dContourOffsetter::OffsetPolylinesToPolylines({kr2dPolyLine<double>(source)}, distance, tolerance);
  for (kr2dPolyLine<double>& polyline : offset) {
    std::vector<Point>& points = polyline.GetPoints();
    CutOffHalfCircle(points, source[0], source[1], distance, tolerance);
    std::reverse(points.begin(), points.end());
    CutOffHalfCircle(points, source.back(), source[source.size() - 2], distance, tolerance);
    std::reverse(points.begin(), points.end());
  }
  std::erase_if(offset, [](const auto& polyline) { return polyline.GetPoints().size() < 2; });
  return offset;
}

}  // namespace cadcam
