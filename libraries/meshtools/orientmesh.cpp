/*
 * Turns triangles so that neighbours face the same side, and checks whether they already do.
 * Orienter joins equal points, drops repeated triangles and lists the facets of each edge; it then
 * spreads from facet to facet over uncut edges and gives each part a side by volume or area. Run
 * puts the parts one after another, while Mend keeps the order of the facets. Both use up the
 * isDone marks, so an Orienter serves for one call.
 */
#include "meshtools/orientmesh.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <utility>

#include "cadcam/mesh/findequalpoints.h"
#include "cadcam/mesh/krindextable.h"
#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/spatial/requiremeasurable.h"
#include "misc/krexception.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTTriangle<double>;

class Orienter {
 public:
  Orienter(const Mesh& mesh, const krOrientOptions& options);
  krOrientedMesh Run();
  // The facets in their order, without looking for pairs.
  Mesh Mend();

 private:
  using Corners = std::array<uint32_t, 3>;
  struct Side {
    uint32_t edge;
    bool isBackward;  // runs from the larger index to the smaller one
  };
  // The corners keep the winding of the source; a turn is only noted in isTurned and takes effect
  // in GetTriangle. isDone marks facets that belong to a part or were dropped as a pair.
  struct Facet {
    Corners corners;
    std::array<Side, 3> sides;
    bool isTurned = false, isDone = false;
  };
  struct Edge {
    uint32_t low, high;
    uint32_t count = 0, first = 0;  // of its facets in the list of all edges
    bool isCut = false;
    // How the first part that came here runs along a cut edge: 1 upwards, -1 back.
    int direction = 0;
  };

  void AddFacet(const Corners& corners);
  bool IsRepeated(const Corners& corners);
  Side AddSide(uint32_t from, uint32_t to);
  bool IsLooseSliver(const Facet& facet) const;
  void DropSlivers();
  void ListFacetsOfEdges();
  std::span<const uint32_t> GetFacets(const Edge& edge) const {
    return {facetsOfEdges_.data() + edge.first, edge.count};
  }
  void CutFolds();
  void RemovePairs();
  // The numbers of the facets that hang together with this one, all turned to its side.
  std::vector<uint32_t> CollectPart(uint32_t first);
  void TurnPart(const std::vector<uint32_t>& part);
  Triangle GetTriangle(uint32_t number) const;

  const Point& GetPoint(uint32_t index) const { return mesh_.GetPoints()[index]; }
  Point GetNormal(const Facet& facet) const {
    const auto [a, b, c] = facet.corners;
    return cadcam::GetFaceNormal(GetPoint(a), GetPoint(b), GetPoint(c));
  }
  static Corners Sorted(Corners corners) { return std::sort(corners.begin(), corners.end()), corners; }

  const Mesh& mesh_;
  const krOrientOptions& options_;
  std::vector<Facet> facets_;
  std::vector<Edge> edges_;
  std::vector<uint32_t> facetsOfEdges_;
  cadcam::krIndexTable facetTable_, edgeTable_;
};

Orienter::Orienter(const Mesh& mesh, const krOrientOptions& options)
    : mesh_(mesh),
      options_(options),
      facetTable_(mesh.GetNumberOfTriangles()),
      edgeTable_(mesh.GetNumberOfTriangles() * 3 / 2) {
  const std::vector<uint32_t> firstPoint = cadcam::FindEqualPoints(mesh.GetPoints(), 0.0);
  const auto getPoint = [&](uint32_t vertex) {
    cadcam::RequirePoint(vertex, firstPoint.size());
    return firstPoint[vertex];
  };
  for (const Triangle& triangle : mesh.GetTriangles()) {
    const auto& v = triangle.vertices;
    AddFacet({getPoint(v[0]), getPoint(v[1]), getPoint(v[2])});
  }
  // DropSlivers needs the tallies of AddFacet, and facet numbers must be final before they are
  // listed.
  if (options.dropSlivers) DropSlivers();
  ListFacetsOfEdges();
}

void Orienter::AddFacet(const Corners& corners) {
  const auto [a, b, c] = corners;
  if (a == b || b == c || c == a) return;
  // The facet goes in first because the table compares by number through facets_. A repeat is
  // taken out again before its sides are counted, and the next facet gets its number.
  facets_.push_back({corners, {}});
  if (IsRepeated(corners)) return facets_.pop_back();
  facets_.back().sides = {AddSide(a, b), AddSide(b, c), AddSide(c, a)};
}

// Entered in the table, unless it is there.
bool Orienter::IsRepeated(const Corners& corners) {
  const auto normalize = [&](const Corners& c) {
    // A rotation to the smallest index first keeps the winding: 5 2 9 becomes 2 9 5, its back 9 2
    // 5 becomes 2 5 9. Sorted, both are 2 5 9 and count as repeats.
    if (options_.uniqueTriangles) return Sorted(c);
    Corners turned = c;
    std::rotate(turned.begin(), std::min_element(turned.begin(), turned.end()), turned.end());
    return turned;
  };
  const Corners key = normalize(corners);
  const auto number = static_cast<uint32_t>(facets_.size() - 1);
  return facetTable_.FindOrInsert(cadcam::krIndexTable::Hash({key[0], key[1], key[2]}), number,
                                  [&](uint32_t i) { return normalize(facets_[i].corners) == key; }) != number;
}

Orienter::Side Orienter::AddSide(uint32_t from, uint32_t to) {
  // Both directions find the same edge: 7 to 3 is kept as 3, 7 with isBackward set.
  const auto [low, high] = std::minmax(from, to);
  const auto added = static_cast<uint32_t>(edges_.size());
  const uint32_t edge = edgeTable_.FindOrInsert(
      cadcam::krIndexTable::Hash({low, high}), added,
      [&, low = low, high = high](uint32_t i) { return edges_[i].low == low && edges_[i].high == high; });
  if (edge == added) edges_.push_back({low, high});
  ++edges_[edge].count;
  return {edge, from > to};
}

// Points between two others are often rounded to single precision.
bool Orienter::IsLooseSliver(const Facet& facet) const {
  constexpr double kThin = 1e-4;  // the height, as a part of the longest side
  double longest = 0;
  size_t free = 0, full = 0;
  for (const Side& side : facet.sides) {
    const Edge& edge = edges_[side.edge];
    longest = std::max(longest, (GetPoint(edge.high) - GetPoint(edge.low)).SquaredLength());
    free += edge.count == 1;
    full += edge.count > 2;
  }
  // longest is a squared length and the normal is as long as side times height, so this compares
  // height to side without a root. A side of 10 and a height of 0.0005 give 0.005, under the limit
  // of 0.01.
  return full > 0 && free + full == 3 && GetNormal(facet).Length() <= kThin * longest;
}

void Orienter::DropSlivers() {
  std::vector<Facet> kept;
  for (const Facet& facet : facets_) {
    if (IsLooseSliver(facet)) {
      // Later facets see the lowered counts. Of two slivers on an edge with four facets both can
      // go, 4 to 3 to 2, and the edge then joins the other two again.
      for (const Side& side : facet.sides) --edges_[side.edge].count;
    } else {
      kept.push_back(facet);
    }
  }
  facets_ = std::move(kept);
}

void Orienter::ListFacetsOfEdges() {
  uint32_t first = 0;
  for (Edge& edge : edges_) {
    // Turns the tallies into ranges: counts of 2, 1, 3 start at 0, 2, 3. count restarts at 0 and
    // serves as the place to fill, so isCut has to be set before.
    edge.isCut = edge.count > 2;
    edge.first = first;
    first += std::exchange(edge.count, 0);
  }
  facetsOfEdges_.resize(first);
  for (uint32_t i = 0; i < facets_.size(); ++i) {
    for (const Side& side : facets_[i].sides) {
      Edge& edge = edges_[side.edge];
      facetsOfEdges_[edge.first + edge.count++] = i;
    }
  }
}

void Orienter::CutFolds() {
  const double cosine = std::cos(options_.foldAngle);
  for (Edge& edge : edges_) {
    if (edge.count != 2) continue;
    // Seen from the edge, the two look the same way when they lie on each other.
    std::array<Point, 2> normals;
    for (int i = 0; i < 2; ++i) {
      const Corners& corners = facets_[GetFacets(edge)[i]].corners;
      // Equal indices cancel out under exclusive or, which leaves the third corner: 4 7 9 with the
      // edge 4 9 gives 7.
      const uint32_t third = corners[0] ^ corners[1] ^ corners[2] ^ edge.low ^ edge.high;
      normals[i] = (GetPoint(edge.high) - GetPoint(edge.low)).Cross(GetPoint(third) - GetPoint(edge.low));
    }
    const double product = normals[0].Dot(normals[1]);
    const double lengths = normals[0].SquaredLength() * normals[1].SquaredLength();
    // Flat neighbours give opposite normals here, folded ones a positive product. The squares
    // spare the roots but lose the sign, hence the first test.
    edge.isCut = product > 0 && lengths * cosine * cosine <= product * product;
  }
}

void Orienter::RemovePairs() {
  for (const Edge& edge : edges_) {
    if (!edge.isCut) continue;
    const std::span<const uint32_t> facets = GetFacets(edge);
    for (size_t i = 0; i < facets.size(); ++i) {
      for (size_t j = i + 1; j < facets.size(); ++j) {
        Facet &a = facets_[facets[i]], &b = facets_[facets[j]];
        // AddFacet has dropped repeats of the same winding, so two facets with the same corners
        // lie back to back. Marked as done, they never enter a part.
        if (!a.isDone && !b.isDone && Sorted(a.corners) == Sorted(b.corners)) a.isDone = b.isDone = true;
      }
    }
  }
}

std::vector<uint32_t> Orienter::CollectPart(uint32_t first) {
  // Along a cut edge a new part starts out against the first one there. This choice lasts only if
  // the sum in TurnPart is exactly 0, as otherwise its sign decides.
  for (const Side& side : facets_[first].sides) {
    const int direction = edges_[side.edge].direction;
    if (direction != 0) facets_[first].isTurned = side.isBackward == (direction < 0);
  }
  std::vector<uint32_t> part{first};
  facets_[first].isDone = true;
  for (size_t i = 0; i < part.size(); ++i) {
    const Facet& facet = facets_[part[i]];
    for (const Side& side : facet.sides) {
      Edge& edge = edges_[side.edge];
      const bool isBackward = side.isBackward != facet.isTurned;
      if (edge.isCut) {
        if (edge.direction == 0) edge.direction = isBackward ? -1 : 1;
        continue;
      }
      for (const uint32_t neighbour : GetFacets(edge)) {
        Facet& other = facets_[neighbour];
        // Also skips the facet itself. On a surface with only one side, the first way to reach a
        // facet decides and a clash remains.
        if (other.isDone) continue;
        const auto shared = std::ranges::find_if(
            other.sides, [&](const Side& candidate) { return candidate.edge == side.edge; });
        // Neighbours must run opposite ways along their edge: if both run upwards, the other is
        // turned.
        other.isTurned = shared->isBackward == isBackward;
        other.isDone = true;
        part.push_back(neighbour);
      }
    }
  }
  return part;
}

void Orienter::TurnPart(const std::vector<uint32_t>& part) {
  const Point origin = mesh_.GetPoints().front();
  double volume = 0, kept = 0;
  for (const uint32_t i : part) {
    const Facet& facet = facets_[i];
    const Point normal = GetNormal(facet);
    const double sign = facet.isTurned ? -1 : 1;
    // Adds up six times the volume between the facets and the origin; only the sign counts. A mesh
    // point as origin keeps the terms small when the mesh lies far from zero.
    volume += sign * (GetPoint(facet.corners[0]) - origin).Dot(normal);
    kept += sign * normal.Length();
  }
  // Lengths of 6 unturned and 10 turned give kept = -4, so the part flips and the larger area
  // keeps its side. A sum of 0 stays as it is, or flips with invert.
  if (((options_.byArea ? kept : volume) < 0) == options_.invert) return;
  for (const uint32_t i : part) facets_[i].isTurned = !facets_[i].isTurned;
}

Triangle Orienter::GetTriangle(uint32_t number) const {
  const auto [a, b, c] = facets_[number].corners;
  const Point normal = GetNormal(facets_[number]);
  return facets_[number].isTurned ? Triangle(b, a, c, -normal) : Triangle(a, b, c, normal);
}

krOrientedMesh Orienter::Run() {
  // Folds come first, since RemovePairs looks only at cut edges and CollectPart stops at them.
  if (options_.foldAngle > 0) CutFolds();
  RemovePairs();
  std::vector<uint32_t> order;
  krOrientedMesh result{mesh_, {}, false};
  for (uint32_t i = 0; i < facets_.size(); ++i) {
    if (facets_[i].isDone) continue;
    const std::vector<uint32_t> part = CollectPart(i);
    TurnPart(part);
    result.parts.push_back(order.size());
    order.insert(order.end(), part.begin(), part.end());
  }
  result.mesh.ChangeTriangles([&](std::vector<Triangle>& triangles) {
    triangles.clear();
    for (const uint32_t i : order) {
      triangles.push_back(GetTriangle(i));
      result.isChanged |= facets_[i].isTurned && triangles.back().normal != Point();
    }
  });
  return result;
}

Mesh Orienter::Mend() {
  // Without CutFolds and RemovePairs, facets back to back stay; edges of more than two facets
  // still part the mesh.
  for (uint32_t i = 0; i < facets_.size(); ++i) {
    if (!facets_[i].isDone) TurnPart(CollectPart(i));
  }
  std::vector<Triangle> triangles;
  triangles.reserve(facets_.size());
  for (uint32_t i = 0; i < facets_.size(); ++i) triangles.push_back(GetTriangle(i));
  return Mesh(mesh_.GetPoints(), std::move(triangles), mesh_.GetUnits(), mesh_.GetPrecision());
}

}  // namespace

krOrientedMesh OrientMesh(const Mesh& mesh, const krOrientOptions& options) {
  return Orienter(mesh, options).Run();
}

namespace {

// No two triangles run the same way along an edge, so that there are at most two, and none covers another.
// Points count as the one that getPoint(index) gives.
template <class GetPoint>
bool AreAllOriented(const Mesh& mesh, const GetPoint& getPoint) {
  // The sides of a point are searched one by one, so the limit keeps the time from growing with
  // the square. MendMesh takes the slower way then.
  constexpr uint32_t kMostSides = 1000;  // from one point, which are compared with each other
  struct Side {
    uint32_t to, opposite;
  };
  const size_t points = mesh.GetPoints().size();
  std::vector<uint32_t> ends(points + 1);
  for (const Triangle& triangle : mesh.GetTriangles()) {
    for (const uint32_t vertex : triangle.vertices) {
      if (vertex >= points || ++ends[getPoint(vertex)] > kMostSides) return false;
    }
  }
  uint32_t first = 0;
  // Counts become start positions: 2, 0, 3 turn into 0, 2, 2 with 5 in all. ends then moves on as
  // sides are entered, so has() sees only earlier ones.
  for (uint32_t& end : ends) first += std::exchange(end, first);
  std::vector<Side> sides(first);
  std::vector<uint32_t> begins = ends;
  const auto has = [&](uint32_t from, const auto& isWanted) {
    return std::any_of(sides.data() + begins[from], sides.data() + ends[from], isWanted);
  };
  for (const Triangle& triangle : mesh.GetTriangles()) {
    const auto& v = triangle.vertices;
    const uint32_t corners[3] = {getPoint(v[0]), getPoint(v[1]), getPoint(v[2])};
    for (int i = 0; i < 3; ++i) {
      const uint32_t from = corners[i], to = corners[(i + 1) % 3], opposite = corners[(i + 2) % 3];
      // After 1 2 3, the triangle 2 1 3 fails at its first side: 1 to 2 is there with the same
      // opposite corner 3, so they cover each other.
      if (from == to || has(from, [&](const Side& side) { return side.to == to; }) ||
          has(to, [&](const Side& side) { return side.to == from && side.opposite == opposite; }))
        return false;
      sides[ends[from]++] = {to, opposite};
    }
  }
  return true;
}

// Whether as many triangles run along each edge one way as the other: closed meshes without repeated or
// turned triangles need no tables to be told. Sums up random numbers of the edges, which cancel each other
// then.
bool IsClosedAndOriented(const Mesh& mesh) {
  uint64_t sum = 0;
  for (const Triangle& triangle : mesh.GetTriangles()) {
    for (int i = 0; i < 3; ++i) {
      const uint32_t from = triangle.vertices[i], to = triangle.vertices[(i + 1) % 3];
      if (from == to) return false;
      // Mixes the two indices into 64 bits, as plain ones could cancel between different edges,
      // like 1 + 4 - 2 - 3. Unsigned numbers wrap, so the order of adding doesn't matter.
      uint64_t number = (uint64_t{std::min(from, to)} << 32 | std::max(from, to)) + 0x9E3779B97F4A7C15;
      number = (number ^ number >> 30) * 0xBF58476D1CE4E5B9;
      number = (number ^ number >> 27) * 0x94D049BB133111EB;
      number ^= number >> 31;
      sum += from < to ? number : -number;
    }
  }
  return sum == 0;
}

// Whether each point is the corner of some triangle. False also where a corner isn't there.
bool UsesAllPoints(const Mesh& mesh) {
  std::vector<char> isUsed(mesh.GetPoints().size());
  for (const Triangle& triangle : mesh.GetTriangles()) {
    for (const uint32_t vertex : triangle.vertices) {
      if (vertex >= isUsed.size()) return false;
      isUsed[vertex] = true;
    }
  }
  return std::ranges::find(isUsed, false) == isUsed.end();
}

}  // namespace

bool IsOriented(const Mesh& mesh) {
  const std::vector<uint32_t> firstPoint = cadcam::FindEqualPoints(mesh.GetPoints(), 0.0);
  return AreAllOriented(mesh, [&](uint32_t vertex) { return firstPoint[vertex]; });
}

Mesh MendMesh(Mesh mesh) {
  // Sound meshes are told much sooner than mended, and closed ones soonest.
  const bool isJoined = std::as_const(mesh).GetPoints().size() <= mesh.GetNumberOfTriangles() &&
                        UsesAllPoints(mesh) && !cadcam::HaveEqualPoints(std::as_const(mesh).GetPoints());
  if (!isJoined) cadcam::MergeMeshPoints(mesh, 0.0, {});
  std::ranges::for_each(std::as_const(mesh).GetPoints(), cadcam::RequireMeasurable<double>);
  cadcam::JoinLooseTriangles(mesh);
  // The first check needs no tables but fails at a border; the second allows borders. Indices can
  // be compared directly, since equal points are one by now.
  if (IsClosedAndOriented(mesh) || AreAllOriented(mesh, [](uint32_t vertex) { return vertex; })) return mesh;
  return Orienter(mesh, {.byArea = true}).Mend();
}

misc::krAutoPointer<cadcam::krOpenMesh> CreateOpenMesh(const Mesh& mesh, bool orient) {
  auto result = misc::MakeAutoPointer<cadcam::krOpenMesh>();
  CreateOpenMesh(*result, orient ? OrientMesh(mesh, {.byArea = true}).mesh : mesh);
  // OpenMesh derives the vertex normals from the face normals, so these come first.
  result->update_face_normals();
  result->update_vertex_normals();
  return result;
}

}  // namespace meshtools
