#include "shapedepot/slicers/clipwalls.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/krindextable.h"
#include "mathdef/krangles.h"
#include "meshtools/krlinkedpoints.h"
#include "meshtools/refinemeshaboutaxis.h"

namespace {

using Point = krMeshSlicerBase::Point;
using Space = cadcam::krTCylCoordSpace<double>;
using Place = CutBodies::Place;

constexpr size_t kSectors = 720;
constexpr double kTurn = 2 * mathdef::kPi;

// How often a line of places runs about the axis.
int CountTurns(const std::vector<Place>& loop) {
  double turn = 0;
  for (size_t i = 0; i < loop.size(); ++i)
    turn += std::remainder(loop[(i + 1) % loop.size()].x - loop[i].x, kTurn);
  return static_cast<int>(std::lround(turn / kTurn));
}

// Cuts triangles where they pass the height, and keeps the parts below.
class Clipper {
 public:
  Clipper(const cadcam::krTMesh<double>& mesh, const Space& space, const RotConfSpace::krContour& layer,
          double height)
      : mesh_(mesh), points_(mesh.GetPoints()), cuts_(mesh.GetPoints().size()) {
    for (const Point& point : points_) above_.push_back(layer.GetSignedDistance(space, point) - height);
  }

  void Run() {
    for (const auto& triangle : mesh_.GetTriangles()) Cut(triangle.vertices);
  }
  krMeshSlicerBase::Mesh GetMesh() const {
    return misc::MakeAutoPointer<cadcam::krTMesh<double>>(points_, triangles_, mesh_.GetUnits());
  }
  // The lines of the cut, with the bodies to their left as the tool sees them.
  std::vector<std::vector<Point>> GetLoops(double widestGap) const {
    return meshtools::CollectLoops(sides_, points_, widestGap);
  }

 private:
  void Cut(const uint32_t (&vertices)[3]) {
    std::vector<uint32_t> kept;
    uint32_t up = 0, down = 0;
    for (int i = 0; i < 3; ++i) {
      const uint32_t from = vertices[i], to = vertices[(i + 1) % 3];
      if (above_[from] <= 0) kept.push_back(from);
      if ((above_[from] <= 0) == (above_[to] <= 0)) continue;
      kept.push_back(GetCut(from, to));
      (above_[from] <= 0 ? up : down) = kept.back();
    }
    if (up != down) sides_.push_back({down, up});
    for (size_t i = 2; i < kept.size(); ++i)
      triangles_.emplace_back(
          kept[0], kept[i - 1], kept[i],
          cadcam::GetFaceNormal(points_[kept[0]], points_[kept[i - 1]], points_[kept[i]]));
  }

  // Both triangles at an edge get the same point.
  uint32_t GetCut(uint32_t a, uint32_t b) {
    const std::pair<uint32_t, uint32_t> edge = std::minmax(a, b);
    const auto added = static_cast<uint32_t>(points_.size());
    const uint32_t found =
        cuts_.FindOrInsert(cadcam::krIndexTable::Hash({edge.first, edge.second}), added,
                           [&](uint32_t i) { return edges_[i - mesh_.GetPoints().size()] == edge; });
    if (found == added) {
      edges_.push_back(edge);
      const auto [low, high] = edge;
      const double part = above_[low] / (above_[low] - above_[high]);
      points_.push_back(points_[low] + (points_[high] - points_[low]) * part);
    }
    return found;
  }

  const cadcam::krTMesh<double>& mesh_;
  std::vector<Point> points_;
  std::vector<double> above_;
  std::vector<cadcam::krTTriangle<double>> triangles_;
  std::vector<meshtools::DirectedSide> sides_;
  std::vector<std::pair<uint32_t, uint32_t>> edges_;  // that were cut
  cadcam::krIndexTable cuts_;
};

}  // namespace

// On a way along the profile bodies begin at edges that lead towards larger angles, and end at the others. A
// loop about the axis has the rest of its body at the axis, or it is the edge of a face.
CutBodies::CutBodies(const std::vector<std::vector<Place>>& loops, const Ends& ends) : sectors_(kSectors) {
  int turns = 0;
  for (const auto& loop : loops) turns += CountTurns(loop);
  const bool isClosed = turns == 0 || (turns < 0 ? ends.startsAtAxis : ends.endsAtAxis);
  atStart_ = isClosed ? std::max(0, -turns) : 0;
  for (const auto& loop : loops) {
    if (!isClosed && CountTurns(loop) != 0) continue;
    for (size_t i = 0; i < loop.size(); ++i) Add({loop[i], loop[(i + 1) % loop.size()]});
  }
}

size_t CutBodies::GetSector(double angle) const {
  const double part = angle / kTurn - std::floor(angle / kTurn);
  return std::min(static_cast<size_t>(part * kSectors), kSectors - 1);
}

void CutBodies::Add(const Edge& edge) {
  isEmpty_ = false;
  const double way = std::remainder(edge.to.x - edge.from.x, kTurn);
  const Edge straight{edge.from, {edge.from.x + way, edge.to.y}};
  const size_t last = GetSector(std::max(straight.from.x, straight.to.x));
  for (size_t i = GetSector(std::min(straight.from.x, straight.to.x));; i = (i + 1) % kSectors) {
    sectors_[i].push_back(straight);
    if (i == last) break;
  }
}

bool CutBodies::Contains(double angle, double length) const {
  int around = atStart_;
  for (const auto& [from, to] : sectors_[GetSector(angle)]) {
    const double at = mathdef::WrapToNearest((from.x + to.x) / 2, angle, kTurn);
    if ((from.x <= at) == (to.x <= at)) continue;
    if (from.y + (to.y - from.y) * (at - from.x) / (to.x - from.x) < length) around += from.x < to.x ? 1 : -1;
  }
  return around > 0;
}

ClippedWalls ClipWallsAbove(const krMeshSlicerBase::Mesh& walls, const Space& space,
                            const RotConfSpace::krContour& layer, double height, double tolerance,
                            double widestGap) {
  // Long edges would bend on their way round the axis.
  const cadcam::krTMesh<double> refined =
      meshtools::RefineMeshAboutAxis(*walls, space.GetRotationAxis(), space.GetOrigin(), tolerance);
  Clipper clipper(refined, space, layer, height);
  clipper.Run();
  std::vector<std::vector<Place>> loops;
  for (const std::vector<Point>& loop : clipper.GetLoops(widestGap)) {
    std::vector<Place>& places = loops.emplace_back();
    for (const Point& point : loop) {
      const auto local = space.ToCylindrical(point);
      places.emplace_back(local.angle, layer.GetTAtPoint(local.radius, local.height));
    }
  }
  const double size = refined.GetBoundingBox().GetDiagonalLength();
  const CutBodies::Ends ends{.startsAtAxis = layer.FindT(-size).x <= 0,
                             .endsAtAxis = layer.FindT(layer.GetLength() + size).x <= 0};
  return {clipper.GetMesh(), CutBodies(loops, ends)};
}
