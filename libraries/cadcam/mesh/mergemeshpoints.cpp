/*
 * Gives triangles whose corners stand as separate points common points again, and removes
 * triangles that repeat earlier ones. MergeMeshPoints and JoinLooseTriangles both start from
 * FindEqualPoints, whose list leads from each point to the first one equal to it, so a point that
 * leads to itself stands for its group. Both collect the new points on the side and change the
 * mesh only at the end, triangles before points. MergeMeshPoints is told how near points must be,
 * while JoinLooseTriangles first measures that distance on the mesh.
 */
#include "cadcam/mesh/mergemeshpoints.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/findequalpoints.h"
#include "cadcam/mesh/krindextable.h"
#include "cadcam/mesh/weldpoints.h"
#include "misc/kruserbreak.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace cadcam {

namespace {

// The count must not be 0, or the division has no result. The loop that calls this runs only when
// there is a triangle.
void ReportProgress(interact::krUpdateHandlerBase& handler, size_t done, size_t count) {
  if (handler.IsCancelled()) throw krmiscException(interact::kUserBreak);
  handler.SetProgress(static_cast<double>(done) / static_cast<double>(count));
}

}  // namespace

template <class T>
void MergeMeshPoints(krTMesh<T>& mesh, T step, misc::krAutoPointer<interact::krUpdateHandlerBase> handler) {
  if (!handler) handler = misc::MakeAutoPointer<interact::krUpdateHandlerEmpty>();
  const auto& points = std::as_const(mesh).GetPoints();
  const auto& triangles = std::as_const(mesh).GetTriangles();
  const std::vector<uint32_t> first = FindEqualPoints(points, step);
  constexpr uint32_t kUnused = 0xFFFFFFFF;
  std::vector<uint32_t> places;
  os::ReserveLarge(places, points.size());
  places.resize(points.size(), kUnused);
  size_t distinct = 0;
  // A point that is its own first stands for a group, so this counts the groups. The merged points
  // can't be more than that, only fewer where no triangle uses a group.
  for (size_t i = 0; i < first.size(); ++i) distinct += first[i] == i;
  std::vector<krTPoint3d<T>> merged;
  os::ReserveLarge(merged, distinct);
  for (size_t t = 0; t < triangles.size(); ++t) {
    if (t % 1000 == 0) ReportProgress(*handler, t, triangles.size());
    for (const uint32_t vertex : triangles[t].vertices) {
      RequirePoint(vertex, points.size());
      // The place belongs to the group, but the coordinates come from the corner that is met
      // first. With first = {0, 1, 0, 3} and a triangle (2, 1, 3), points 2, 1 and 3 are taken and
      // the triangle becomes (0, 1, 2); a later use of point 0 gets place 0 as well.
      uint32_t& place = places[first[vertex]];
      if (place != kUnused) continue;
      place = static_cast<uint32_t>(merged.size());
      merged.push_back(points[vertex]);
    }
  }
  // Up to here the mesh has only been read, so cancelling can't leave it half changed. The loop
  // above gave a place to each group in use; the threads only read the two lists and each writes
  // to its own triangle.
  mesh.ChangeTriangles([&](auto& changed) {
    misc::krParallelForEach({}, changed, [&](auto& triangle) {
      for (uint32_t& vertex : triangle.vertices) vertex = places[first[vertex]];
    });
  });
  mesh.SetPoints(std::move(merged));
}

namespace {

double GetShortestSide(const krTMesh<double>& mesh, const krTTriangle<double>& triangle) {
  const auto getPoint = [&](int i) { return mesh.GetPoints()[triangle.vertices[i]]; };
  return std::sqrt(
      std::min({SquaredDistance(getPoint(0), getPoint(1)), SquaredDistance(getPoint(1), getPoint(2)),
                SquaredDistance(getPoint(2), getPoint(0))}));
}

// How far apart neighbours have the same corner, up to the limit. Only triangles that are much wider tell,
// and 0 comes from those that have no neighbours so near. For each point the list has the first equal one.
double MeasureRounding(const krTMesh<double>& mesh, const std::vector<uint32_t>& first, double limit) {
  const auto& points = mesh.GetPoints();
  std::vector<char> isWide(points.size(), true);
  for (const auto& triangle : mesh.GetTriangles()) {
    // Corners this far apart can't be taken for one point that was rounded differently. A smaller
    // triangle rules out all its corners, and by way of the first equal point also their copies in
    // other triangles.
    if (GetShortestSide(mesh, triangle) > 4 * limit) continue;
    for (const uint32_t vertex : triangle.vertices) isWide[first[vertex]] = false;
  }
  std::vector<krTPoint3d<double>> wide;
  for (size_t i = 0; i < points.size(); ++i) {
    if (first[i] == i && isWide[i]) wide.push_back(points[i]);
  }
  if (wide.empty()) return 0;
  const krWeldedPoints<double> welded = WeldPoints(wide, limit, limit);
  std::vector<double> distances;
  // A point with no other one near it is welded to itself and counts with distance 0.
  for (size_t i = 0; i < wide.size(); ++i)
    distances.push_back(Distance(wide[i], welded.points[welded.indices[i]]));
  // The distance that nine tenths of the points don't exceed; a few points that met by chance
  // don't change it. Of 20 points it is number 18 in ascending order, so when 19 of them have no
  // neighbour the result is 0. As there is at least one point, the position lies within the list.
  const auto most = distances.begin() + static_cast<std::ptrdiff_t>(0.9 * static_cast<double>(wide.size()));
  std::ranges::nth_element(distances, most);
  return std::min(limit, 4 * *most);  // farther out numbers have fewer digits
}

}  // namespace

bool JoinLooseTriangles(krTMesh<double>& mesh) {
  constexpr double kRounding = 2e-6;
  const auto& points = std::as_const(mesh).GetPoints();
  // One that hangs together has about half as many points as triangles, and a strip has two more.
  const size_t most = 3 * mesh.GetNumberOfTriangles() / 2;
  // This cheap test comes before the search. For 100 triangles the limit is 150: separate corners
  // make 300 points, a strip only 102.
  if (points.size() <= most) return false;
  const std::vector<uint32_t> first = FindEqualPoints(points, 0.0);
  size_t distinct = 0;
  for (size_t i = 0; i < first.size(); ++i) distinct += first[i] == i;
  // Corners that agree exactly count once here, so a mesh that only repeats its points isn't
  // changed either.
  if (distinct <= most) return false;
  double largest = 0;
  for (const auto& point : points) {
    for (int axis = 0; axis < 3; ++axis) {
      // The limit is a fraction of the largest coordinate and would be infinite or meaningless
      // with such a value.
      if (!std::isfinite(point[axis])) return false;
      largest = std::max(largest, std::abs(point[axis]));
    }
  }
  for (const auto& triangle : std::as_const(mesh).GetTriangles()) {
    RequireCorners(triangle.vertices, points.size());
  }
  const double rounding = MeasureRounding(mesh, first, kRounding * largest);
  if (rounding == 0) return false;
  auto [joined, places] = WeldPoints(points, rounding, rounding);
  std::vector<krTTriangle<double>> triangles;
  for (krTTriangle<double> triangle : std::as_const(mesh).GetTriangles()) {
    auto& [a, b, c] = triangle.vertices;
    // Must be measured before the indices are replaced below, as must the copies of the corners.
    // The limit is a quarter of the welding distance: at 4e-4 a triangle with a side of 5e-5 drops
    // out when corners meet, while one whose shortest side is 2e-4 keeps its own three points.
    const bool isWide = GetShortestSide(mesh, triangle) > rounding / 4;
    const krTPoint3d<double> own[] = {points[a], points[b], points[c]};
    for (uint32_t* vertex : {&a, &b, &c}) *vertex = places[*vertex];
    if (a == b || b == c || a == c) {
      if (!isWide) continue;
      // No rounding error: it stays as it was.
      a = static_cast<uint32_t>(joined.size());
      b = a + 1;
      c = a + 2;
      joined.insert(joined.end(), std::begin(own), std::end(own));
    }
    triangles.push_back(triangle);
  }
  mesh.ChangeTriangles([&](auto& changed) { changed = std::move(triangles); });
  mesh.SetPoints(std::move(joined));
  return true;
}

void RemoveDuplicateTriangles(krTMesh<double>& mesh) {
  mesh.ChangeTriangles([](auto& triangles) {
    krIndexTable table(triangles.size());
    uint32_t kept = 0;
    for (const auto& triangle : triangles) {
      // Packs the list in place. Each triangle is first copied to the next free slot, since the
      // table compares slots; if it is found, the next one overwrites it. A B A C fills slots 0
      // and 1, finds the second A at 0 and puts C into slot 2. Normals aren't compared, so those
      // of the first one stay.
      triangles[kept] = triangle;
      const auto& corners = triangles[kept].vertices;
      const uint32_t hash = krIndexTable::Hash({corners[0], corners[1], corners[2]});
      const uint32_t first = table.FindOrInsert(hash, kept, [&](uint32_t other) {
        return std::equal(corners, corners + 3, triangles[other].vertices);
      });
      if (first == kept) ++kept;
    }
    triangles.resize(kept);
  });
}

// The body of the template stands in this source, so callers elsewhere can link only these two
// types.
template void MergeMeshPoints(krTMesh<double>&, double, misc::krAutoPointer<interact::krUpdateHandlerBase>);
template void MergeMeshPoints(krTMesh<float>&, float, misc::krAutoPointer<interact::krUpdateHandlerBase>);

}  // namespace cadcam
