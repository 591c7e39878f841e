/*
 * Turns patches that lie beside each other without shared points until their borders run opposite
 * ways. The constructor gathers the border lines of each patch and, from the middle of each line,
 * finds the nearest line of another patch within the gap; agreement_ sums how well the two
 * directions fit. Run then spreads from patch to patch over these sums, lets the larger area of
 * each group decide and turns the triangles.
 */
#include <algorithm>
#include <map>
#include <utility>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "meshtools/orientmesh.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Triangle = cadcam::krTTriangle<double>;
using Point = cadcam::krTPoint3d<double>;
using Line3d = cadcam::kr3dLine<double>;

class PatchOrienter {
 public:
  PatchOrienter(krOrientedMesh oriented, double gap);
  Mesh Run();

 private:
  size_t GetEnd(size_t patch) const {
    return patch + 1 < parts_.size() ? parts_[patch + 1] : mesh_.GetNumberOfTriangles();
  }
  void CollectBorder(size_t patch);
  double GetArea(size_t patch) const;
  std::vector<size_t> TurnNeighbours(size_t first);

  Mesh mesh_;
  // Stays above the members below that the constructor sizes by it.
  const std::vector<size_t> parts_;
  std::vector<Line3d> borders_;       // with their triangles to the left
  std::vector<size_t> firstBorders_;  // of each patch, and the number of all
  std::vector<std::map<size_t, double>>
      agreement_;  // how much border runs opposite to that of each neighbour
  std::vector<bool> isTurned_, isDone_;
};

PatchOrienter::PatchOrienter(krOrientedMesh oriented, double gap)
    : mesh_(std::move(oriented.mesh)),
      parts_(std::move(oriented.parts)),
      agreement_(parts_.size()),
      isTurned_(parts_.size()),
      isDone_(parts_.size()) {
  for (size_t patch = 0; patch < parts_.size(); ++patch) CollectBorder(patch);
  // The number of all borders closes the range of the last patch.
  firstBorders_.push_back(borders_.size());
  cadcam::kr3dDistCalcPolyLineOpt calculator;
  for (const Line3d& line : borders_) calculator.AddLine(line);
  calculator.Init();
  for (size_t patch = 0; patch < parts_.size(); ++patch) {
    cadcam::krSegmentSearch search;
    search.maxDistance = gap;
    // Leaves out the patch's own lines, which would otherwise be the nearest.
    search.excludedRanges = {firstBorders_[patch], firstBorders_[patch + 1]};
    for (size_t i = firstBorders_[patch]; i < firstBorders_[patch + 1]; ++i) {
      const Point way = borders_[i].GetEndPoint() - borders_[i].GetStartPoint();
      const auto nearest = calculator.Calculate(borders_[i].GetStartPoint() + way * 0.5, search);
      if (nearest.segment == cadcam::kr3dDistCalcPolyLineOpt::kNoSegment) continue;
      const Line3d& other = borders_[nearest.segment];
      const Point otherWay = other.GetEndPoint() - other.GetStartPoint();
      if (otherWay == Point()) continue;
      const size_t neighbour =
          static_cast<size_t>(std::upper_bound(firstBorders_.begin(), firstBorders_.end(), nearest.segment) -
                              firstBorders_.begin() - 1);
      // Weighted by the length of the own line: a length of 2 counts 2 if the other runs against
      // it, -2 if along with it and 0 if across.
      const double opposite = -way.Dot(otherWay.Normalized());
      agreement_[patch][neighbour] += opposite;
      agreement_[neighbour][patch] += opposite;
    }
  }
}

void PatchOrienter::CollectBorder(size_t patch) {
  struct Edge {
    uint32_t low, high;
    bool isBackward;
    auto operator<=>(const Edge&) const = default;
  };
  std::vector<Edge> edges;
  for (size_t i = parts_[patch]; i < GetEnd(patch); ++i) {
    const auto& v = std::as_const(mesh_).GetTriangles()[i].vertices;
    for (int j = 0; j < 3; ++j) {
      const uint32_t from = v[j], to = v[(j + 1) % 3];
      edges.push_back({std::min(from, to), std::max(from, to), from > to});
    }
  }
  // Sorting puts equal edges side by side, and those that stand alone in the patch are its border.
  // An edge that OrientMesh cut between parts is a border of each part that has it once.
  std::sort(edges.begin(), edges.end());
  firstBorders_.push_back(borders_.size());
  const auto isSame = [](const Edge& a, const Edge& b) { return a.low == b.low && a.high == b.high; };
  for (size_t i = 0, next; i < edges.size(); i = next) {
    for (next = i + 1; next < edges.size() && isSame(edges[i], edges[next]);) ++next;
    if (next > i + 1) continue;
    const Point &low = mesh_.GetPoints()[edges[i].low], &high = mesh_.GetPoints()[edges[i].high];
    // Restores the direction in which the triangle runs, which the comparison of border directions
    // relies on.
    borders_.push_back(edges[i].isBackward ? Line3d(high, low) : Line3d(low, high));
  }
}

double PatchOrienter::GetArea(size_t patch) const {
  double area = 0;
  for (size_t i = parts_[patch]; i < GetEnd(patch); ++i)
    area += std::as_const(mesh_).GetTriangles()[i].normal.Length();
  return area;
}

// Goes on from patch to patch. Returns all that were reached.
std::vector<size_t> PatchOrienter::TurnNeighbours(size_t first) {
  std::vector<size_t> group{first};
  isDone_[first] = true;
  for (size_t i = 0; i < group.size(); ++i) {
    for (const auto& [neighbour, agreement] : agreement_[group[i]]) {
      if (isDone_[neighbour]) continue;
      isDone_[neighbour] = true;
      // A negative sum means that the borders run the same way, so the neighbour takes the
      // opposite turn. The first patch to reach it decides; later sums aren't looked at.
      isTurned_[neighbour] = isTurned_[group[i]] != (agreement < 0);
      group.push_back(neighbour);
    }
  }
  return group;
}

Mesh PatchOrienter::Run() {
  for (size_t patch = 0; patch < parts_.size(); ++patch) {
    if (isDone_[patch]) continue;
    const std::vector<size_t> group = TurnNeighbours(patch);
    double kept = 0;
    // Turned patches count against the others. A patch without neighbours forms a group of its
    // own, can't fall below 0 and stays.
    for (const size_t member : group) kept += isTurned_[member] ? -GetArea(member) : GetArea(member);
    if (kept >= 0) continue;
    for (const size_t member : group) isTurned_[member] = !isTurned_[member];
  }
  mesh_.ChangeTriangles([&](std::vector<Triangle>& triangles) {
    for (size_t patch = 0; patch < parts_.size(); ++patch) {
      const size_t end = patch + 1 < parts_.size() ? parts_[patch + 1] : triangles.size();
      for (size_t i = parts_[patch]; i < end && isTurned_[patch]; ++i) {
        // Order and normal change together, so that they still fit each other.
        std::swap(triangles[i].vertices[0], triangles[i].vertices[1]);
        triangles[i].normal = -triangles[i].normal;
      }
    }
  });
  return std::move(mesh_);
}

}  // namespace

Mesh OrientPatches(const Mesh& mesh, double gap) {
  return PatchOrienter(OrientMesh(mesh, {.byArea = true}), gap).Run();
}

}  // namespace meshtools
