#include "cadcam/shapes/convexhulltriangles.h"

#include <Wm5ConvexHull3.h>

#include <algorithm>
#include <array>

#include "cadcam/mesh/trianglechecks.h"

namespace cadcam {

template <class T>
void ConvexHullTriangles(const std::vector<krTPoint3d<T>>& points, std::vector<krTPoint3d<T>>& triangles,
                         T tolerance, bool isExact) {
  triangles.clear();
  if (points.empty()) return;
  double largest = 0;
  for (const krTPoint3d<T>& p : points) {
    RequireInRange(p);
    for (int axis = 0; axis < 3; ++axis) largest = std::max<double>(largest, std::abs(p[axis]));
  }
  // Exact numbers have a limited length, beyond which the search ends the process.
  const auto drop = [&](double x) { return std::abs(x) < 1e-40 * largest ? 0 : x; };
  std::vector<Wm5::Vector3d> vertices;
  for (const krTPoint3d<T>& p : points) vertices.emplace_back(drop(p.x), drop(p.y), drop(p.z));
  // Without exact arithmetic the points are rounded to a millionth of their extent. What that may flatten has
  // to count as flat: the hull's search ends the process there.
  const double smallest = isExact ? 1e-12 : 1e-5;
  const Wm5::ConvexHull3d hull(static_cast<int>(vertices.size()), vertices.data(),
                               std::max<double>(smallest, tolerance), false,
                               isExact ? Wm5::Query::QT_RATIONAL : Wm5::Query::QT_INT64);
  if (hull.GetDimension() != 3) return;
  std::vector<std::array<int, 3>> corners(static_cast<size_t>(hull.GetNumSimplices()));
  for (size_t i = 0; i < corners.size(); ++i) std::copy_n(hull.GetIndices() + 3 * i, 3, corners[i].begin());
  // The hull numbers its triangles by their addresses.
  std::sort(corners.begin(), corners.end());
  for (const auto& triangle : corners) {
    for (const int i : triangle) triangles.push_back(points[static_cast<size_t>(i)]);
  }
}

template void ConvexHullTriangles(const std::vector<krTPoint3d<double>>&, std::vector<krTPoint3d<double>>&,
                                  double, bool);
template void ConvexHullTriangles(const std::vector<krTPoint3d<float>>&, std::vector<krTPoint3d<float>>&,
                                  float, bool);

}  // namespace cadcam
