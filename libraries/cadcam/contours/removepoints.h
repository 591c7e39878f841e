// Leaves out the points of planar polylines where they don't turn.
//
// From the start on, the next point that stays is the last one before the first segment that misses some
// point between by more than the tolerance. Fewer than three points stay as they are.
#pragma once

#include <span>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "misc/krupdatehandlerbase.h"

namespace cadcam::kr2dPolyLineUtils {

// The start of a closed polyline goes too when it lies on a straight run, unless the seam is kept; the
// polyline starts at its next point then.
KR_EXPORT kr2dPolyLine<double> CreateReduced(const kr2dPolyLine<double>& polyline, double tolerance,
                                             bool keepSeam);
// The same in place.
KR_EXPORT void RemovePoints(kr2dPolyLine<double>& polyline, double tolerance, bool keepSeam,
                            misc::krAutoPointer<interact::krUpdateHandlerBase> handler = {});
KR_EXPORT void RemovePoints(std::vector<kr2dPolyLine<double>>& polylines, double tolerance, bool keepSeam,
                            misc::krAutoPointer<interact::krUpdateHandlerBase> handler = {});

// The indices of the points of a run that stay, its first and its last point among them.
std::vector<size_t> FindKeptPoints(std::span<const krTPoint2d<double>> run, double tolerance);

}  // namespace cadcam::kr2dPolyLineUtils
