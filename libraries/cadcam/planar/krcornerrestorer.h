// Keeps corners in their places while regions are combined again and again.
#pragma once

#include <vector>

#include "cadcam/spatial/krboundingboxestree.h"
#include "mathdef/krtpoint.h"

namespace cadcam {

class krCornerRestorer {
 public:
  using Point = krTPoint2d<double>;

  // Takes the corners of the regions that are combined, and how far rounding may have moved them.
  krCornerRestorer(const std::vector<Point>& corners, double reach);

  // Moves the points of a loop back to the nearest corner within reach, and takes out those that are no
  // corner and lie on the straight way between others. The loop ends with its first point.
  void Restore(std::vector<Point>& loop) const;

 private:
  const double reach_;
  const krBoundingBoxesTree corners_;
};

}  // namespace cadcam
