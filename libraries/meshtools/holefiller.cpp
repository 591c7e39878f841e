/*
 * Closes holes in an indexed mesh with triangles, trying the best lid first and falling back to
 * simpler ones. The constructor gathers the edges that already join border points. Fill then asks
 * for the lid of least area, next for a slit or flat lid, and at last makes a fan round a new
 * point. Each lid's triangles and edges are entered at once, so the lids of later holes keep clear
 * of them.
 */
#include "meshtools/holefiller.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "cadcam/mesh/edgekey.h"
#include "cadcam/shapes/clipears.h"

namespace meshtools {
namespace {

using Point = IndexedMesh::Point;

std::array<uint64_t, 3> GetEdges(const IndexedMesh::Triangle& triangle) {
  const auto& [a, b, c] = triangle;
  return {cadcam::GetEdgeKey(a, b), cadcam::GetEdgeKey(b, c), cadcam::GetEdgeKey(c, a)};
}

}  // namespace

HoleFiller::HoleFiller(IndexedMesh& mesh, const std::vector<std::vector<uint32_t>>& borders) : mesh_(mesh) {
  std::vector<bool> isOnBorder(mesh.points.size());
  for (const std::vector<uint32_t>& border : borders) {
    // Borders list sides, whose start points are looked up here, whereas Fill takes the points
    // themselves.
    for (const uint32_t side : border) isOnBorder[mesh.GetStart(side)] = true;
  }
  for (const auto& [a, b, c] : mesh.triangles) {
    for (const auto& [from, to] : {std::pair(a, b), {b, c}, {c, a}}) {
      // Other edges can't get in the way, since lids join only points of a hole or a new point.
      if (isOnBorder[from] && isOnBorder[to]) edges_.insert(cadcam::GetEdgeKey(from, to));
    }
  }
}

void HoleFiller::Fill(const std::vector<uint32_t>& hole, std::span<const size_t> slitEnds) {
  Triangles lid = Span(hole);
  if (lid.empty()) lid = slitEnds.size() == 2 ? CloseSlit(hole, slitEnds[0], slitEnds[1]) : CutFlatLid(hole);
  // Slit and flat lids are made without a look at the taken edges, so they are checked here. The
  // fan needs no check: its inner edges all end at a point that is new.
  if (lid.empty() || HasTakenEdge(hole, lid)) lid = MakeFan(hole);
  for (const IndexedMesh::Triangle& triangle : lid) {
    mesh_.triangles.push_back(triangle);
    for (const uint64_t edge : GetEdges(triangle)) edges_.insert(edge);
  }
}

Point HoleFiller::GetMiddle(const std::vector<uint32_t>& hole) const {
  Point sum;
  for (const uint32_t i : hole) sum += GetPoint(i);
  return sum / static_cast<double>(hole.size());
}

// The hole's own sides are taken by the triangles beside it and must be let through. For the hole
// 4, 7, 9, 12, a known edge 4-7 is fine, but a known edge 4-9 rules out a lid with that diagonal.
bool HoleFiller::HasTakenEdge(const std::vector<uint32_t>& hole, const Triangles& lid) const {
  std::unordered_set<uint64_t> sides;
  for (size_t i = 0; i < hole.size(); ++i)
    sides.insert(cadcam::GetEdgeKey(hole[i], hole[(i + 1) % hole.size()]));
  return std::ranges::any_of(lid, [&](const IndexedMesh::Triangle& triangle) {
    return std::ranges::any_of(GetEdges(triangle),
                               [&](uint64_t edge) { return edges_.contains(edge) && !sides.contains(edge); });
  });
}

// The lid with the least area, and among equals the one with the shortest edges. For holes of few points: it
// takes the cube of their number.
HoleFiller::Triangles HoleFiller::Span(const std::vector<uint32_t>& hole) const {
  constexpr size_t kMostPoints = 100;
  constexpr double kEdgeWeight = 1e-6;
  const size_t size = hole.size();
  if (size > kMostPoints) return {};
  struct Part {  // between two points of the hole
    double cost = 0;
    size_t top = 0;  // the third corner of the triangle at its edge
  };
  // Neighbouring points keep the cost 0, as nothing has to be filled between them. Longer
  // stretches are built from shorter ones, so the lengths must rise.
  std::vector<Part> parts(size * size);
  const auto getPart = [&](size_t from, size_t to) -> Part& { return parts[from * size + to]; };
  for (size_t length = 2; length < size; ++length) {
    for (size_t from = 0; from + length < size; ++from) {
      const size_t to = from + length;
      const Point &start = GetPoint(hole[from]), &end = GetPoint(hole[to]);
      Part& part = getPart(from, to);
      // Stays infinite if the edge is taken, which also bars every larger part that would use it.
      part.cost = INFINITY;
      // The stretch from the first to the last point is closed by a side of the hole, not by a new
      // edge.
      const bool isSide = length + 1 == size;
      if (!isSide && edges_.contains(cadcam::GetEdgeKey(hole[from], hole[to]))) continue;
      // Small enough to settle only near ties: in a flat rhombus with diagonals 2 and 1, both lids
      // have the same area, and the edge costs 4e-6 and 1e-6 choose the short diagonal.
      const double edgeCost = kEdgeWeight * SquaredDistance(start, end);
      for (size_t top = from + 1; top < to; ++top) {
        // Twice the triangle's area, which doesn't change the ranking.
        const double area = cadcam::GetFaceNormal(start, GetPoint(hole[top]), end).Length();
        const double cost = getPart(from, top).cost + getPart(top, to).cost + area + edgeCost;
        if (cost < part.cost) part = {cost, top};
      }
    }
  }
  Triangles triangles;
  if (getPart(0, size - 1).cost == INFINITY) return triangles;
  // Walks the chosen corners back from the whole hole: with five points and top 2, triangle 0-2-4
  // leaves 0-2 and 2-4, which give one more each.
  std::vector<std::pair<size_t, size_t>> open{{0, size - 1}};
  while (!open.empty()) {
    const auto [from, to] = open.back();
    open.pop_back();
    if (to - from < 2) continue;
    const size_t top = getPart(from, to).top;
    triangles.push_back({hole[from], hole[top], hole[to]});
    open.insert(open.end(), {{from, top}, {top, to}});
  }
  return triangles;
}

// From one end to the other, from side to side.
HoleFiller::Triangles HoleFiller::CloseSlit(std::vector<uint32_t> hole, size_t start, size_t end) const {
  std::ranges::rotate(hole, hole.begin() + static_cast<std::ptrdiff_t>(start));
  // Where the other end is after the rotation: of 8 points with ends 6 and 2, it comes to (2 + 8 -
  // 6) % 8 = 4.
  const auto turn = hole.begin() + static_cast<std::ptrdiff_t>((end + hole.size() - start) % hole.size());
  const std::vector<uint32_t> there(hole.begin(), turn + 1);
  std::vector<uint32_t> back(turn, hole.end());
  back.push_back(hole[0]);
  // Now both banks run from the start to the end and share these two points.
  std::ranges::reverse(back);
  Triangles triangles;
  for (size_t a = 0, b = 0; a + 1 < there.size() || b + 1 < back.size();) {
    const auto getLength = [&](size_t i, size_t k) {
      return cadcam::SquaredDistance(GetPoint(there[i]), GetPoint(back[k]));
    };
    // Takes the shorter next crossing. A bank that has reached its end is never stepped beyond.
    const bool goesThere =
        b + 1 == back.size() || (a + 1 < there.size() && getLength(a + 1, b) <= getLength(a, b + 1));
    const uint32_t next = goesThere ? there[a + 1] : back[b + 1];
    // The first and the last step touch a shared end and give no triangle. Two banks of 5 points
    // take 8 steps and give 6 triangles.
    if (there[a] != back[b] && next != there[a] && next != back[b])
      triangles.push_back({there[a], next, back[b]});
    ++(goesThere ? a : b);
  }
  return triangles;
}

// As seen from the side from which the hole is widest. It must not cross itself there.
HoleFiller::Triangles HoleFiller::CutFlatLid(const std::vector<uint32_t>& hole) const {
  const Point middle = GetMiddle(hole);
  Point normal;
  for (size_t i = 0; i < hole.size(); ++i)
    normal += (GetPoint(hole[i]) - middle).Cross(GetPoint(hole[(i + 1) % hole.size()]) - middle);
  // Points on one line, or loops that cancel each other, have no widest side.
  if (normal == Point()) return {};
  normal.Normalize();
  // The axis chosen is never near to parallel with the normal, so the cross product has at least
  // the length 0.6.
  const Point u = normal.Cross(std::abs(normal.x) < 0.6 ? Point(1, 0, 0) : Point(0, 1, 0)).Normalized();
  const Point v = normal.Cross(u);
  std::vector<cadcam::krTPoint2d<double>> flat;
  for (const uint32_t i : hole)
    flat.emplace_back((GetPoint(i) - middle).Dot(u), (GetPoint(i) - middle).Dot(v));
  // The ears are cut by places in the hole, which are turned back into points of the mesh below.
  std::vector<uint32_t> loop(hole.size());
  std::iota(loop.begin(), loop.end(), 0);
  Triangles triangles;
  if (!cadcam::ClipEars(flat, loop, triangles)) return {};
  for (IndexedMesh::Triangle& triangle : triangles) {
    for (uint32_t& corner : triangle) corner = hole[corner];
  }
  return triangles;
}

// Round a new point in the middle.
HoleFiller::Triangles HoleFiller::MakeFan(const std::vector<uint32_t>& hole) {
  // Gives as many triangles as the hole has sides, two more than a lid without a new point.
  const uint32_t middle = mesh_.AddPoint(GetMiddle(hole));
  Triangles triangles;
  for (size_t i = 0; i < hole.size(); ++i)
    triangles.push_back({hole[i], hole[(i + 1) % hole.size()], middle});
  return triangles;
}

}  // namespace meshtools
