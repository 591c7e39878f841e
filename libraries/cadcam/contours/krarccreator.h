// Planar arcs from points and between lines.
#pragma once

#include <optional>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"

namespace cadcam::krArcCreator {

using Point = krTPoint2d<double>;

// The arc from the start through the middle to the end. Points in line raise, and so do coinciding ones; only
// an end at the start gives the full circle whose diameter reaches to the middle, and that starts at angle 0.
KR_EXPORT misc::krAutoPointer<kr2dArc<double>> CreateArcThroughThreePoints(const Point& start,
                                                                           const Point& middle,
                                                                           const Point& end);

// The same, but a line where the points lie in line or the radius exceeds 1000 times the largest coordinate.
// Empty when the three are equal or the middle does not lie between the others.
KR_EXPORT misc::krAutoPointer<kr2dGeometry<double>> CreateThroughThreePoints(const Point& start,
                                                                             const Point& middle,
                                                                             const Point& end);

// The arc from the end of one line to the start of the next that leaves the first in its direction; empty
// when they meet. Without a center it is the arc that touches both. Raises when the lines are not equally far
// from the center, or the arc's radius is not the given one, each by more than the tolerance. When the
// direction need not be kept, the arc always runs counter-clockwise.
KR_EXPORT misc::krAutoPointer<kr2dArc<double>> CreateArcBetweenLines(const kr2dLine<double>& first,
                                                                     const kr2dLine<double>& second,
                                                                     double radius, double tolerance,
                                                                     const std::optional<Point>& center,
                                                                     bool keepDirection);

}  // namespace cadcam::krArcCreator
