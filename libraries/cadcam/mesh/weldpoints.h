// Points that agree within a tolerance become one, within a list and between lists.
#pragma once

#include <cstdint>
#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

// The order of welded points: the first of x, y and z that differs by more than the tolerance decides.
// It is an order only among points without chains: a near b, b near c, but a not near c.
template <class T>
bool IsLessWithTolerance(const krTPoint3d<T>& a, const krTPoint3d<T>& b, T tolerance) {
  if (std::abs(a.x - b.x) > tolerance) return a.x < b.x;
  if (std::abs(a.y - b.y) > tolerance) return a.y < b.y;
  return std::abs(a.z - b.z) > tolerance && a.z < b.z;
}

template <class T>
struct krWeldedPoints {
  std::vector<krTPoint3d<T>> points;
  std::vector<uint32_t> indices;  // for each point given, its place among the points above
};

// Sorts points with one tolerance and makes neighbours one that agree with the first of them within another,
// in every coordinate. Equal points always become one. The coordinates must be finite.
template <class T>
krWeldedPoints<T> WeldPoints(const std::vector<krTPoint3d<T>>& points, T sortTolerance, T weldTolerance);

template <class T>
struct krMergedPoints {
  std::vector<krTPoint3d<T>> points;
  std::vector<std::vector<uint32_t>> indices;  // for each list given, the places of its points
  std::vector<size_t> finished;                // the lists in the order in which they ran out of points
};

// Merges lists of sorted points into one. Points of different lists that meet become one, which has the
// coordinates of the first such list. Lists that run out together finish in descending order.
// Lists that aren't sorted give a valid result too, with fewer points made one.
template <class T>
krMergedPoints<T> MergePoints(const std::vector<const std::vector<krTPoint3d<T>>*>& lists, T tolerance);

}  // namespace cadcam
