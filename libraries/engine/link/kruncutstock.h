// What a job has still to cut: tools that lean over the layer may meet it far from where a cut ends.
#pragma once

#include <vector>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "engine/cuts/tpcuts.h"

class krUncutStock {
 public:
  krUncutStock() = default;
  // The cuts are in the job's coordinates. Layers are so far apart at most.
  krUncutStock(const TPCuts& cuts, double toolRadius, double layerHeight);

  // How far the tool must go up along its axis until it is past all that is left after the first cuts; at
  // least the lowest height.
  double GetHeight(const CIntersectionPoint& place, size_t cutsDone, double lowest) const;
  // How far the tool must go up along its axis until it has passed all cuts beside it, done or not.
  double GetTop(const CIntersectionPoint& place) const;

 private:
  using Point = CIntersectionPoint::Point;
  struct Place {
    Point center;  // of the tool's tip
    Point normal;  // of the layer
    size_t cut;
  };
  Point GetCenter(const CIntersectionPoint& point) const {
    return point.position + Point(point.toolAxis) * toolRadius_;
  }

  double toolRadius_ = 0, layerHeight_ = 0;
  cadcam::krBinarySpatialTree<Place, cadcam::kr3dBoundingBox<double>> places_;
};
