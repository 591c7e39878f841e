/*
 * Cuts a mesh along the surface of a turned profile and keeps what lies to its right. Corners get
 * their signed distance, edges with ends on different sides are split where they cross, and
 * triangles without a corner on the right are dropped. The split comes first, so that no triangle
 * straddles the contour by then.
 */
#include "meshtools/revolved/cutmeshbesidecontour.h"

#include <algorithm>
#include <cmath>

#include "meshtools/indexedmesh.h"

namespace RotConfSpace {

misc::krAutoPointer<cadcam::krTMesh<double>> CutMeshBesideContour(
    const cadcam::krTMesh<double>& mesh, const cadcam::krTCylCoordSpace<double>& space,
    const krContour& contour, double tolerance) {
  using Point = cadcam::krTPoint3d<double>;
  meshtools::IndexedMesh cut(mesh);
  // Runs parallel to cut.points: whoever adds a point adds its distance as well.
  std::vector<double> distances;
  const auto measure = [&](const Point& point) {
    const double distance = contour.GetSignedDistance(space, point);
    distances.push_back(std::abs(distance) <= tolerance ? 0 : distance);
  };
  for (const Point& point : cut.points) measure(point);

  // From the end outside: both triangles at an edge get the same point.
  const auto findCrossing = [&](const Point& outside, const Point& inside) {
    constexpr int kHalvings = 40;
    // low stays outside and high doesn't, so the result isn't left of the contour.
    double low = 0, high = 1;
    for (int i = 0; i < kHalvings; ++i) {
      const double middle = (low + high) / 2;
      (contour.GetSignedDistance(space, outside + (inside - outside) * middle) < 0 ? low : high) = middle;
    }
    return outside + (inside - outside) * high;
  };
  meshtools::EdgeSplits splits;
  for (const auto& triangle : cut.triangles) {
    for (size_t i = 0; i < 3; ++i) {
      uint32_t a = triangle[i], b = triangle[(i + 1) % 3];
      if (distances[a] > distances[b]) std::swap(a, b);
      // An end at 0 needs no split: the contour already passes through that corner.
      if (distances[a] >= 0 || distances[b] <= 0 || splits.Find(a, b)) continue;
      splits(a, b) = {cut.AddPoint(findCrossing(cut.points[a], cut.points[b]))};
      distances.push_back(0);
    }
  }
  SplitEdges(cut, splits);
  std::erase_if(cut.triangles, [&](const auto& triangle) {
    return std::ranges::none_of(triangle, [&](uint32_t corner) { return distances[corner] > 0; });
  });
  auto result = misc::MakeAutoPointer<cadcam::krTMesh<double>>(mesh.GetUnits());
  cut.WriteTo(*result);
  return result;
}

}  // namespace RotConfSpace
