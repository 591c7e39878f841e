// A flat layer: u and v are lengths along two perpendicular directions of a plane, and the tool points the
// same way everywhere.
#pragma once

#include "engine/slicer/krlayerdefinition.h"
#include "mathdef/krboundingbox.h"

namespace RotConfSpace {

class KR_EXPORT krPlaneLayerDefinition : public krLayerDefinition {
 public:
  using Point = cadcam::krTPoint3d<double>;

  // The plane runs through the origin. v runs along normal x reference, u along v x normal: that is the
  // reference where it lies in the plane. A reference along the normal leaves the choice to the layer. The
  // ranges are those of the box.
  // The tool axis is normalised in place; with one of length 0 the tool stands on the plane. A zero normal
  // raises 2189.
  krPlaneLayerDefinition(const cadcam::kr3dBoundingBox<double>& box, const Point& origin, const Point& normal,
                         const Point& reference, Point& toolAxis);

  cadcam::krFrame3d GetFrame(double u, double v) const override;
  Point GetPoint(double u, double v) const override { return origin_ + u * uAxis_ + v * vAxis_; }
  double GetUDistance(double u0, double u1, double) const override { return std::abs(u1 - u0); }
  bool IsUPeriodic() const override { return false; }
  double GetUMin() const override { return uMin_; }
  double GetUMax() const override { return uMax_; }
  double GetVMin() const override { return vMin_; }
  double GetVMax() const override { return vMax_; }
  misc::krstring GetKey() const override;

 private:
  Point origin_, toolAxis_, uAxis_, vAxis_;
  double uMin_, uMax_, vMin_, vMax_;
};

}  // namespace RotConfSpace
