// The convex hull of points in space.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

// Fills the output with the hull's triangles, three points each, in an order that depends on the input alone.
// A set that is flat within the tolerance, a fraction of its extent, has none; so has one thinner than 1e-5
// of its extent, unless the search is exact, which takes some hundred times as long. Coordinates that aren't
// finite raise 3514. The time grows with the square of the number of points on the hull: 10,000 take about
// half a second.
template <class T>
void ConvexHullTriangles(const std::vector<krTPoint3d<T>>& points, std::vector<krTPoint3d<T>>& triangles,
                         T tolerance, bool isExact = false);

extern template KR_EXPORT void ConvexHullTriangles(const std::vector<krTPoint3d<double>>&,
                                                   std::vector<krTPoint3d<double>>&, double, bool);
extern template KR_EXPORT void ConvexHullTriangles(const std::vector<krTPoint3d<float>>&,
                                                   std::vector<krTPoint3d<float>>&, float, bool);

}  // namespace cadcam
