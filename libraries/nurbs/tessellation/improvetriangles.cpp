/*
 * Makes the triangles of a plane mesh rounder by exchanging the diagonal of two neighbours when
 * the tip of one lies inside the circle around the other. Edges wait on a stack; each exchange
 * puts the four sides around it back, as their neighbours have changed. Triangles are overwritten
 * in place, so their number, the points and the outline stay the same.
 */
#include "nurbs/tessellation/improvetriangles.h"

#include <unordered_map>

namespace lattix {
namespace {

using PlanePoint = cadcam::krTPoint2d<double>;

// Positive when d lies inside the circle through a, b and c, by a margin that rounding doesn't reach.
bool IsInCircle(const PlanePoint& a, const PlanePoint& b, const PlanePoint& c, const PlanePoint& d) {
  // The corners a, b and c must run counterclockwise, or the sign turns around. The margin grows
  // with size like the value itself, so scaling doesn't matter. For the corners of a square the
  // value is 0, and neither diagonal gives way to the other; without a margin, rounding could
  // exchange them back and forth.
  const PlanePoint p = a - d, q = b - d, r = c - d;
  const double pp = p.SquaredLength(), qq = q.SquaredLength(), rr = r.SquaredLength();
  const double value = pp * q.Cross(r) + qq * r.Cross(p) + rr * p.Cross(q);
  return value > 1e-10 * (pp + qq + rr) * (pp + qq + rr);
}

class Improver {
 public:
  Improver(std::span<const PlanePoint> points, std::span<std::array<uint32_t, 3>> triangles)
      : points_(points), triangles_(triangles) {
    edges_.reserve(3 * triangles.size());
    for (uint32_t i = 0; i < triangles.size(); ++i) Register(i);
  }

  void Run() {
    std::vector<uint64_t> waiting;
    for (const auto& triangle : triangles_) {
      for (int k = 0; k < 3; ++k) waiting.push_back(GetKey(triangle[k], triangle[(k + 1) % 3]));
    }
    // Each exchange makes triangles rounder, so that it ends; the limit only guards against rounding.
    for (size_t left = 100 * waiting.size(); !waiting.empty() && left > 0; --left) {
      const uint64_t key = waiting.back();
      waiting.pop_back();
      Exchange(static_cast<uint32_t>(key >> 32), static_cast<uint32_t>(key), waiting);
    }
  }

 private:
  // Keys have a direction: the two triangles at an inner edge run along it in opposite ways, so
  // each has an entry of its own. The table holds one triangle per key, so no two may run along an
  // edge in the same direction.
  static uint64_t GetKey(uint32_t from, uint32_t to) { return uint64_t{from} << 32 | to; }
  void Register(uint32_t triangle) {
    const auto& corners = triangles_[triangle];
    for (int k = 0; k < 3; ++k) edges_[GetKey(corners[k], corners[(k + 1) % 3])] = triangle;
  }
  // The corner opposite an edge.
  uint32_t GetTip(uint32_t triangle, uint32_t from) const {
    const auto& corners = triangles_[triangle];
    for (int k = 0; k < 3; ++k) {
      if (corners[k] == from) return corners[(k + 2) % 3];
    }
    return from;
  }

  // Keys that an earlier exchange removed and edges at the border, which have no opposite, end
  // here without a change. Otherwise a, b, c and b, a, d become a, d, c and d, b, c, still
  // counterclockwise.
  void Exchange(uint32_t a, uint32_t b, std::vector<uint64_t>& waiting) {
    const auto own = edges_.find(GetKey(a, b)), other = edges_.find(GetKey(b, a));
    if (own == edges_.end() || other == edges_.end()) return;
    const uint32_t first = own->second, second = other->second, c = GetTip(first, a), d = GetTip(second, b);
    const PlanePoint &pa = points_[a], &pb = points_[b], &pc = points_[c], &pd = points_[d];
    if (c == d || !IsInCircle(pa, pb, pc, pd)) return;
    // Both new triangles must have an area.
    if ((pd - pa).Cross(pc - pa) <= 0 || (pc - pb).Cross(pd - pb) <= 0) return;
    edges_.erase(own);
    edges_.erase(GetKey(b, a));
    triangles_[first] = {a, d, c};
    triangles_[second] = {d, b, c};
    // Registering also overwrites the owners of two sides that change hands: the one from a to d
    // goes to the first triangle, the one from b to c to the second.
    Register(first);
    Register(second);
    for (const auto& [from, to] : {std::pair(a, d), {d, b}, {b, c}, {c, a}})
      waiting.push_back(GetKey(from, to));
  }

  std::span<const PlanePoint> points_;
  std::span<std::array<uint32_t, 3>> triangles_;
  std::unordered_map<uint64_t, uint32_t> edges_;
};

}  // namespace

void ImproveTriangles(std::span<const PlanePoint> points, std::span<std::array<uint32_t, 3>> triangles) {
  // A single triangle has no neighbour to exchange an edge with.
  if (triangles.size() > 1) Improver(points, triangles).Run();
}

}  // namespace lattix
