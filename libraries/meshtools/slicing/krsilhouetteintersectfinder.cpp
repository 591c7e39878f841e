#include "meshtools/slicing/krsilhouetteintersectfinder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "meshtools/krlinkedpoints.h"

namespace meshtools {
namespace {

using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;

constexpr double kOnCircle = 1e-9;  // what rounding may move a point

Point ToPoint(const krOpenMesh& mesh, OpenMesh::VertexHandle vertex) {
  return OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh, vertex);
}

Point GetUnitNormal(const krOpenMesh& mesh, OpenMesh::VertexHandle vertex) {
  const auto& stored = mesh.normal(vertex);
  const Point normal(stored[0], stored[1], stored[2]);
  KR_ASSERT(normal != Point());
  return normal.Normalized();
}

}  // namespace

// Finds the lines of one monotonic piece of the profile.
//
// In each triangle that the surface goes through, one half-edge leads to the axis side and one leads back.
// The line runs from the one to the other, for a descending piece the other way. Where the piece ends inside
// the triangle, the line begins or ends on the circle that its end sweeps.
class krSilhouetteIntersectFinder::PieceTracer {
 public:
  PieceTracer(const krSilhouetteIntersectFinder& owner, const krMonotonicPiece& piece, uint64_t firstSegment)
      : mesh_(owner.mesh_),
        points_(owner.points_),
        facets_(owner.facets_),
        piece_(piece),
        finder_(piece),
        firstSegment_(firstSegment),
        vertices_(owner.points_.size()),
        pointOfEdge_(owner.mesh_.n_edges(), kNotTried) {}

  std::vector<CutLine> Trace();

 private:
  using Halfedge = OpenMesh::HalfedgeHandle;
  using Face = OpenMesh::FaceHandle;
  static constexpr uint32_t kNotTried = kNone - 1;

  void TraceFace(Face face);
  uint32_t Add(const CutLinePoint& point);
  uint32_t GetEdgePoint(Halfedge halfedge);
  // Where a line that came through an edge goes on in a triangle, forwards or backwards.
  struct LooseEnd {
    Face face;
    uint32_t point;
    bool isForward;
  };

  std::vector<CutLinePoint> CutCircle(Face face, bool isEnd) const;
  CutLinePoint CutEdge(Halfedge halfedge, const krContourPrimitiveIndicesFinder::CutPointResult& cut) const;
  uint32_t AddNearest(const std::vector<CutLinePoint>& candidates, const Point& place);
  void AddPassage(Face face, Halfedge in);
  void Follow(LooseEnd end);
  void Link(uint32_t from, uint32_t to);

  const krOpenMesh& mesh_;
  const std::vector<Point>& points_;
  const std::vector<Facet>& facets_;
  const krMonotonicPiece& piece_;
  const krContourPrimitiveIndicesFinder finder_;
  const uint64_t firstSegment_;
  std::vector<krContourPrimitiveIndicesFinder::VertexInfo> vertices_;
  std::vector<uint32_t> pointOfEdge_;
  std::vector<CutLinePoint> found_;
  std::vector<krLinkedPoint> links_;  // of the points found
  std::vector<LooseEnd> looseEnds_;
};

std::vector<CutLine> krSilhouetteIntersectFinder::PieceTracer::Trace() {
  std::transform(points_.begin(), points_.end(), vertices_.begin(),
                 [&](const Point& point) { return finder_.ClassifyPoint(point); });
  for (const auto& [face, corners] : facets_) {
    const bool isOnAxisSide = vertices_[corners[0]].isOnAxisSide;
    if (vertices_[corners[1]].isOnAxisSide != isOnAxisSide ||
        vertices_[corners[2]].isOnAxisSide != isOnAxisSide)
      TraceFace(Face(face));
  }
  for (const LooseEnd& end : looseEnds_) Follow(end);
  std::vector<CutLine> lines;
  for (const std::vector<uint32_t>& indices : CollectLines(links_)) {
    if (indices.size() < 2) continue;
    CutLine& line = lines.emplace_back();
    for (const uint32_t i : indices) line.push_back(found_[i]);
  }
  return lines;
}

void krSilhouetteIntersectFinder::PieceTracer::TraceFace(Face face) {
  Halfedge in, out;
  for (const Halfedge halfedge : mesh_.fh_range(face)) {
    const bool from = vertices_[mesh_.from_vertex_handle(halfedge).idx()].isOnAxisSide;
    const bool to = vertices_[mesh_.to_vertex_handle(halfedge).idx()].isOnAxisSide;
    if (from != to) (to != piece_.isDescending ? in : out) = halfedge;
  }
  uint32_t start = GetEdgePoint(in), end = GetEdgePoint(out);
  if (start == kNone && end == kNone) return AddPassage(face, in);
  if (start == kNone || end == kNone) {
    const uint32_t known = std::min(start, end);
    std::vector<CutLinePoint> candidates = CutCircle(face, false);
    std::ranges::move(CutCircle(face, true), std::back_inserter(candidates));
    if (candidates.empty()) return looseEnds_.push_back({face, known, end == kNone});
    (start == kNone ? start : end) = AddNearest(candidates, found_[known].position);
  }
  Link(start, end);
}

uint32_t krSilhouetteIntersectFinder::PieceTracer::Add(const CutLinePoint& point) {
  found_.push_back(point);
  links_.push_back({point.position});
  return static_cast<uint32_t>(found_.size() - 1);
}

uint32_t krSilhouetteIntersectFinder::PieceTracer::GetEdgePoint(Halfedge halfedge) {
  const OpenMesh::EdgeHandle edge = mesh_.edge_handle(halfedge);
  uint32_t& known = pointOfEdge_[edge.idx()];
  if (known != kNotTried) return known;
  const auto from = mesh_.from_vertex_handle(halfedge), to = mesh_.to_vertex_handle(halfedge);
  const auto cut = finder_.FindCutPoint(points_[from.idx()], vertices_[from.idx()], points_[to.idx()],
                                        vertices_[to.idx()]);
  return known = cut ? Add(CutEdge(halfedge, *cut)) : kNone;
}

CutLinePoint krSilhouetteIntersectFinder::PieceTracer::CutEdge(
    Halfedge halfedge, const krContourPrimitiveIndicesFinder::CutPointResult& cut) const {
  const auto from = mesh_.from_vertex_handle(halfedge), to = mesh_.to_vertex_handle(halfedge);
  const Point start = ToPoint(mesh_, from), position = start + (ToPoint(mesh_, to) - start) * cut.part;
  const Point normal = GetUnitNormal(mesh_, from) * (1 - cut.part) + GetUnitNormal(mesh_, to) * cut.part;
  return {position, normal.Normalized(), firstSegment_ + cut.segment, false,
          !mesh_.is_boundary(mesh_.edge_handle(halfedge))};
}

// Where the circle that an end of the piece sweeps goes through the triangle.
std::vector<CutLinePoint> krSilhouetteIntersectFinder::PieceTracer::CutCircle(Face face, bool isEnd) const {
  const cadcam::krTPoint2d<double>& circle = isEnd ? piece_.points.back() : piece_.points.front();
  struct Place {
    Point local, position, normal;
    Place Interpolate(const Place& other, double part) const {
      return {local + (other.local - local) * part, position + (other.position - position) * part,
              normal + (other.normal - normal) * part};
    }
  };
  // The chord of the triangle at the circle's height.
  std::vector<Place> chord;
  for (const Halfedge halfedge : mesh_.fh_range(face)) {
    const auto getPlace = [&](OpenMesh::VertexHandle vertex) {
      return Place{points_[vertex.idx()], ToPoint(mesh_, vertex), GetUnitNormal(mesh_, vertex)};
    };
    const auto from = mesh_.from_vertex_handle(halfedge), to = mesh_.to_vertex_handle(halfedge);
    const double low = points_[from.idx()].z - circle.y, high = points_[to.idx()].z - circle.y;
    if ((low <= 0) != (high <= 0))
      chord.push_back(getPlace(from).Interpolate(getPlace(to), low / (low - high)));
  }
  if (chord.size() != 2) return {};

  const Point &start = chord[0].local, way = chord[1].local - start;
  const double a = way.x * way.x + way.y * way.y, b = start.x * way.x + start.y * way.y;
  const double c = start.x * start.x + start.y * start.y - circle.x * circle.x;
  const double root = std::sqrt(std::max(0.0, b * b - a * c));
  const uint64_t segment = firstSegment_ + (isEnd ? piece_.points.size() - 2 : 0);
  std::vector<CutLinePoint> cuts;
  for (const double part : {(-b - root) / a, (-b + root) / a}) {
    if (!std::isfinite(part)) continue;
    const Place place = chord[0].Interpolate(chord[1], std::clamp(part, 0.0, 1.0));
    if (std::abs(std::hypot(place.local.x, place.local.y) - circle.x) > kOnCircle) continue;
    cuts.push_back(
        {place.position, place.normal.Normalized(), segment, false, !mesh_.is_boundary(face, true)});
  }
  return cuts;
}

uint32_t krSilhouetteIntersectFinder::PieceTracer::AddNearest(const std::vector<CutLinePoint>& candidates,
                                                              const Point& place) {
  return Add(*std::ranges::min_element(candidates, {}, [&](const CutLinePoint& candidate) {
    return SquaredDistance(candidate.position, place);
  }));
}

// The piece begins and ends within the triangle. Like any line, this one has the end of the half-edge that
// leads in to its right.
void krSilhouetteIntersectFinder::PieceTracer::AddPassage(Face face, Halfedge in) {
  const std::vector<CutLinePoint> starts = CutCircle(face, false), ends = CutCircle(face, true);
  if (starts.empty() || ends.empty()) return;
  const Point place = starts.front().position;
  uint32_t start = AddNearest(starts, place), end = AddNearest(ends, place);
  const Point corner = ToPoint(mesh_, mesh_.from_vertex_handle(in));
  const Point edge = ToPoint(mesh_, mesh_.to_vertex_handle(in)) - corner;
  const Point faceNormal =
      edge.Cross(ToPoint(mesh_, mesh_.to_vertex_handle(mesh_.next_halfedge_handle(in))) - corner);
  const Point way = found_[end].position - found_[start].position;
  if (way.Cross(edge).Dot(faceNormal) > 0) std::swap(start, end);
  Link(start, end);
}

// Sides are told apart as if the piece went on beyond its ends. So it can cross an edge between corners of
// the same side, once in truth and once beyond an end, and the triangle behind the edge may have no other
// sign of the line.
void krSilhouetteIntersectFinder::PieceTracer::Follow(LooseEnd end) {
  if ((end.isForward ? links_[end.point].next : links_[end.point].previous) != kNone) return;
  const auto isFree = [&](uint32_t point) {
    return (end.isForward ? links_[point].previous : links_[point].next) == kNone;
  };
  const auto firstOfWalk = static_cast<std::ptrdiff_t>(found_.size());
  // Where an edge is crossed twice, the walk would go to and fro over it.
  const auto wasHere = [&](const Point& position) {
    return std::any_of(found_.begin() + firstOfWalk, found_.end(), [&](const CutLinePoint& point) {
      return Distance(point.position, position) <= kOnCircle;
    });
  };
  for (size_t steps = mesh_.n_faces(); steps > 0 && end.face.is_valid(); --steps) {
    const Point place = found_[end.point].position;
    double nearest = 1e308;
    CutLinePoint next;
    Halfedge exit;  // none where the line ends within the triangle
    const auto consider = [&](const CutLinePoint& candidate, Halfedge halfedge) {
      const double distance = Distance(candidate.position, place);
      if (distance <= kOnCircle || distance >= nearest || wasHere(candidate.position)) return;
      nearest = distance;
      next = candidate;
      exit = halfedge;
    };
    for (const bool isEnd : {false, true}) {
      for (const CutLinePoint& cut : CutCircle(end.face, isEnd)) consider(cut, Halfedge());
    }
    for (const Halfedge halfedge : mesh_.fh_range(end.face)) {
      const Point &from = points_[mesh_.from_vertex_handle(halfedge).idx()],
                  &to = points_[mesh_.to_vertex_handle(halfedge).idx()];
      for (const auto& cut : finder_.FindAllCutPoints(from, to)) consider(CutEdge(halfedge, cut), halfedge);
    }
    if (nearest == 1e308) return;
    const uint32_t known = exit.is_valid() ? pointOfEdge_[mesh_.edge_handle(exit).idx()] : kNone;
    const bool isKnown = known < kNotTried && Distance(found_[known].position, next.position) <= kOnCircle;
    if (isKnown && !isFree(known)) return;
    const uint32_t point = isKnown ? known : Add(next);
    end.isForward ? Link(end.point, point) : Link(point, end.point);
    if (isKnown || !exit.is_valid()) return;
    end = {mesh_.face_handle(mesh_.opposite_halfedge_handle(exit)), point, end.isForward};
  }
}

void krSilhouetteIntersectFinder::PieceTracer::Link(uint32_t from, uint32_t to) {
  if (from == kNone || to == kNone) return;
  links_[from].next = to;
  links_[to].previous = from;
}

krSilhouetteIntersectFinder::krSilhouetteIntersectFinder(const krOpenMesh& mesh,
                                                         const cadcam::krTCylCoordSpace<double>& space)
    : mesh_(mesh) {
  for (size_t i = 0; i < mesh.n_vertices(); ++i) {
    const Point point = ToPoint(mesh, OpenMesh::VertexHandle(static_cast<int>(i))) - space.GetOrigin();
    points_.emplace_back(point.Dot(space.GetZeroDegreeVector()), point.Dot(space.Get90DegreeVector()),
                         point.Dot(space.GetRotationAxis()));
  }
  for (const auto face : mesh.faces()) {
    uint32_t* corner = facets_.emplace_back(Facet{face.idx(), {}}).corners;
    for (const auto vertex : mesh.fv_range(face)) *corner++ = static_cast<uint32_t>(vertex.idx());
  }
}

std::vector<CutLine> krSilhouetteIntersectFinder::FindIntersections(
    const cadcam::kr2dPolyLine<double>& profile, const krLineConnectOptions& options) const {
  std::vector<CutLine> lines;
  uint64_t firstSegment = 0;
  for (const krMonotonicPiece& piece : krMonotonic2dPolylineSplitter::Split(profile)) {
    std::ranges::move(PieceTracer(*this, piece, firstSegment).Trace(), std::back_inserter(lines));
    firstSegment += piece.points.size() - 1;
  }
  return krPolylineConnectUtils::ConnectLineEndings(std::move(lines), options);
}

}  // namespace meshtools
