#include "cadcam/planar/infinitesimalprimitives.h"

#include <algorithm>
#include <utility>

namespace cadcam::kr2dPolygonSimplify::detail {

namespace {

using Index = InfinitesimalPrimitives::Index;
using Segment = InfinitesimalPrimitives::Segment;
// Three lines through grid points give determinants of up to 107 bits.
using Wide = __int128;

template <class T>
int Sign(T value) {
  return (value > 0) - (value < 0);
}

// The side of the line through p and q on which a step along (1, d) leads; 0 for equal points.
int GetStepSide(const GridPoint& p, const GridPoint& q) {
  return p.y != q.y ? Sign(p.y - q.y) : Sign(q.x - p.x);
}

// A point or a line in homogeneous coordinates.
struct Homogeneous {
  Wide x, y, w;
  Homogeneous Cross(const Homogeneous& b) const {
    return {y * b.w - w * b.y, w * b.x - x * b.w, x * b.y - y * b.x};
  }
  Wide Dot(const Homogeneous& b) const { return x * b.x + y * b.y + w * b.w; }
};

Homogeneous GetLine(const GridPoint& p, const GridPoint& q) {
  return {p.y - q.y, q.x - p.x, p.x * q.y - p.y * q.x};
}

}  // namespace

bool InfinitesimalPrimitives::IsAbove(Index i, Index j) const {
  const int64_t rise = points_[i].y - points_[j].y;
  return rise != 0 ? rise > 0 : i < j;
}

int InfinitesimalPrimitives::StableOrientFast(Index i, Index j, Index k) const {
  const GridPoint &p = points_[i], &q = points_[j], &r = points_[k];
  const int64_t area = (q.x - p.x) * (r.y - p.y) - (q.y - p.y) * (r.x - p.x);
  if (area != 0) return Sign(area);

  // Turn the triple so that i moves the farthest: that decides unless the other two coincide.
  if (j < i && j < k) return StableOrientFast(j, k, i);
  if (k < i && k < j) return StableOrientFast(k, i, j);
  if (q != r) return GetStepSide(q, r);
  // Then the second farthest decides, and three equal points turn clockwise in the order of their numbers.
  if (p != q) return j < k ? GetStepSide(r, p) : GetStepSide(p, q);
  return j < k ? -1 : 1;
}

int InfinitesimalPrimitives::SegmentsCross(Segment first, Segment second) const {
  if (first.from == second.to || first.to == second.from) return 0;
  const int side = StableOrientFast(first.from, first.to, second.from);
  if (side == StableOrientFast(first.from, first.to, second.to)) return 0;
  if (StableOrientFast(second.from, second.to, first.from) ==
      StableOrientFast(second.from, second.to, first.to)) {
    return 0;
  }
  return side;
}

int InfinitesimalPrimitives::RayCrosses(Index start, Segment segment) const {
  const bool isRising = IsAbove(segment.to, start);
  if (isRising == IsAbove(segment.from, start)) return 0;
  const int side = StableOrientFast(segment.from, segment.to, start);
  return isRising == (side > 0) ? side : 0;
}

// The sign of the determinant of the three lines, which vanishes when they meet in one point. Moving the end
// points turns it into a polynomial in the e(k); its largest term that isn't 0 decides. As all points move
// along one direction, terms with both ends of a segment or with all three segments vanish.
int InfinitesimalPrimitives::GetConcurrencySign(const Segment (&segments)[3]) const {
  Homogeneous lines[3];
  for (int i = 0; i < 3; ++i) lines[i] = GetLine(points_[segments[i].from], points_[segments[i].to]);
  if (const int sign = Sign(lines[0].Dot(lines[1].Cross(lines[2])))) return sign;

  struct End {
    Index index;
    int segment;
    int sign;                // of its part in the line
    const GridPoint* other;  // the end that stays
  };
  End ends[6];
  for (int i = 0; i < 3; ++i) {
    ends[2 * i] = {segments[i].from, i, 1, &points_[segments[i].to]};
    ends[2 * i + 1] = {segments[i].to, i, -1, &points_[segments[i].from]};
  }
  std::sort(std::begin(ends), std::end(ends), [](const End& a, const End& b) { return a.index < b.index; });

  const auto moveOne = [&](const End& end) {
    const Homogeneous meeting = lines[(end.segment + 1) % 3].Cross(lines[(end.segment + 2) % 3]);
    const int sign = Sign(end.other->y * meeting.w - meeting.y);
    return end.sign * (sign ? sign : Sign(meeting.x - end.other->x * meeting.w));
  };
  const auto moveTwo = [&](const End& a, const End& b) {
    if (a.segment == b.segment) return 0;
    const Segment& still = segments[3 - a.segment - b.segment];
    const int order = (a.segment + 1) % 3 == b.segment ? 1 : -1;
    return order * a.sign * b.sign * GetStepSide(points_[still.from], points_[still.to]) *
           GetStepSide(*a.other, *b.other);
  };
  // From the largest term down: e0, e1, e0 e1, e2, e0 e2, e1 e2, e3, ...
  for (int i = 0; i < 6; ++i) {
    if (const int sign = moveOne(ends[i])) return sign;
    for (int j = 0; j < i; ++j) {
      if (const int sign = moveTwo(ends[j], ends[i])) return sign;
    }
  }
  return 0;
}

bool InfinitesimalPrimitives::CompareIntersections(Segment base, const Crossing& first,
                                                   const Crossing& second) const {
  const Segment s = first.segment, t = second.segment;
  // Consecutive segments: the turn between them tells.
  if (s.from == t.to) return StableOrientFast(t.from, t.to, s.to) * first.sign > 0;
  if (s.to == t.from) return StableOrientFast(s.from, s.to, t.to) * first.sign > 0;
  return GetConcurrencySign({base, s, t}) * first.sign * second.sign > 0;
}

}  // namespace cadcam::kr2dPolygonSimplify::detail
