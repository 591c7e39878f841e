// The points that lines and arcs have in common, pair by pair. See krintersection.h for the records and for
// curves of any class.
//
// A line or arc no longer than kPointTolerance counts as a point, which meets what lies as near.
#pragma once

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/intersect/krintersection.h"

namespace cadcam::krIntersection {

constexpr double kPointTolerance = 1e-12;

// Overlapping lines meet in those of their end points that lie on the other one.
std::vector<IntersectionRecord> IntersectLines(const kr2dLine<double>& first, const kr2dLine<double>& second);
// A touching line gives the same record twice.
std::vector<IntersectionRecord> IntersectLineArc(const kr2dLine<double>& line, const kr2dArc<double>& arc);
// The same points for both orders of the arcs. Arcs on one circle have none.
std::vector<IntersectionRecord> IntersectArcs(const kr2dArc<double>& first, const kr2dArc<double>& second);

void SwapParameters(std::vector<IntersectionRecord>& records);

}  // namespace cadcam::krIntersection
