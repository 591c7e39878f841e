// Offsets of planar outlines that change with the height.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace intersect {

// The direction of the line in degrees, from 0 to below 360. A line of no length raises.
KR_EXPORT double GetLineAngle(const cadcam::kr2dLine<double>& line);

class KR_EXPORT kr2dVariableOffsetter {
 public:
  enum class Side { Left, Right };
  explicit kr2dVariableOffsetter(Side side) : side_(side) {}

  // Moves each vertex sideways by its own distance and rounds the corners: lo where y is 0, and hi where y is
  // as large as the polyline is high. Only distances of the kept sign count, any other is 0. No polyline
  // gives no contour; a single point raises.
  cadcam::kr2dContour<double> Offset(const cadcam::kr2dPolyLine<double>& polyline, double lo, double hi,
                                     bool keepNonNegative) const;

 private:
  Side side_;
};

}  // namespace intersect
