// What lies within a distance of some triangles.
#pragma once

#include <vector>

#include "cadcam/spatial/closestpointontriangle.h"
#include "cadcam/spatial/krbinaryspatialtree.h"

class SurfaceBand {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Triangle = cadcam::krTriangleCorners;

  SurfaceBand() = default;
  SurfaceBand(std::vector<Triangle> triangles, double distance);

  // Whether all of the way from one point to the other does.
  bool Contains(const Point& start, const Point& end) const;

 private:
  std::vector<Triangle> triangles_;
  cadcam::krBinarySpatialTree<uint32_t, cadcam::kr3dBoundingBox<double>> tree_;  // of their numbers
  double distance_ = 0;
};
