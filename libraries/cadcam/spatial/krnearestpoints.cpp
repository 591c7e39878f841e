/*
 * Holds a few difference points of two convex bodies and shrinks them to those around the point
 * nearest to the origin. FindNearestPoints adds one corner at a time and calls Reduce after each.
 * A true answer leaves at most three corners, so the array of four has room for the next. The
 * weights fit the corners only after Reduce, and GetResult relies on them.
 */
#include "cadcam/spatial/krnearestpoints.h"

#include <algorithm>

namespace dt {

bool krDifferenceSimplex::Add(const Point& a, const Point& b) {
  const Point difference = a - b;
  for (int i = 0; i < count_; ++i) {
    // A repeated corner brings no progress; the simplex stays as Reduce left it, ready for
    // GetResult.
    if (corners_[i].difference == difference) return false;
  }
  corners_[count_++] = {difference, a, b, 1};
  return true;
}

void krDifferenceSimplex::Keep(std::initializer_list<Corner> corners) {
  Corner kept[3];
  count_ = 0;
  nearest_ = {};
  for (const Corner& corner : corners) {
    nearest_ += corner.difference * corner.weight;
    kept[count_++] = corner;
  }
  std::copy_n(kept, count_, corners_);
}

void krDifferenceSimplex::ReduceToSegment(const Corner& a, const Corner& b) {
  const Point way = b.difference - a.difference;
  // For the differences (-1, 2, 0) and (3, 2, 0) the share is 4 / 16 = 0.25 and the nearest point
  // (0, 2, 0). Coinciding ends get share 0, which keeps a.
  const double square = way.SquaredLength(), share = square > 0 ? -way.Dot(a.difference) / square : 0;
  if (share <= 0) return Keep({{a.difference, a.a, a.b, 1}});
  if (share >= 1) return Keep({{b.difference, b.a, b.b, 1}});
  Keep({{a.difference, a.a, a.b, 1 - share}, {b.difference, b.a, b.b, share}});
}

void krDifferenceSimplex::ReduceToTriangle(const Corner& a, const Corner& b, const Corner& c) {
  const Point &p = a.difference, &q = b.difference, &r = c.difference;
  const Point normal = (q - p).Cross(r - p);
  const double square = normal.SquaredLength();
  // The shares of the corners at the foot of the origin.
  const double atA = q.Cross(r).Dot(normal), atB = r.Cross(p).Dot(normal), atC = p.Cross(q).Dot(normal);
  // With all three positive the foot lies inside the triangle. Otherwise, or without an area, the
  // nearest point lies on an edge.
  if (square > 0 && atA > 0 && atB > 0 && atC > 0) {
    const double sum = atA + atB + atC;
    return Keep({{p, a.a, a.b, atA / sum}, {q, b.a, b.b, atB / sum}, {r, c.a, c.b, atC / sum}});
  }
  krDifferenceSimplex best;
  for (const auto& [from, to] : {std::pair(&a, &b), std::pair(&b, &c), std::pair(&c, &a)}) {
    krDifferenceSimplex edge;
    edge.ReduceToSegment(*from, *to);
    if (best.count_ == 0 || edge.nearest_.SquaredLength() < best.nearest_.SquaredLength()) best = edge;
  }
  *this = best;
}

bool krDifferenceSimplex::ReduceTetrahedron() {
  krDifferenceSimplex best;
  for (int top = 0; top < 4; ++top) {
    const Corner &a = corners_[(top + 1) % 4], &b = corners_[(top + 2) % 4], &c = corners_[(top + 3) % 4];
    const Point normal = (b.difference - a.difference).Cross(c.difference - a.difference);
    const double ofTop = normal.Dot(corners_[top].difference - a.difference),
                 ofOrigin = -normal.Dot(a.difference);
    // On a flat one each face counts.
    const double slack = 1e-12 * normal.Length() * (corners_[top].difference - a.difference).Length();
    if (std::abs(ofTop) > slack && ofOrigin * ofTop > 0) {
      // The origin is on the top's side of this face, so the face is left out. The ratio of their
      // heights is the weight of the top; with all four faces left out, the weights add up to 1.
      corners_[top].weight = ofOrigin / ofTop;
      continue;
    }
    krDifferenceSimplex face;
    face.ReduceToTriangle(a, b, c);
    if (best.count_ == 0 || face.nearest_.SquaredLength() < best.nearest_.SquaredLength()) best = face;
  }
  if (best.count_ == 0) return false;
  *this = best;
  return true;
}

bool krDifferenceSimplex::Reduce() {
  // Copies: the corners get overwritten.
  const Corner a = corners_[0], b = corners_[1], c = corners_[2];
  if (count_ == 1) return Keep({a}), true;
  if (count_ == 2) return ReduceToSegment(a, b), true;
  if (count_ == 3) return ReduceToTriangle(a, b, c), true;
  if (ReduceTetrahedron()) return true;
  // All four corners stay with the weights from ReduceTetrahedron, and the zero makes the distance
  // 0.
  nearest_ = {};
  return false;
}

krNearestPoints krDifferenceSimplex::GetResult() const {
  krNearestPoints result{nearest_.Length(), {}, {}};
  for (int i = 0; i < count_; ++i) {
    // The same weights on both bodies make result.a - result.b the nearest difference.
    result.a += corners_[i].a * corners_[i].weight;
    result.b += corners_[i].b * corners_[i].weight;
  }
  return result;
}

krNearestPoints GetNearestPoints(const cadcam::krTriangleCorners& a, const cadcam::krTriangleCorners& b,
                                 double limit) {
  return FindNearestPoints([&](const Point& direction) { return GetFarthestCorner(a, direction); },
                           [&](const Point& direction) { return GetFarthestCorner(b, direction); }, limit);
}

}  // namespace dt
