#include "meshtools/krmeshfunctions.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "cadcam/mesh/edgekey.h"
#include "cadcam/spatial/krbinaryspatialtree.h"
#include "cadcam/spatial/requiremeasurable.h"
#include "meshtools/holefiller.h"
#include "meshtools/indexedmesh.h"
#include "meshtools/offsetmesh.h"
#include "meshtools/removenearparts.h"
#include "misc/krdisjointsets.h"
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

// Patches hang together over sides. Where they have corners in common they are patches all the same.
class PatchConnector {
 public:
  PatchConnector(IndexedMesh& mesh, double gap) : mesh_(mesh), gap_(gap), hadBack_(FindBacked()) {
    Box box;
    for (const Point& point : mesh.points) box.Extend(point);
    rounding_ = 1e-9 * box.GetDiagonalLength();
  }

  void Run() {
    twins_ = meshtools::FindTwins(mesh_);
    NumberPatches();
    JoinPoints();
    twins_ = meshtools::FindTwins(mesh_);
    JoinEdges();
  }

 private:
  struct Edge {
    uint32_t side, start, end, top, patch;
    Point out;  // away from its triangle; zero for one without an area
  };

  // Whether there is a triangle with the same corners that looks the other way, for each.
  std::vector<bool> FindBacked() const {
    struct Entry {
      uint32_t low, middle, high;  // corners
      bool isUp;
      uint32_t number;
      auto operator<=>(const Entry&) const = default;
      bool IsBackOf(const Entry& other) const {
        return low == other.low && middle == other.middle && high == other.high && isUp != other.isUp;
      }
    };
    std::vector<Entry> entries;
    for (const auto& [a, b, c] : mesh_.triangles) {
      IndexedMesh::Triangle sorted{a, b, c};
      std::ranges::sort(sorted);
      entries.push_back({sorted[0], sorted[1], sorted[2], (a < b) + (b < c) + (c < a) == 2,
                         static_cast<uint32_t>(entries.size())});
    }
    std::ranges::sort(entries);
    std::vector<bool> isBacked(entries.size());
    for (size_t i = 1; i < entries.size(); ++i) {
      if (entries[i].IsBackOf(entries[i - 1]))
        isBacked[entries[i].number] = isBacked[entries[i - 1].number] = true;
    }
    return isBacked;
  }

  std::vector<Edge> GetBorderEdges() const {
    std::vector<Edge> edges;
    for (uint32_t side = 0; side < twins_.size(); ++side) {
      if (twins_[side] != meshtools::kNoSide) continue;
      const uint32_t start = mesh_.GetStart(side), end = mesh_.GetStart(meshtools::GetNextSide(side));
      const uint32_t top = mesh_.GetStart(meshtools::GetSideBefore(side));
      const Point way = mesh_.points[end] - mesh_.points[start], in = mesh_.points[top] - mesh_.points[start];
      edges.push_back(
          {side, start, end, top, trianglePatches_[side / 3], way * (in.Dot(way) / way.Dot(way)) - in});
    }
    return edges;
  }

  void NumberPatches() {
    misc::krDisjointSets joined(mesh_.triangles.size());
    for (uint32_t side = 0; side < twins_.size(); ++side) {
      if (twins_[side] != meshtools::kNoSide) joined.Join(side / 3, twins_[side] / 3);
    }
    patches_.resize(mesh_.points.size());
    for (uint32_t i = 0; i < mesh_.triangles.size(); ++i) {
      const uint32_t patch = joined.Find(i);
      trianglePatches_.push_back(patch);
      for (const uint32_t corner : mesh_.triangles[i]) {
        if (!IsOn(patch, corner)) patches_[corner].push_back(patch);
      }
    }
  }

  cadcam::krBinarySpatialTree<uint32_t, Box> BuildTree(const std::vector<Edge>& edges) const {
    std::vector<uint32_t> numbers;
    for (const Edge& edge : edges) numbers.insert(numbers.end(), {edge.start, edge.end});
    std::ranges::sort(numbers);
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return {std::move(numbers), [&](uint32_t i) { return Box(mesh_.points[i], mesh_.points[i]); }};
  }

  // Between which points there is surface: the corners of a triangle or of two neighbours.
  std::unordered_set<uint64_t> FindNeighbours() const {
    std::unordered_set<uint64_t> neighbours;
    for (uint32_t side = 0; side < twins_.size(); ++side) {
      neighbours.insert(
          cadcam::GetEdgeKey(mesh_.GetStart(side), mesh_.GetStart(meshtools::GetNextSide(side))));
      if (side < twins_[side] && twins_[side] != meshtools::kNoSide) {
        neighbours.insert(cadcam::GetEdgeKey(mesh_.GetStart(meshtools::GetSideBefore(side)),
                                             mesh_.GetStart(meshtools::GetSideBefore(twins_[side]))));
      }
    }
    return neighbours;
  }

  // The nearest first.
  void JoinPoints() {
    const std::vector<Edge> edges = GetBorderEdges();
    const std::unordered_set<uint64_t> neighbours = FindNeighbours();
    std::vector<double> shortest(mesh_.points.size(), gap_ * 10);  // of the border's edges at each point
    for (const Edge& edge : edges) {
      const double length = cadcam::Distance(mesh_.points[edge.start], mesh_.points[edge.end]);
      for (const uint32_t end : {edge.start, edge.end}) shortest[end] = std::min(shortest[end], length);
    }
    // A patch meets itself where some of its seams are closed. Points of both sides lie on each other there.
    // Where the patch of a pole ends, they all do.
    const auto canJoin = [&, patches = patches_](uint32_t a, uint32_t b) {
      if (!SharePatch(patches[a], patches[b])) return true;
      const double distance = cadcam::Distance(mesh_.points[a], mesh_.points[b]);
      return distance <= rounding_ || (distance <= 0.1 * std::min(shortest[a], shortest[b]) &&
                                       !neighbours.contains(cadcam::GetEdgeKey(a, b)));
    };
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
                   if (distance <= gap_ && edge.start != other && canJoin(edge.start, other))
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
    std::unordered_map<uint32_t, std::vector<uint32_t>> members;  // that became one with a point
    for (const Pair& pair : pairs) {
      const uint32_t a = find(pair.a), b = find(pair.b);
      if (a == b) continue;
      std::vector<uint32_t>&first = members.try_emplace(a, 1, a).first->second,
      &second = members.try_emplace(b, 1, b).first->second;
      const auto canJoinAll = [&](uint32_t one) {
        return std::ranges::all_of(second, [&](uint32_t other) { return canJoin(one, other); });
      };
      if (!std::ranges::all_of(first, canJoinAll)) continue;
      first.insert(first.end(), second.begin(), second.end());
      targets[b] = a;
      patches_[a].insert(patches_[a].end(), patches_[b].begin(), patches_[b].end());
    }
    for (auto& triangle : mesh_.triangles) {
      for (uint32_t& corner : triangle) corner = find(corner);
    }
    const auto isFlat = [&](uint32_t i) {
      const auto& [a, b, c] = mesh_.triangles[i];
      return a == b || b == c || c == a;
    };
    size_t kept = 0;
    for (uint32_t i = 0; i < mesh_.triangles.size(); ++i) {
      if (isFlat(i)) continue;
      mesh_.triangles[kept] = mesh_.triangles[i];
      trianglePatches_[kept] = trianglePatches_[i];
      hadBack_[kept++] = hadBack_[i];
    }
    mesh_.triangles.resize(kept);
  }

  // Borders that run back beside themselves, with what is open between both ways, or lies over itself.
  class Slits {
   public:
    Slits(const IndexedMesh& mesh, const std::vector<uint32_t>& twins) {
      uint32_t number = 0;
      for (const std::vector<uint32_t>& border : meshtools::FindBorders(mesh)) {
        uint32_t before = border.back();
        const auto isEnd = [&](uint32_t side) {
          return meshtools::IsSlitEnd(mesh, twins, std::exchange(before, side), side);
        };
        if (std::ranges::count_if(border, isEnd) != 2) continue;
        for (const uint32_t side : border) {
          numbers_[side] = number;
          points_.insert(uint64_t{number} << 32 | mesh.GetStart(side));
        }
        ++number;
      }
    }
    bool AreBothOnOne(uint32_t side, uint32_t point) const {
      const auto slit = numbers_.find(side);
      return slit != numbers_.end() && points_.contains(uint64_t{slit->second} << 32 | point);
    }

   private:
    std::unordered_map<uint32_t, uint32_t> numbers_;  // by their sides
    std::unordered_set<uint64_t> points_;             // with their numbers
  };

  // Edges pass through the points of other patches beside them.
  void JoinEdges() {
    const std::vector<Edge> edges = GetBorderEdges();
    const Slits slits(mesh_, twins_);
    const auto tree = BuildTree(edges);
    meshtools::EdgeSplits splits;
    for (const Edge& edge : edges) {
      const auto [low, high] = std::minmax(edge.start, edge.end);
      const Point &start = mesh_.points[low], way = mesh_.points[high] - start;
      // Not a bend of a border, and of its own patch only what lies on the other side or across a slit.
      const auto isBeside = [&](uint32_t point, double distance) {
        const Point &place = mesh_.points[point], &end = mesh_.points[high];
        return distance <= 0.3 * std::min(cadcam::Distance(place, start), cadcam::Distance(place, end)) &&
               !(IsOn(edge.patch, point) && !slits.AreBothOnOne(edge.side, point) &&
                 (place - start).Dot(edge.out) < -1e-9 * way.Length() * edge.out.Length());
      };
      Box near(start, start);
      near.Extend(mesh_.points[high]);
      near.Inflate(gap_, gap_, gap_);
      std::vector<std::pair<double, uint32_t>> chain;
      tree.Visit(
          [&](const Box& box) { return meshtools::DoBoxesOverlap(box, near); },
          [&](uint32_t point) {
            const double place = (mesh_.points[point] - start).Dot(way) / way.SquaredLength();
            const double distance = cadcam::Distance(mesh_.points[point], start + way * place);
            if (place > 0 && place < 1 && distance <= gap_ && point != edge.top && isBeside(point, distance))
              chain.emplace_back(place, point);
            return false;
          });
      if (chain.empty()) continue;
      std::ranges::sort(chain);
      std::vector<uint32_t>& split = splits(low, high);
      split.clear();
      for (const auto& [place, point] : chain) split.push_back(point);
    }
    RemoveFolds(meshtools::SplitEdges(mesh_, splits));
  }

  // Where both patches have an ear at the seam, these lie on each other now.
  void RemoveFolds(const std::vector<uint32_t>& origins) {
    const std::vector<bool> isBacked = FindBacked();
    std::vector<IndexedMesh::Triangle> triangles;
    for (uint32_t i = 0; i < origins.size(); ++i) {
      if (!isBacked[i] || hadBack_[origins[i]]) triangles.push_back(mesh_.triangles[i]);
    }
    mesh_.triangles = std::move(triangles);
  }

  bool IsOn(uint32_t patch, uint32_t point) const {
    return std::ranges::find(patches_[point], patch) != patches_[point].end();
  }
  static bool SharePatch(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b) {
    return std::ranges::find_first_of(a, b) != a.end();
  }

  IndexedMesh& mesh_;
  double gap_;
  double rounding_;
  std::vector<bool> hadBack_;
  std::vector<uint32_t> twins_;
  std::vector<uint32_t> trianglePatches_;
  std::vector<std::vector<uint32_t>> patches_;  // that meet in each point
};

// Up to the gap, each twice the one before. Where gaps may be wider than border edges are long, near seams
// close first: a border that is left then may join others that are farther off.
std::vector<double> GetWidths(const IndexedMesh& mesh, double gap) {
  double length = 0;
  size_t sides = 0;
  for (const std::vector<uint32_t>& border : meshtools::FindBorders(mesh)) {
    sides += border.size();
    for (const uint32_t side : border) {
      length += cadcam::Distance(mesh.points[mesh.GetStart(side)],
                                 mesh.points[mesh.GetStart(meshtools::GetNextSide(side))]);
    }
  }
  std::vector<double> widths;
  if (sides == 0) return widths;
  Box box;
  for (const Point& point : mesh.points) box.Extend(point);
  widths.push_back(std::min(gap, box.GetDiagonalLength()));
  while (widths.back() > length / static_cast<double>(sides)) widths.push_back(widths.back() / 2);
  std::ranges::reverse(widths);
  return widths;
}

constexpr double kRounding = 1e-6;  // of vectors of unit length

// How borders turn at their points, as seen along the surface.
class BorderTurns {
 public:
  struct Turn {
    uint32_t point;
    Point before, after;  // the ways out, of unit length
    Point tip;            // where the corner points; zero where the border goes straight on
    double angle;         // positive where it points outwards
    bool isSlitEnd;
  };

  explicit BorderTurns(const IndexedMesh& mesh)
      : mesh_(mesh), twins_(meshtools::FindTwins(mesh)), normals_(meshtools::FindNormals(mesh, twins_)) {}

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
    const Point tip = GetWay(sideBefore) - GetWay(side);
    // Both sides of a slit lie on each other: only rounding errors would tell which way it turns there.
    if (meshtools::IsSlitEnd(mesh_, twins_, sideBefore, side))
      return {mesh_.GetStart(side), before, after, tip, -std::numbers::pi, true};
    const Point normal = normals_[sideBefore / 3] + normals_[side / 3];
    const Point cross = before.Cross(after);
    const double angle = std::atan2(cross.Length(), before.Dot(after)), towardsNormal = cross.Dot(normal);
    // Of opposite ways, and across a fold, only the surface round the point tells which way the border turns.
    const bool turnsOut =
        std::abs(towardsNormal) > kRounding
            ? towardsNormal > 0
            : meshtools::MeasureSurfaceAngle(mesh_, twins_, sideBefore).angle < std::numbers::pi - kRounding;
    return {mesh_.GetStart(side), before, after, tip, turnsOut ? angle : -angle, false};
  }

  // Of unit length.
  Point GetWay(uint32_t side) const {
    return (mesh_.points[mesh_.GetStart(meshtools::GetNextSide(side))] - mesh_.points[mesh_.GetStart(side)])
        .Normalized();
  }
  Point GetWayOut(uint32_t side) const { return GetWay(side).Cross(normals_[side / 3]).Normalized(); }

  const IndexedMesh& mesh_;
  std::vector<uint32_t> twins_;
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
      if (beyondStart != start) mesh_.triangles.push_back({end, start, beyondStart});
      if (beyondEnd != end) mesh_.triangles.push_back({end, beyondStart, beyondEnd});
      for (size_t k = 1; k < lines[i].size(); ++k)
        mesh_.triangles.push_back({start, lines[i][k - 1], lines[i][k]});
    }
  }

 private:
  using Turn = BorderTurns::Turn;

  // An arc around outer corners; one point where both ways meet at others and at flat ones. Where they are
  // opposite nothing grows at an inner corner.
  std::vector<uint32_t> AddLine(const Turn& turn) {
    const Point corner = mesh_.points[turn.point];
    const double half = std::cos(turn.angle / 2);
    constexpr double kSharpest = 0.1;
    if (turn.angle < 0 || length_ * (1 / std::max(half, kSharpest) - 1) <= tolerance_) {
      const Point middle = turn.before + turn.after;
      if (middle.Length() <= kRounding) return {turn.point};
      return {mesh_.AddPoint(corner + middle.Normalized() * (length_ / std::max(half, kSharpest)))};
    }
    const int steps = meshtools::CountArcSteps(length_, turn.angle, tolerance_);
    const Point sideways = turn.after - turn.before * turn.before.Dot(turn.after);
    const Point across = (sideways.Length() > kRounding ? sideways : turn.tip).Normalized();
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

}  // namespace

void krMeshFunctions::ConnectMeshPatches(double gap, Mesh& mesh) {
  CheckLength(gap);
  for (const double width : GetWidths(IndexedMesh(*mesh), gap)) {
    IndexedMesh indexed(*mesh);
    PatchConnector(indexed, width).Run();
    indexed.WriteTo(*mesh);
  }
  IndexedMesh(*mesh).WriteTo(*mesh);  // now patches tell which way their neighbours look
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
  // What a damaged file puts farther out would be cut into pieces for minutes, and in the end the digits
  // don't even tell two ends of a piece apart.
  constexpr double kFarthest = 1e10;  // tolerances
  for (const Point& point : indexed.points) cadcam::RequireWithin(point, kFarthest * tolerance);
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
  const BorderTurns borderTurns(indexed);
  const std::vector<std::vector<uint32_t>> borders = meshtools::FindBorders(indexed);
  meshtools::HoleFiller filler(indexed, borders);
  for (const std::vector<uint32_t>& border : borders) {
    std::vector<BorderTurns::Turn> turns = borderTurns.Get(border);
    // A lid on the outline of a sheet would only be its back.
    if (BorderTurns::Sum(turns) > 1.5 * std::numbers::pi) continue;
    std::ranges::reverse(turns);  // holes run against the triangles beside them
    std::vector<uint32_t> hole;
    std::vector<Point> points;
    std::vector<size_t> slitEnds;
    for (const BorderTurns::Turn& turn : turns) {
      if (turn.isSlitEnd) slitEnds.push_back(hole.size());
      hole.push_back(turn.point);
      points.push_back(indexed.points[turn.point]);
    }
    if (hole.size() >= 3 && !IsWiderThan(points, width)) filler.Fill(hole, slitEnds);
  }
  indexed.WriteTo(*mesh);
}
