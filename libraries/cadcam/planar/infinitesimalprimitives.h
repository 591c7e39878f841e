// Exact answers about points on an integer grid that never end in a tie.
//
// They are given as if point k were moved by e(k) * (1, d), where d is infinitesimal and so is every e(k),
// each one against the e before it: point 0 moves the farthest. No three points lie in line then, and two
// segments meet only in a proper crossing or in a common end point.
#pragma once

#include <cstdint>
#include <vector>

namespace cadcam::kr2dPolygonSimplify::detail {

// Coordinates up to 2^25 in magnitude.
struct GridPoint {
  int64_t x, y;
  friend bool operator==(const GridPoint&, const GridPoint&) = default;
};

class InfinitesimalPrimitives {
 public:
  using Index = uint32_t;
  // A directed segment between two points.
  struct Segment {
    Index from, to;
  };

  explicit InfinitesimalPrimitives(const std::vector<GridPoint>& points) : points_(points) {}

  // +1 when i, j, k turn counter-clockwise, else -1; the three differ.
  int StableOrientFast(Index i, Index j, Index k) const;
  bool IsAbove(Index i, Index j) const;

  // 0 when the segments don't cross; +1 when the second comes from the left of the first, -1 from its right.
  int SegmentsCross(Segment first, Segment second) const;
  // The same against the ray from a point towards +x, seen from the ray: +1 when the segment runs upwards.
  int RayCrosses(Index start, Segment segment) const;

  // A segment that crosses the base of a comparison, with the sign that SegmentsCross(base, segment) gave.
  struct Crossing {
    Segment segment;
    int sign;
  };
  // Whether the base, run from its start, meets the first segment before the second.
  bool CompareIntersections(Segment base, const Crossing& first, const Crossing& second) const;

 private:
  int GetConcurrencySign(const Segment (&segments)[3]) const;

  const std::vector<GridPoint>& points_;
};

}  // namespace cadcam::kr2dPolygonSimplify::detail
