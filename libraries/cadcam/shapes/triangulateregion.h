// Cuts regions of the plane into triangles.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

// The corners of a triangle, counter-clockwise, as indices of points.
using krIndexTriangle = std::array<uint32_t, 3>;

// The region between an outline, the first loop, and the holes in it. A loop lists indices of points in
// either direction and may end with its first point. It may touch itself in corners and run back along
// itself: pieces that hang together by such bridges are regions of their own. Loops that cross, touch each
// other or lie outside the outline raise krWMException 7053.
KR_EXPORT std::vector<krIndexTriangle> TriangulateRegion(std::span<const krTPoint2d<double>> points,
                                                         const std::vector<std::vector<uint32_t>>& loops);

// The same for polylines, of which open ones raise 2192. A region has no triangles when one of its polylines
// has less than three points, no area, or no width or height.
KR_EXPORT std::vector<std::array<krTPoint2d<double>, 3>> TriangulatePolygonWithHoles(
    const std::vector<kr2dPolyLine<double>>& region);

}  // namespace cadcam
