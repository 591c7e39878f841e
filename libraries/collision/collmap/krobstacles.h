// Points that tools are kept clear of, with a search tree. Copies share it.
#pragma once

#include <vector>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "misc/krautopointer.h"

namespace collMap {

class krObstacles {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Tree = cadcam::krBinarySpatialTree<Point, cadcam::kr3dBoundingBox<double>>;

  krObstacles(const std::vector<Point>& points = {})
      : tree_(misc::MakeAutoPointer<Tree>(
            points, [](const Point& p) { return cadcam::kr3dBoundingBox<double>(p, p); },
            cadcam::krBinarySpatialTreeSettings{.maxLeafSize = 16})) {}

  const Tree& GetTree() const { return *tree_; }

 private:
  misc::krAutoPointer<const Tree> tree_;
};

}  // namespace collMap
