// Whether and where polylines meet other curves, and which parts of them lie inside closed ones.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dline.h"
#include "cadcam/intersect/krpointlocation.h"

namespace cadcam::krIntersection {

// The boxes of the segments, numbered by their first points.
KR_EXPORT krBoundingBoxesTree BuildSegmentTree(const kr2dPolyLine<double>& polyline);

// Within 1e-12; a single point must be equal.
KR_EXPORT bool IsPointOnPolyLine(const krTPoint2d<double>& p, const kr2dPolyLine<double>& polyline);
KR_EXPORT bool PolyLinesIntersect(const kr2dPolyLine<double>& first, const kr2dPolyLine<double>& second);

// Append where the polyline meets the line or the other curve, as parameters on that one. They come in the
// order of the segments and repeat at points of the polyline. True when there are some.
KR_EXPORT bool GetLineParametersAlongPolyLine(const kr2dLine<double>& line,
                                              const kr2dPolyLine<double>& polyline,
                                              std::vector<double>& parameters);
KR_EXPORT bool GetParametersAlongPolyLine(const kr2dGeometry<double>& geometry,
                                          const kr2dPolyLine<double>& polyline,
                                          std::vector<double>& parameters);

// Whether some part of the polyline lies there relative to the closed one. The parts between the points where
// they meet are told by their middles; nearer than this to the closed polyline they lie on it. With the
// closed one prepared, many others are told faster.
inline constexpr double kPieceTolerance = 1e-11;
KR_EXPORT bool IsSomeOfPolyLineIn(const kr2dPolyLine<double>& polyline, const kr2dPolyLine<double>& closed,
                                  PointLocation location, const krPointLocator* preparedClosed = nullptr);
inline bool IsSomeOfPolyLineInside(const kr2dPolyLine<double>& polyline, const kr2dPolyLine<double>& closed) {
  return IsSomeOfPolyLineIn(polyline, closed, PointLocation::Inside);
}
inline bool IsSomeOfPolyLineOutside(const kr2dPolyLine<double>& polyline,
                                    const kr2dPolyLine<double>& closed) {
  return IsSomeOfPolyLineIn(polyline, closed, PointLocation::Outside);
}

// Whether the regions of two closed polylines, or the polylines themselves, have a point in common.
KR_EXPORT bool ClosedPolyLinesOverlap(const kr2dPolyLine<double>& first, const kr2dPolyLine<double>& second);

}  // namespace cadcam::krIntersection
