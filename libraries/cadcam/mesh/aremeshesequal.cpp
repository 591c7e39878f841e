/*
 * Decides whether two meshes have the same triangles within a tolerance, whatever their order.
 * Shared arrays and differing counts settle it at once; then the triangles are compared pair by
 * pair in order. If that breaks off, a tree over the centroids of b yields candidates for each
 * triangle of a, and both meshes must be covered completely.
 */
#include "cadcam/mesh/aremeshesequal.h"

#include <algorithm>
#include <numeric>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "platform/os/largepages.h"

namespace cadcam {

namespace {

using Point = krTPoint3d<double>;
using Box = kr3dBoundingBox<double>;

struct Triangle {
  Point corners[3];
  Point centroid;
};

Triangle GetTriangle(const krTMesh<double>& mesh, size_t i) {
  const Point a = mesh.GetTrianglePoint(i, 0), b = mesh.GetTrianglePoint(i, 1),
              c = mesh.GetTrianglePoint(i, 2);
  return {{a, b, c}, (a + b + c) / 3};
}

// Several corners of b may lie at one corner of a.
bool TrianglesMatch(const Triangle& a, const Triangle& b, double squaredTolerance) {
  const auto isNear = [&](const Point& p, const Point& q) {
    return SquaredDistance(p, q) <= squaredTolerance;
  };
  return isNear(a.centroid, b.centroid) && std::ranges::all_of(b.corners, [&](const Point& p) {
           return std::ranges::any_of(a.corners, [&](const Point& q) { return isNear(p, q); });
         });
}

// Normals at right angles, with product 0, still count as the same side.
bool FaceSameSide(const Triangle& a, const Triangle& b) {
  const auto& [a0, a1, a2] = a.corners;
  const auto& [b0, b1, b2] = b.corners;
  return GetFaceNormal(a0, a1, a2).Dot(GetFaceNormal(b0, b1, b2)) >= 0;
}

}  // namespace

bool AreMeshesEqual(const krTMesh<double>& a, const krTMesh<double>& b, double tolerance,
                    bool compareNormals) {
  // Copies share their arrays until one side changes.
  if (&a.GetPoints() == &b.GetPoints() && &a.GetTriangles() == &b.GetTriangles()) return true;
  if (a.GetNumberOfTriangles() != b.GetNumberOfTriangles()) return false;
  const size_t count = a.GetNumberOfTriangles();
  const double squared = tolerance * tolerance;
  const auto areCounterparts = [&](const Triangle& first, const Triangle& second) {
    return TrianglesMatch(first, second, squared) && (!compareNormals || FaceSameSide(first, second));
  };
  // The triangles of most equal meshes stand in the same order.
  size_t inOrder = 0;
  while (inOrder < count && areCounterparts(GetTriangle(a, inOrder), GetTriangle(b, inOrder))) ++inOrder;
  // Also reached by two meshes without triangles, whatever their points.
  if (inOrder == count) return true;

  std::vector<Triangle> triangles;
  os::ReserveLarge(triangles, count);
  for (size_t i = 0; i < count; ++i) triangles.push_back(GetTriangle(b, i));
  std::vector<uint32_t> numbers(count);
  std::iota(numbers.begin(), numbers.end(), 0);
  // Boxes hold just the centroids: counterparts must have near centroids, so the search within the
  // tolerance misses none.
  const krBinarySpatialTree<uint32_t, Box> tree(
      std::move(numbers), [&](uint32_t i) { return Box(triangles[i].centroid, triangles[i].centroid); });

  std::vector<bool> isMatched(count);
  for (size_t k = 0; k < count; ++k) {
    const Triangle triangle = GetTriangle(a, k);
    bool isFound = false;
    tree.Visit([&](const Box& box) { return box.GetSquaredDistance(triangle.centroid) <= squared; },
               [&](uint32_t i) {
                 // A triangle of b may serve several of a; isMatched records which ones were used
                 // at all.
                 if (areCounterparts(triangle, triangles[i])) isFound = isMatched[i] = true;
                 return false;
               });
    if (!isFound) return false;
  }
  // Needed for repeated triangles: with T, T in a and T, U in b, both of a find T, but U stays
  // unmatched.
  return std::ranges::all_of(isMatched, std::identity());
}

}  // namespace cadcam
