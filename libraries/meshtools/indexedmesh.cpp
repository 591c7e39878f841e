/*
 * Turns a mesh into triangles over shared points and works out which of them are neighbours, where
 * borders run and how edges are cut. All of it hangs on side numbers: FindTwins pairs them, and
 * normals, surface angles and borders come from stepping from a side to its twin. A list of twins
 * fits only the triangles it was made from, so it must be found again after SplitEdges. Points
 * that lose their triangles stay until WriteTo leaves them out.
 */
#include "meshtools/indexedmesh.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/edgekey.h"
#include "mathdef/krangles.h"
#include "meshtools/joinsides.h"
#include "meshtools/orientmesh.h"

namespace meshtools {

namespace {

// Zero without an area. Of flatter triangles only rounding errors would tell the direction.
IndexedMesh::Point GetNormal(const IndexedMesh& mesh, const IndexedMesh::Triangle& triangle) {
  const auto &a = mesh.points[triangle[0]], &b = mesh.points[triangle[1]], &c = mesh.points[triangle[2]];
  const auto normal = cadcam::GetFaceNormal(a, b, c);
  // The limit grows with the square of the longest side, as areas do, so the size of the mesh
  // doesn't matter. A longest side of 10 gives 1e-9 * 100 = 1e-7.
  const double longest =
      std::max({cadcam::SquaredDistance(a, b), cadcam::SquaredDistance(b, c), cadcam::SquaredDistance(c, a)});
  return normal.Length() > 1e-9 * longest ? normal.Normalized() : IndexedMesh::Point();
}

// Triangles without an area close seams. Those that hang together with no others face nowhere.
void DropTrianglesWithoutNormal(IndexedMesh& mesh) {
  const auto hasNormal = [&](const IndexedMesh::Triangle& triangle) {
    return GetNormal(mesh, triangle) != IndexedMesh::Point();
  };
  if (std::ranges::all_of(mesh.triangles, hasNormal)) return;
  const std::vector<IndexedMesh::Point> normals = FindNormals(mesh, FindTwins(mesh));
  // The number of a triangle comes from its address. This works because erase_if tests each one at
  // its old place, before another is moved there.
  std::erase_if(mesh.triangles, [&, first = mesh.triangles.data()](const IndexedMesh::Triangle& triangle) {
    return normals[static_cast<size_t>(&triangle - first)] == IndexedMesh::Point();
  });
}

}  // namespace

IndexedMesh::IndexedMesh(const cadcam::krTMesh<double>& mesh) {
  const cadcam::krTMesh<double> mended = MendMesh(mesh);
  points = mended.GetPoints();
  triangles.reserve(mended.GetNumberOfTriangles());
  for (const auto& triangle : mended.GetTriangles()) triangles.push_back(std::to_array(triangle.vertices));
  DropTrianglesWithoutNormal(*this);
}

void IndexedMesh::WriteTo(cadcam::krTMesh<double>& mesh) const {
  // kNoSide marks points without a triangle; the others are then counted in their old order. If
  // only point 1 of four is unused, 0, 2 and 3 become 0, 1 and 2.
  std::vector<uint32_t> numbers(points.size(), kNoSide);
  for (const auto& triangle : triangles) {
    for (const uint32_t corner : triangle) numbers[corner] = 0;
  }
  std::vector<Point> used;
  used.reserve(points.size());
  for (size_t i = 0; i < points.size(); ++i) {
    if (numbers[i] == kNoSide) continue;
    numbers[i] = static_cast<uint32_t>(used.size());
    used.push_back(points[i]);
  }
  std::vector<cadcam::krTTriangle<double>> faces;
  faces.reserve(triangles.size());
  for (const auto& [a, b, c] : triangles) {
    faces.emplace_back(numbers[a], numbers[b], numbers[c],
                       cadcam::GetFaceNormal(points[a], points[b], points[c]));
  }
  mesh.SetArrays(std::move(used), std::move(faces), {});
}

std::vector<uint32_t> FindTwins(const IndexedMesh& mesh) {
  struct Side {
    uint32_t low, high, number;
    bool isUp;
  };
  std::vector<Side> sides;
  sides.reserve(3 * mesh.triangles.size());
  for (const auto& triangle : mesh.triangles) {
    for (int k = 0; k < 3; ++k) {
      const auto [low, high] = std::minmax(triangle[k], triangle[(k + 1) % 3]);
      sides.push_back({low, high, static_cast<uint32_t>(sides.size()), low == triangle[k]});
    }
  }
  const auto getEdge = [](const Side& side) { return std::pair(side.low, side.high); };
  // Sides of one edge now stand together, so a single pass can pair them. Side 0 of triangle {5,
  // 2, 7} has low 2, high 5 and isUp false; its twin runs from 2 to 5.
  std::ranges::sort(sides, {}, [&](const Side& side) { return std::pair(getEdge(side), side.number); });
  std::vector<uint32_t> twins(sides.size(), kNoSide);
  for (size_t i = 0, end = 0; i < sides.size(); i = end) {
    while (end < sides.size() && getEdge(sides[end]) == getEdge(sides[i])) ++end;
    if (end - i != 2 || sides[i].isUp == sides[i + 1].isUp) continue;
    twins[sides[i].number] = sides[i + 1].number;
    twins[sides[i + 1].number] = sides[i].number;
  }
  return twins;
}

std::vector<IndexedMesh::Point> FindNormals(const IndexedMesh& mesh, const std::vector<uint32_t>& twins) {
  std::vector<IndexedMesh::Point> normals;
  std::vector<uint32_t> known;
  for (const auto& triangle : mesh.triangles) {
    normals.push_back(GetNormal(mesh, triangle));
    if (normals.back() != IndexedMesh::Point()) known.push_back(static_cast<uint32_t>(normals.size() - 1));
  }
  // The queue grows while it is walked, hence the index. A triangle enters it once, as its normal
  // is set at the same time. What no normal reaches stays zero, and DropTrianglesWithoutNormal
  // goes by that.
  for (size_t i = 0; i < known.size(); ++i) {
    for (uint32_t side = 3 * known[i]; side < 3 * known[i] + 3; ++side) {
      if (twins[side] == kNoSide || normals[twins[side] / 3] != IndexedMesh::Point()) continue;
      normals[twins[side] / 3] = normals[known[i]];
      known.push_back(twins[side] / 3);
    }
  }
  return normals;
}

namespace {

IndexedMesh::Point GetDirection(const IndexedMesh& mesh, uint32_t side) {
  return (mesh.points[mesh.GetStart(GetNextSide(side))] - mesh.points[mesh.GetStart(side)]).Normalized();
}

// How far a border turns about the point between two sides, from the way back over what is open beside it.
double GetTurn(const IndexedMesh& mesh, const std::vector<uint32_t>& twins, uint32_t side, uint32_t next) {
  const IndexedMesh::Point way = GetDirection(mesh, side), out = GetDirection(mesh, next);
  // Zero if the border runs straight back, pi if it goes straight on. Rounding can push the
  // product past 1, where acos gives no number.
  const double angle = std::acos(std::clamp(-way.Dot(out), -1.0, 1.0));
  const IndexedMesh::Point top =
      mesh.points[mesh.GetStart(GetSideBefore(side))] - mesh.points[mesh.GetStart(side)];
  // The part of top across the side points to the triangle. A right angle away from it gives pi /
  // 2, one towards it 3 / 2 pi. At the end of a slit, rounding alone would choose between almost 0
  // and almost 2 pi.
  const bool leadsInside = out.Dot(top - way * way.Dot(top)) > 0;
  return leadsInside && !IsSlitEnd(mesh, twins, side, next) ? 2 * mathdef::kPi - angle : angle;
}

}  // namespace

// Goes round the end of the side from triangle to triangle and adds up their corners: two of 45
// degrees at the corner of a square give pi / 2. The side must have no twin, or the walk could
// circle forever round a point inside the surface.
SurfaceAngle MeasureSurfaceAngle(const IndexedMesh& mesh, const std::vector<uint32_t>& twins, uint32_t side) {
  double angle = 0;
  while (true) {
    const uint32_t next = GetNextSide(side);
    angle += std::acos(std::clamp(-GetDirection(mesh, side).Dot(GetDirection(mesh, next)), -1.0, 1.0));
    if (twins[next] == kNoSide) return {angle, next};
    side = twins[next];
  }
}

bool IsSlitEnd(const IndexedMesh& mesh, const std::vector<uint32_t>& twins, uint32_t side, uint32_t next) {
  // Chords of both patches along a round seam differ by so much.
  constexpr double kStraight = 15 * mathdef::kDegToRad;
  static const double kCosine = std::cos(kStraight);
  if (GetDirection(mesh, side).Dot(GetDirection(mesh, next)) > -kCosine) return false;
  // The tip of a triangle has nothing but that angle between both sides. A slit has all the rest of the
  // surface round its end there, which may be a sharp corner of a body.
  const SurfaceAngle surface = MeasureSurfaceAngle(mesh, twins, side);
  // A tip of 10 degrees ends at next with an angle of 10 and is no slit. A cut into a flat sheet
  // has nearly 360 degrees of surface round its end.
  return surface.end != next || surface.angle > 2 * kStraight;
}

std::vector<std::vector<uint32_t>> FindBorders(const IndexedMesh& mesh) {
  const std::vector<uint32_t> twins = FindTwins(mesh);
  std::vector<DirectedSide> sides;
  std::vector<uint32_t> numbers;
  // JoinSidesToLoops needs as many sides to each point as away from it. Each triangle fulfils that
  // and twins cancel out, so it holds for the sides that are left.
  for (uint32_t side = 0; side < twins.size(); ++side) {
    if (twins[side] != kNoSide) continue;
    sides.push_back({mesh.GetStart(side), mesh.GetStart(GetNextSide(side))});
    numbers.push_back(side);
  }
  std::vector<std::vector<uint32_t>> borders = JoinSidesToLoops(sides, [&](uint32_t side, uint32_t next) {
    return GetTurn(mesh, twins, numbers[side], numbers[next]);
  });
  for (std::vector<uint32_t>& border : borders) {
    for (uint32_t& side : border) side = numbers[side];
  }
  return borders;
}

std::vector<uint32_t>& EdgeSplits::operator()(uint32_t a, uint32_t b) {
  if (isEnd_.size() <= std::max(a, b)) isEnd_.resize(std::max(a, b) + size_t{1});
  isEnd_[a] = isEnd_[b] = true;
  return chains_[cadcam::GetEdgeKey(a, b)];
}

const std::vector<uint32_t>* EdgeSplits::Find(uint32_t a, uint32_t b) const {
  // Spares the search in the map for points without splits. The flags alone don't settle it: with
  // 1-2 and 3-4 split, 2-3 passes them but has no chain.
  if (std::max(a, b) >= isEnd_.size() || !isEnd_[a] || !isEnd_[b]) return nullptr;
  const auto found = chains_.find(cadcam::GetEdgeKey(a, b));
  return found == chains_.end() ? nullptr : &found->second;
}

// Cuts one side at a time into a fan around the opposite corner, and puts the parts back on the
// stack until they have no chains. Both triangles beside an edge find the same chain, so their new
// corners match. The new points must already be in the mesh.
std::vector<uint32_t> SplitEdges(IndexedMesh& mesh, const EdgeSplits& splits) {
  struct Piece {
    IndexedMesh::Triangle corners;
    std::array<const std::vector<uint32_t>*, 3> chains;  // still to be put into its sides
  };
  std::vector<IndexedMesh::Triangle> triangles;
  std::vector<uint32_t> origins;
  std::vector<Piece> pieces;
  for (uint32_t number = 0; number < mesh.triangles.size(); ++number) {
    const auto& [a, b, c] = mesh.triangles[number];
    pieces.push_back({{a, b, c}, {splits.Find(a, b), splits.Find(b, c), splits.Find(c, a)}});
    while (!pieces.empty()) {
      const Piece piece = pieces.back();
      pieces.pop_back();
      const auto getLength = [&](int k) {
        return piece.chains[k] ? cadcam::SquaredDistance(mesh.points[piece.corners[k]],
                                                         mesh.points[piece.corners[(k + 1) % 3]])
                               : -1;
      };
      // If no side has a chain, all lengths are -1 and the piece is done.
      const int k = std::ranges::max({0, 1, 2}, {}, getLength);
      if (!piece.chains[k]) {
        triangles.push_back(piece.corners);
        origins.push_back(number);
        continue;
      }
      const uint32_t start = piece.corners[k], end = piece.corners[(k + 1) % 3],
                     top = piece.corners[(k + 2) % 3];
      std::vector<uint32_t> line = *piece.chains[k];
      if (start > end) std::reverse(line.begin(), line.end());
      line.insert(line.begin(), start);
      line.push_back(end);
      for (size_t i = 1; i < line.size(); ++i) {
        // Cuts to top are new edges without chains. The first part inherits the side from top to
        // start, the last the one from end to top, so each chain is handed on once. Two new points
        // make three parts.
        pieces.push_back({{line[i - 1], line[i], top},
                          {nullptr, i + 1 == line.size() ? piece.chains[(k + 1) % 3] : nullptr,
                           i == 1 ? piece.chains[(k + 2) % 3] : nullptr}});
      }
    }
  }
  mesh.triangles = std::move(triangles);
  return origins;
}

}  // namespace meshtools
