// Where straight lines meet a surface.
#pragma once

#include "mathdef/krboundingbox.h"
#include "nurbs/kit/kitsurfaceprojector.h"

namespace kit {

// Takes the surface apart once. Queries are then safe from many threads at once; the surface must outlive
// this object.
class KR_EXPORT SurfaceRays {
 public:
  explicit SurfaceRays(const Surface& surface);

  // All places that the ray meets, in their order; none for a direction without a length. A place on a seam
  // is found once. Where the ray runs in the surface, some places stand for the stretch, its ends among them.
  std::vector<Foot> FindHits(const Point& origin, const Point& direction) const;

 private:
  struct Patch {
    Interval u, v;
    std::vector<cadcam::krControlPoint> net;
    cadcam::kr3dBoundingBox<double> box;
  };
  const Surface& surface_;
  std::vector<Patch> patches_;  // between the knots
};

}  // namespace kit
