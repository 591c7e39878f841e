// Borders of a half-edge mesh, and how they are cut, ordered and started.
#pragma once

#include <cstdint>
#include <vector>

#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// A stretch of a border. Each half-edge has its triangle and leads to the next point, so that there is one
// point more; curves that were joined may leave gaps between their half-edges.
struct krSilhouetteCurve {
  std::vector<uint32_t> halfedges;
  std::vector<cadcam::krTPoint3d<double>> points;

  bool IsClosed() const { return points.size() > 1 && points.front() == points.back(); }
  double GetLength() const;
  // Between two of the points, with both.
  krSilhouetteCurve GetPiece(size_t first, size_t last) const;
};

// The pieces from corner to corner, at least one. Corners turn by more than 15 degrees, whether at one point
// or on a hundredth of the length.
std::vector<krSilhouetteCurve> SplitClosedCurveAtCorners(const krSilhouetteCurve& loop);

// Those come first that reach the farthest along the contour.
void SortCurvesByContourSpan(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                             std::vector<krSilhouetteCurve>& curves);

// Makes the point with the lowest t on the contour the first and the last one. Points that are no closed
// curve become one.
void StartClosedPolylineAtLowestT(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                                  std::vector<cadcam::krTPoint3d<double>>& points);

}  // namespace RotConfSpace
