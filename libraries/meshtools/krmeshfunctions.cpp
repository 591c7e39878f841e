#include "meshtools/krmeshfunctions.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

#include "cadcam/shapes/clipears.h"
#include "cadcam/spatial/krbinaryspatialtree.h"
#include "meshtools/indexedmesh.h"
#include "meshtools/offsetmesh.h"
#include "meshtools/removenearparts.h"
#include "misc/krexception.h"

namespace {

using meshtools::IndexedMesh;
using Point = IndexedMesh::Point;
using Box = cadcam::kr3dBoundingBox<double>;
using Mesh = krMeshFunctions::Mesh;

void CheckLength(double length) {
  if (!(length >= 0 && std::isfinite(length)))
    throw misc::krException(0, L"A length for a mesh is negative or not finite.");
}

void CheckTolerance(double tolerance) {
  if (!(tolerance > 0 && std::isfinite(tolerance)))
    throw misc::krException(0, L"The tolerance for a mesh isn't positive and finite.");
}

class PatchConnector {
 public:
  PatchConnector(IndexedMesh& mesh, double gap) : mesh_(mesh), gap_(gap) {}

  void Run() {
    NumberPatches();
    JoinPoints();
    JoinEdges();
  }

 private:
  struct Edge {
    uint32_t start, end, patch;
  };

  std::vector<Edge> GetBorderEdges() const {
    std::vector<Edge> edges;
    const std::vector<uint32_t> twins = meshtools::FindTwins(mesh_);
    for (uint32_t side = 0; side < twins.size(); ++side) {
      if (twins[side] != meshtools::kNoSide) continue;
      const auto& corners = mesh_.triangles[side / 3];
      edges.push_back({corners[side % 3], corners[(side + 1) % 3], trianglePatches_[side / 3]});
    }
    return edges;
  }

  void NumberPatches() {
    std::vector<uint32_t> roots(mesh_.points.size());
    std::iota(roots.begin(), roots.end(), 0);
    const auto find = [&](uint32_t i) {
      while (roots[i] != i) i = roots[i] = roots[roots[i]];
      return i;
    };
    for (const auto& [a, b, c] : mesh_.triangles) roots[find(b)] = roots[find(c)] = find(a);
    for (const auto& triangle : mesh_.triangles) trianglePatches_.push_back(find(triangle[0]));
    patches_.resize(roots.size());
    for (uint32_t i = 0; i < roots.size(); ++i) patches_[i] = {find(i)};
  }

  cadcam::krBinarySpatialTree<uint32_t, Box> BuildTree(const std::vector<Edge>& edges) const {
    std::vector<uint32_t> numbers;
    for (const Edge& edge : edges) numbers.insert(numbers.end(), {edge.start, edge.end});
    std::ranges::sort(numbers);
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return {std::move(numbers), [&](uint32_t i) { return Box(mesh_.points[i], mesh_.points[i]); }};
  }

  // The nearest first.
  void JoinPoints() {
    const std::vector<Edge> edges = GetBorderEdges();
    const auto tree = BuildTree(edges);
    struct Pair {
      double distance;
      uint32_t a, b;
      auto operator<=>(const Pair&) const = default;
    };
    std::vector<Pair> pairs;
    for (const Edge& edge : edges) {
      const Point& place = mesh_.points[edge.start];
      tree.Visit([&](const Box& box) { return box.GetSquaredDistance(place) <= gap_ * gap_; },
                 [&](uint32_t other) {
                   const double distance = cadcam::Distance(place, mesh_.points[other]);
                   if (distance <= gap_ && patches_[edge.start] != patches_[other])
                     pairs.push_back({distance, std::min(edge.start, other), std::max(edge.start, other)});
                   return false;
                 });
    }
    std::ranges::sort(pairs);
    std::vector<uint32_t> targets(mesh_.points.size());
    std::iota(targets.begin(), targets.end(), 0);
    const auto find = [&](uint32_t i) {
      while (targets[i] != i) i = targets[i];
      return i;
    };
    for (const Pair& pair : pairs) {
      const uint32_t a = find(pair.a), b = find(pair.b);
      if (a == b || SharePatch(patches_[a], patches_[b])) continue;
      targets[b] = a;
      patches_[a].insert(patches_[a].end(), patches_[b].begin(), patches_[b].end());
    }
    for (auto& triangle : mesh_.triangles) {
      for (uint32_t& corner : triangle) corner = find(corner);
    }
  }

  // Edges pass through the points of other patches beside them.
  void JoinEdges() {
    const std::vector<Edge> edges = GetBorderEdges();
    const auto tree = BuildTree(edges);
    meshtools::EdgeSplits splits;
    for (const Edge& edge : edges) {
      const auto [low, high] = std::minmax(edge.start, edge.end);
      const Point &start = mesh_.points[low], way = mesh_.points[high] - start;
      Box near(start, start);
      near.Extend(mesh_.points[high]);
      near.Inflate(gap_, gap_, gap_);
      std::vector<std::pair<double, uint32_t>> chain;
      tree.Visit([&](const Box& box) { return meshtools::DoBoxesOverlap(box, near); },
                 [&](uint32_t point) {
                   const double place = (mesh_.points[point] - start).Dot(way) / way.SquaredLength();
                   if (place > 0 && place < 1 && !SharePatch(patches_[point], {edge.patch}) &&
                       cadcam::Distance(mesh_.points[point], start + way * place) <= gap_)
                     chain.emplace_back(place, point);
                   return false;
                 });
      std::ranges::sort(chain);
      for (const auto& [place, point] : chain) splits(low, high).push_back(point);
    }
    meshtools::SplitEdges(mesh_, splits);
  }

  static bool SharePatch(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b) {
    return std::ranges::find_first_of(a, b) != a.end();
  }

  IndexedMesh& mesh_;
  double gap_;
  std::vector<uint32_t> trianglePatches_;
  std::vector<std::vector<uint32_t>> patches_;  // that meet in each point
};

// How borders turn at their points, as seen along the surface.
class BorderTurns {
 public:
  struct Turn {
    uint32_t point;
    Point before, after;  // the ways out, of unit length
    double angle;
  };

  explicit BorderTurns(const IndexedMesh& mesh)
      : mesh_(mesh), normals_(meshtools::FindNormals(mesh, meshtools::FindTwins(mesh))) {}

  std::vector<Turn> Get(const std::vector<uint32_t>& border) const {
    std::vector<Turn> turns;
    uint32_t before = border.back();
    for (const uint32_t side : border) turns.push_back(GetTurn(std::exchange(before, side), side));
    return turns;
  }
  // Outlines turn by a full circle, the ends of tubes not at all, and holes the other way.
  static double Sum(const std::vector<Turn>& turns) {
    return std::accumulate(turns.begin(), turns.end(), 0.0,
                           [](double sum, const Turn& turn) { return sum + turn.angle; });
  }

 private:
  Turn GetTurn(uint32_t sideBefore, uint32_t side) const {
    const Point before = GetWayOut(sideBefore), after = GetWayOut(side);
    const Point normal = normals_[sideBefore / 3] + normals_[side / 3];
    const Point cross = before.Cross(after);
    return {GetStart(side), before, after,
            std::copysign(std::atan2(cross.Length(), before.Dot(after)), cross.Dot(normal))};
  }

  uint32_t GetStart(uint32_t side) const { return mesh_.triangles[side / 3][side % 3]; }
  Point GetWayOut(uint32_t side) const {
    const Point way = mesh_.points[GetStart(meshtools::GetNextSide(side))] - mesh_.points[GetStart(side)];
    return way.Cross(normals_[side / 3]).Normalized();
  }

  const IndexedMesh& mesh_;
  std::vector<Point> normals_;
};

class BorderExtender {
 public:
  BorderExtender(IndexedMesh& mesh, double length, double tolerance)
      : mesh_(mesh), borderTurns_(mesh), length_(length), tolerance_(tolerance) {}

  void Extend(const std::vector<uint32_t>& border) {
    const size_t size = border.size();
    const std::vector<Turn> turns = borderTurns_.Get(border);
    if (BorderTurns::Sum(turns) < -std::numbers::pi) return;
    std::vector<std::vector<uint32_t>> lines;
    for (const Turn& turn : turns) lines.push_back(AddLine(turn));
    for (size_t i = 0; i < size; ++i) {
      const uint32_t start = turns[i].point, end = turns[(i + 1) % size].point;
      const uint32_t beyondStart = lines[i].back(), beyondEnd = lines[(i + 1) % size].front();
      mesh_.triangles.push_back({end, start, beyondStart});
      mesh_.triangles.push_back({end, beyondStart, beyondEnd});
      for (size_t k = 1; k < lines[i].size(); ++k)
        mesh_.triangles.push_back({start, lines[i][k - 1], lines[i][k]});
    }
  }

 private:
  using Turn = BorderTurns::Turn;

  // An arc around outer corners; one point where both ways meet at others and at flat ones.
  std::vector<uint32_t> AddLine(const Turn& turn) {
    const Point corner = mesh_.points[turn.point];
    const double half = std::cos(turn.angle / 2);
    constexpr double kSharpest = 0.1;
    if (turn.angle < 0 || length_ * (1 / std::max(half, kSharpest) - 1) <= tolerance_) {
      const Point middle = turn.before + turn.after;
      const Point way = middle == Point() ? turn.after : middle.Normalized();
      return {mesh_.AddPoint(corner + way * (length_ / std::max(half, kSharpest)))};
    }
    const int steps = meshtools::CountArcSteps(length_, turn.angle, tolerance_);
    const Point across = (turn.after - turn.before * turn.before.Dot(turn.after)).Normalized();
    std::vector<uint32_t> line;
    for (int i = 0; i <= steps; ++i) {
      const double angle = turn.angle * i / steps;
      line.push_back(
          mesh_.AddPoint(corner + (turn.before * std::cos(angle) + across * std::sin(angle)) * length_));
    }
    return line;
  }

  IndexedMesh& mesh_;
  BorderTurns borderTurns_;
  double length_, tolerance_;
};

bool IsWiderThan(const std::vector<Point>& points, double width) {
  Box box;
  for (const Point& p : points) box.Extend(p);
  if (box.GetDiagonalLength() <= width) return false;
  for (size_t i = 0; i < points.size(); ++i) {
    for (size_t k = 0; k < i; ++k) {
      if (cadcam::SquaredDistance(points[i], points[k]) > width * width) return true;
    }
  }
  return false;
}

void FillHole(IndexedMesh& mesh, const std::vector<uint32_t>& hole, const std::vector<Point>& points) {
  const Point middle =
      std::accumulate(points.begin(), points.end(), Point()) / static_cast<double>(points.size());
  Point normal;
  for (size_t i = 0; i < points.size(); ++i)
    normal += (points[i] - middle).Cross(points[(i + 1) % points.size()] - middle);
  std::vector<std::array<uint32_t, 3>> triangles;
  if (normal != Point()) {
    normal.Normalize();
    const Point u = normal.Cross(std::abs(normal.x) < 0.6 ? Point(1, 0, 0) : Point(0, 1, 0)).Normalized();
    const Point v = normal.Cross(u);
    std::vector<cadcam::krTPoint2d<double>> flat;
    for (const Point& p : points) flat.emplace_back((p - middle).Dot(u), (p - middle).Dot(v));
    std::vector<uint32_t> loop(points.size());
    std::iota(loop.begin(), loop.end(), 0);
    if (!cadcam::ClipEars(flat, loop, triangles)) triangles.clear();
  }
  for (const auto& [a, b, c] : triangles) mesh.triangles.push_back({hole[a], hole[b], hole[c]});
  if (!triangles.empty()) return;
  // Seen from no side does this border enclose an area without crossing itself.
  const uint32_t center = mesh.AddPoint(middle);
  for (size_t i = 0; i < hole.size(); ++i)
    mesh.triangles.push_back({hole[i], hole[(i + 1) % hole.size()], center});
}

}  // namespace

void krMeshFunctions::ConnectMeshPatches(double gap, Mesh& mesh) {
  CheckLength(gap);
  IndexedMesh indexed(*mesh);
  PatchConnector(indexed, gap).Run();
  indexed.WriteTo(*mesh);
}

void krMeshFunctions::CreateOffset(double distance, double tolerance, const Mesh& source, Mesh& result) {
  CheckLength(std::abs(distance));
  CheckTolerance(tolerance);
  const auto offset =
      misc::MakeAutoPointer<cadcam::krTMesh<double>>(source->GetUnits(), source->GetPrecision());
  meshtools::OffsetMesh(IndexedMesh(*source), distance, tolerance).WriteTo(*offset);
  result = offset;
}

void krMeshFunctions::CreateClippedOffset(double distance, double tolerance, const Mesh& source,
                                          bool& isClipped, Mesh& result) {
  CheckLength(std::abs(distance));
  CheckTolerance(tolerance);
  const auto offset =
      misc::MakeAutoPointer<cadcam::krTMesh<double>>(source->GetUnits(), source->GetPrecision());
  const IndexedMesh indexed(*source);
  IndexedMesh clipped = meshtools::OffsetMesh(indexed, distance, tolerance / 2, true);
  isClipped = meshtools::RemoveNearParts(clipped, indexed, std::abs(distance), tolerance);
  clipped.WriteTo(*offset);
  result = offset;
}

void krMeshFunctions::ExtendMesh(double length, double tolerance, Mesh& mesh) {
  CheckLength(length);
  CheckTolerance(tolerance);
  if (length == 0) return;
  IndexedMesh indexed(*mesh);
  BorderExtender extender(indexed, length, tolerance);
  for (const std::vector<uint32_t>& border : meshtools::FindBorders(indexed)) extender.Extend(border);
  indexed.WriteTo(*mesh);
}

void krMeshFunctions::FillHoles(double width, Mesh& mesh) {
  CheckLength(width);
  IndexedMesh indexed(*mesh);
  const BorderTurns turns(indexed);
  std::vector<std::vector<uint32_t>> borders = meshtools::FindBorders(indexed);
  // A lid on the outline of a sheet would only be its back.
  std::erase_if(borders, [&](const auto& border) {
    return BorderTurns::Sum(turns.Get(border)) > 1.5 * std::numbers::pi;
  });
  for (const std::vector<uint32_t>& border : borders) {
    std::vector<uint32_t> hole;  // runs against the triangles beside it
    std::vector<Point> points;
    for (auto side = border.rbegin(); side != border.rend(); ++side) {
      hole.push_back(indexed.triangles[*side / 3][*side % 3]);
      points.push_back(indexed.points[hole.back()]);
    }
    if (hole.size() > 2 && !IsWiderThan(points, width)) FillHole(indexed, hole, points);
  }
  indexed.WriteTo(*mesh);
}
