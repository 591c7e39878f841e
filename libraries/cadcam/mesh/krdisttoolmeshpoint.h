// The nearest point of triangle meshes, for many query points.
#pragma once

#include <map>
#include <memory>

#include "cadcam/mesh/krtmesh.h"

namespace distTool {

// Built once from a copy of the triangles, then asked from any number of threads at the same time. Answers
// don't depend on earlier queries, but points that move in small steps are answered faster.
class KR_EXPORT krDistToolMeshPoint {
 public:
  using Point = cadcam::krTPoint3d<double>;

  struct Result {
    double distance;
    Point closest;
    // Of the nearest triangle; of several that are equally near the first one. It is not of unit length.
    Point normal;
    size_t triangle;  // among the triangles of all meshes, in the order of their keys, those without area
                      // left out
    int meshKey;
  };

  // Triangles with an edge or an area of 1e-12 or less, or with corners that aren't finite, are left out.
  // Without any other, all answers are the first corner of the first triangle; without any mesh they are the
  // origin, with the mesh key -1.
  explicit krDistToolMeshPoint(const std::map<int, const cadcam::krTMesh<double>*>& meshes);
  ~krDistToolMeshPoint();

  Result FindClosest(const Point& p) const;
  double GetDistance(const Point& p) const { return FindClosest(p).distance; }
  void GetTriangleCorners(size_t triangle, Point& p0, Point& p1, Point& p2) const;

 private:
  struct Data;
  std::unique_ptr<Data> data_;
};

}  // namespace distTool
