// The nearest points of a surface.
#pragma once

#include "platform/nurbskit/kitsurface.h"

namespace kit {

struct Foot {
  double u = 0, v = 0;
  Point point;
};

// Takes samples of the surface once. Queries are then safe from many threads at once; the surface must
// outlive the projector.
class KR_EXPORT SurfaceProjector {
 public:
  explicit SurfaceProjector(const Surface& surface);

  // The places of the surface, its border included, that are nearer to the point than all around them and not
  // farther away than the limit; the nearest one first.
  std::vector<Foot> FindFeet(const Point& point, double maxDistance) const;
  // The place next to a given one, if there is one within the limit: steps down from there.
  Foot Approach(const Point& point, double u, double v) const;

 private:
  const Surface& surface_;
  std::vector<double> u_, v_;
  std::vector<Point> samples_;  // at all pairs
};

}  // namespace kit
