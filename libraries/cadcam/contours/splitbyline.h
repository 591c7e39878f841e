// Cuts lines and arcs of the plane where they cross a directed line.
//
// Points on the line count as left of it. What lies left is appended to one list, the rest to another. A
// crossing within 1e-6 of an end of the element cuts nothing off.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"

namespace cadcam {

using kr2dPieces = std::vector<misc::krAutoPointer<kr2dGeometry<double>>>;

// The parts of the arc before and after a point on it, which join exactly. A point within 1e-12 of an end
// raises.
KR_EXPORT void SplitArcAtPoint(const kr2dArc<double>& arc, const krTPoint2d<double>& p,
                               misc::krAutoPointer<kr2dArc<double>>& first,
                               misc::krAutoPointer<kr2dArc<double>>& second);

// Cuts at crossings with the segment between the ends of the cutting line. Where that segment overlaps the
// line, the answer is false and nothing is appended.
KR_EXPORT bool SplitLineByLine(const kr2dLine<double>& line, const kr2dLine<double>& cut, kr2dPieces& left,
                               kr2dPieces& right);
KR_EXPORT void SplitArcByLine(const kr2dArc<double>& arc, const kr2dLine<double>& cut, kr2dPieces& left,
                              kr2dPieces& right);

}  // namespace cadcam
