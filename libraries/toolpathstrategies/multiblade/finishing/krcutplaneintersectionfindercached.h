// Finds where a section passes a plane from below.
//
// Planes one after the other mostly pass the same two places: these are tried first.
#pragma once

#include <vector>

#include "cadcam/spatial/krbinaryspatialtree.h"

namespace RotConfSpace {

class krCutPlaneIntersectionFinderCached {
 public:
  using Point = cadcam::krTPoint3d<double>;

  struct Item {  // a straight piece of the section, with its parameters
    Point start;
    double startParameter;
    Point end;
    double endParameter;
  };

  explicit krCutPlaneIntersectionFinderCached(std::vector<Item> items);

  // A piece that begins below the plane and ends on it or above. False when there is none.
  bool Find(const Point& onPlane, const Point& normal, Item& found);

 private:
  cadcam::krBinarySpatialTree<Item, cadcam::kr3dBoundingBox<double>> tree_;
  std::vector<Item> lastHits_;
  size_t replaced_ = 0;
};

}  // namespace RotConfSpace
