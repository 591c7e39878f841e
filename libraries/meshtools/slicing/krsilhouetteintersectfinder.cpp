/*
 * Finds the lines along which a surface of revolution passes through a triangle mesh. The
 * constructor turns the vertices once into coordinates of the axis, which lies along z.
 * FindIntersections splits a profile into monotonic pieces, gives each to a PieceTracer and joins
 * the lines of all pieces at their ends. A tracer first tells the side of each vertex, then links
 * points triangle by triangle and at last gathers the links into lines; it serves for one call of
 * Trace.
 */
#include "meshtools/slicing/krsilhouetteintersectfinder.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <utility>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "meshtools/krlinkedpoints.h"

namespace meshtools {
namespace {

using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;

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
// The heights of its points are levels that part the triangles into strips, in each of which the surface is a
// cone or, between equal levels, flat. The sides of corners and of the places where edges reach a level are
// told once. The surface passes between two neighbouring places on different sides, and nowhere else: so both
// triangles at an edge agree, and each line goes on to an end of the piece or to a border of the mesh.
class krSilhouetteIntersectFinder::PieceTracer {
 public:
  PieceTracer(const krSilhouetteIntersectFinder& owner, const krMonotonicPiece& piece, uint64_t firstSegment);

  std::vector<CutLine> Trace();

 private:
  using Halfedge = OpenMesh::HalfedgeHandle;
  using Face = OpenMesh::FaceHandle;

  struct Corner {
    double radius;
    uint32_t strip;     // how many levels come before it: strip i ends at level i
    bool isOnAxisSide;  // as if the piece went on beyond its ends
  };
  // Where an edge begins or ends within a strip.
  struct Place {
    Halfedge edge;
    double part;  // of the edge
    bool isOnAxisSide;
  };
  // Between two places round a strip.
  struct Passage {
    Place from, to;
    uint32_t level;  // kNone on an edge
    // On a rising piece a line starts where the way round the triangle gets to the axis side, on a
    // descending one where it leaves it.
    bool IsEntry(bool isDescending) const { return to.isOnAxisSide != isDescending; }
  };

  const Corner& GetCorner(OpenMesh::VertexHandle vertex) const { return corners_[vertex.idx()]; }
  bool MayBePassed(const Facet& facet) const;
  double GetPart(Halfedge edge, uint32_t level) const;
  Place GetPlace(Halfedge edge, OpenMesh::VertexHandle end, uint32_t strip) const;
  void TraceFace(Face face);
  void TraceStrip(Face face, uint32_t strip);
  uint32_t GetPoint(Face face, uint32_t strip, const Passage& passage);
  CutLinePoint CutEdge(uint32_t strip, const Passage& passage) const;
  CutLinePoint CutLevel(Face face, uint32_t level) const;
  bool IsSmall(const Passage& passage) const;
  void Link(uint32_t from, uint32_t to);

  const krOpenMesh& mesh_;
  const std::vector<Point>& points_;
  const std::vector<Facet>& facets_;
  const krMonotonicPiece& piece_;
  const krContourPrimitiveIndicesFinder finder_;
  const uint64_t firstSegment_;
  const uint32_t lastLevel_;
  std::vector<Corner> corners_;
  std::vector<Place> places_;  // round the present strip
  std::vector<Passage> passages_;
  // By edge and strip, or by triangle and level.
  std::map<std::pair<int, uint32_t>, uint32_t> known_;
  std::vector<CutLinePoint> found_;
  std::vector<krLinkedPoint> links_;  // of the points found
  std::vector<uint32_t> leftOut_;
  const bool leavesOut_;
};

krSilhouetteIntersectFinder::PieceTracer::PieceTracer(const krSilhouetteIntersectFinder& owner,
                                                      const krMonotonicPiece& piece, uint64_t firstSegment)
    : mesh_(owner.mesh_),
      points_(owner.points_),
      facets_(owner.facets_),
      piece_(piece),
      finder_(piece),
      firstSegment_(firstSegment),
      lastLevel_(static_cast<uint32_t>(piece.points.size() - 1)),
      leavesOut_(owner.isFine_) {
  corners_.reserve(points_.size());
  for (const Point& point : points_) {
    // Corners at a level lie above it, whichever way the piece runs.
    const auto next = std::ranges::partition_point(
        piece.points, [&](const auto& p) { return piece.isDescending ? p.y > point.z : p.y <= point.z; });
    // For heights 0, 2 and 5 a corner at 1 is in strip 1 and one at 2 in strip 2. If the piece
    // runs down from 5 over 2 to 0, the corner at 2 is in strip 1, between 5 and 2.
    const auto strip = static_cast<uint32_t>(next - piece.points.begin());
    // Strip 0 and the one behind the last level have no segment of their own and take the nearest.
    // The piece needs at least two points for this, otherwise the bounds of clamp cross.
    const uint32_t segment = std::clamp(strip, 1U, lastLevel_) - 1;
    const double radius = std::hypot(point.x, point.y);
    corners_.push_back({radius, strip, finder_.IsOnAxisSide(segment, radius, point.z)});
  }
}

std::vector<CutLine> krSilhouetteIntersectFinder::PieceTracer::Trace() {
  for (const Facet& facet : facets_) {
    if (MayBePassed(facet)) TraceFace(Face(facet.face));
  }
  // Points are left out only now, when both neighbours are known and can be linked to each other.
  // At an end there is just one neighbour, and the last point of a closed line is its own.
  for (const uint32_t point : leftOut_) {
    const uint32_t previous = std::exchange(links_[point].previous, kNone);
    const uint32_t next = std::exchange(links_[point].next, kNone);
    if (previous != kNone && previous != point) links_[previous].next = next;
    if (next != kNone && next != point) links_[next].previous = previous;
  }
  std::vector<CutLine> lines;
  for (const std::vector<uint32_t>& indices : CollectLines(links_)) {
    // A point that was left out stands alone now, and a single point makes no line.
    if (indices.size() < 2) continue;
    CutLine& line = lines.emplace_back();
    for (const uint32_t i : indices) line.push_back(found_[i]);
  }
  return lines;
}

// A quick look, which leaves out most triangles.
bool krSilhouetteIntersectFinder::PieceTracer::MayBePassed(const Facet& facet) const {
  const auto& [face, vertices] = facet;
  const Corner &a = corners_[vertices[0]], &b = corners_[vertices[1]], &c = corners_[vertices[2]];
  const auto [first, last] = std::minmax({a.strip, b.strip, c.strip});
  // Within one strip the sides of the corners settle it, since no edge reaches a level.
  if (first == last) return a.isOnAxisSide != b.isOnAxisSide || a.isOnAxisSide != c.isOnAxisSide;
  const double farthest = std::max({a.radius, b.radius, c.radius});
  const auto getReach = [&](uint32_t vertex) {
    const Point way = points_[vertex] - points_[vertices[0]];
    return std::abs(way.x) + std::abs(way.y);
  };
  // No point of the triangle is farther from the first corner than the farther of the other two,
  // and |x| + |y| is never less than the real distance. So this can't exceed the true nearest
  // radius: with 10 for the corner and a reach of 3 it is 7.
  const double nearest = a.radius - std::max(getReach(vertices[1]), getReach(vertices[2]));
  bool isInside = true, isOutside = true;
  // Covers the levels at both ends of each strip touched. Between them the profile is straight, so
  // if all their radii are beyond the triangle on the same side, the surface passes it by.
  for (uint32_t level = std::max(first, 1U) - 1; level <= std::min(last, lastLevel_); ++level) {
    isInside &= piece_.points[level].x > farthest;
    isOutside &= piece_.points[level].x < nearest;
  }
  return !isInside && !isOutside;
}

double krSilhouetteIntersectFinder::PieceTracer::GetPart(Halfedge edge, uint32_t level) const {
  const double from = points_[mesh_.from_vertex_handle(edge).idx()].z,
               to = points_[mesh_.to_vertex_handle(edge).idx()].z;
  // Asked only for edges whose ends lie in different strips. Equal heights give equal strips, so
  // the divisor isn't 0.
  return (piece_.points[level].y - from) / (to - from);
}

krSilhouetteIntersectFinder::PieceTracer::Place krSilhouetteIntersectFinder::PieceTracer::GetPlace(
    Halfedge edge, OpenMesh::VertexHandle end, uint32_t strip) const {
  const Corner& corner = GetCorner(end);
  if (corner.strip == strip)
    return {edge, end == mesh_.to_vertex_handle(edge) ? 1.0 : 0.0, corner.isOnAxisSide};
  // The end lies off the strip, so the edge is cut at the level between them. The strip on the
  // other side of it gets the same level and therefore the same side.
  const uint32_t level = corner.strip < strip ? strip - 1 : strip;
  // Always computed for the same half-edge.
  const Halfedge first = mesh_.halfedge_handle(mesh_.edge_handle(edge), 0);
  const Point &from = points_[mesh_.from_vertex_handle(first).idx()],
              &to = points_[mesh_.to_vertex_handle(first).idx()];
  const Point place = from + (to - from) * GetPart(first, level);
  return {edge, GetPart(edge, level), std::hypot(place.x, place.y) <= piece_.points[level].x};
}

void krSilhouetteIntersectFinder::PieceTracer::TraceFace(Face face) {
  uint32_t first = kNone, last = 0;
  for (const auto vertex : mesh_.fv_range(face)) {
    first = std::min(first, GetCorner(vertex).strip);
    last = std::max(last, GetCorner(vertex).strip);
  }
  // Strip 0 and the one beyond lastLevel_ are off the piece: with three levels, corners in strips
  // 0 and 3 give strips 1 and 2.
  for (uint32_t strip = std::max(first, 1U); strip <= std::min(last, lastLevel_); ++strip)
    TraceStrip(face, strip);
}

// Lines have the axis side to their right where the piece rises.
void krSilhouetteIntersectFinder::PieceTracer::TraceStrip(Face face, uint32_t strip) {
  places_.clear();
  for (const Halfedge edge : mesh_.fh_range(face)) {
    const auto from = mesh_.from_vertex_handle(edge), to = mesh_.to_vertex_handle(edge);
    const auto [first, last] = std::minmax({GetCorner(from).strip, GetCorner(to).strip});
    if (first > strip || last < strip) continue;
    // Two places for each edge, in the order round the triangle: from an even place to the next
    // leads along the edge, from an odd one along a level or stays at a corner.
    places_.push_back(GetPlace(edge, from, strip));
    places_.push_back(GetPlace(edge, to, strip));
  }
  passages_.clear();
  for (size_t i = 0; i < places_.size(); ++i) {
    const Place &from = places_[i], &to = places_[(i + 1) % places_.size()];
    // A stay at a corner has the same side twice and ends here, so what is left off the edges runs
    // along a level.
    if (from.isOnAxisSide == to.isOnAxisSide) continue;
    const bool isOnEdge = i % 2 == 0;
    const uint32_t end = GetCorner(mesh_.to_vertex_handle(from.edge)).strip;
    passages_.push_back({from, to, isOnEdge ? kNone : end < strip ? strip - 1 : strip});
  }
  if (!passages_.empty() && !passages_[0].IsEntry(piece_.isDescending))
    std::ranges::rotate(passages_, passages_.begin() + 1);
  // Sides change in turn on the way round, so the number of passages is even, and each pair from
  // an entry on bounds one line. A strip can hold more than one of them.
  for (size_t i = 0; i < passages_.size(); i += 2) {
    const uint32_t start = GetPoint(face, strip, passages_[i]);
    Link(start, GetPoint(face, strip, passages_[i + 1]));
  }
}

uint32_t krSilhouetteIntersectFinder::PieceTracer::GetPoint(Face face, uint32_t strip,
                                                            const Passage& passage) {
  const bool isOnEdge = passage.level == kNone;
  const auto added = static_cast<uint32_t>(found_.size());
  // Two triangles share a point on their edge, and two strips one on their level. Whichever comes
  // second finds it here, which joins the parts of a line. Triangles count down from -1, so that
  // their keys never meet those of edges, which start at 0.
  const auto [known, isNew] =
      known_.emplace(isOnEdge ? std::pair(mesh_.edge_handle(passage.from.edge).idx(), strip)
                              : std::pair(-1 - face.idx(), passage.level),
                     added);
  if (isNew) {
    found_.push_back(isOnEdge ? CutEdge(strip, passage) : CutLevel(face, passage.level));
    links_.push_back({found_.back().position});
    if (leavesOut_ && IsSmall(passage)) leftOut_.push_back(added);
  }
  return known->second;
}

// Whether it belongs to a bend of the surface between the corners of a triangle.
bool krSilhouetteIntersectFinder::PieceTracer::IsSmall(const Passage& passage) const {
  // The first and last level stay, since lines of the next piece go on there. An edge with both
  // corners on the same side is crossed an even number of times, so its points come only from a
  // bend.
  if (passage.level != kNone) return passage.level > 0 && passage.level < lastLevel_;
  const Halfedge edge = passage.from.edge;
  return GetCorner(mesh_.from_vertex_handle(edge)).isOnAxisSide ==
         GetCorner(mesh_.to_vertex_handle(edge)).isOnAxisSide;
}

CutLinePoint krSilhouetteIntersectFinder::PieceTracer::CutEdge(uint32_t strip, const Passage& passage) const {
  const Halfedge edge = passage.from.edge;
  const auto from = mesh_.from_vertex_handle(edge), to = mesh_.to_vertex_handle(edge);
  // The search runs in coordinates of the axis, but the part of the edge holds for the mesh's own
  // coordinates as well, as the change between them is linear.
  const double part = finder_.FindCutPart(strip - 1, points_[from.idx()], points_[to.idx()],
                                          {passage.from.part, passage.to.part}, passage.to.isOnAxisSide);
  const Point start = ToPoint(mesh_, from), position = start + (ToPoint(mesh_, to) - start) * part;
  const Point normal = GetUnitNormal(mesh_, from) * (1 - part) + GetUnitNormal(mesh_, to) * part;
  return {position, normal.Normalized(), firstSegment_ + strip - 1, false,
          !mesh_.is_boundary(mesh_.edge_handle(edge))};
}

// Where the circle that a point of the piece sweeps goes through the triangle.
CutLinePoint krSilhouetteIntersectFinder::PieceTracer::CutLevel(Face face, uint32_t level) const {
  struct Place {
    Point local, position, normal;
    Place Interpolate(const Place& other, double part) const {
      return {local + (other.local - local) * part, position + (other.position - position) * part,
              normal + (other.normal - normal) * part};
    }
  };
  // Gets exactly two places, as the level has one corner on one side and two on the other.
  std::vector<Place> chord;  // of the triangle at this height
  for (const Halfedge edge : mesh_.fh_range(face)) {
    const auto getPlace = [&](OpenMesh::VertexHandle vertex) {
      return Place{points_[vertex.idx()], ToPoint(mesh_, vertex), GetUnitNormal(mesh_, vertex)};
    };
    const auto from = mesh_.from_vertex_handle(edge), to = mesh_.to_vertex_handle(edge);
    if ((GetCorner(from).strip <= level) != (GetCorner(to).strip <= level))
      chord.push_back(getPlace(from).Interpolate(getPlace(to), GetPart(edge, level)));
  }
  const double radius = piece_.points[level].x;
  const Point &start = chord[0].local, way = chord[1].local - start;
  // Solves |start + part * way| = radius in the plane of x and y. A start inside takes the larger
  // root, where the chord leaves the circle, one outside the smaller, where it enters: from (4, 0)
  // by (-4, 0) with radius 1, a = 16, b = -16 and c = 15 give root 4 and part 0.75.
  const double a = way.x * way.x + way.y * way.y, b = start.x * way.x + start.y * way.y;
  const double c = start.x * start.x + start.y * start.y - radius * radius;
  const double root = std::sqrt(std::max(0.0, b * b - a * c));
  const double part = ((c <= 0 ? root : -root) - b) / a;
  // In this order a chord without length, where the part is no number, gives its start.
  const Place place = chord[0].Interpolate(chord[1], std::max(0.0, std::min(part, 1.0)));
  const bool isEnd = level == 0 || level == lastLevel_;
  return {place.position, place.normal.Normalized(), firstSegment_ + std::max(level, 1U) - 1, false,
          !isEnd || !mesh_.is_boundary(face, true)};
}

void krSilhouetteIntersectFinder::PieceTracer::Link(uint32_t from, uint32_t to) {
  links_[from].next = to;
  links_[to].previous = from;
}

krSilhouetteIntersectFinder::krSilhouetteIntersectFinder(const krOpenMesh& mesh,
                                                         const cadcam::krTCylCoordSpace<double>& space,
                                                         bool isFine)
    : mesh_(mesh), isFine_(isFine) {
  for (size_t i = 0; i < mesh.n_vertices(); ++i) {
    // In the order of the vertices, so that an index of the mesh serves points_ and later
    // corners_.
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
    // Neighbouring pieces share a point but no segment: one of 4 points has 3 segments, so the
    // next starts 3 farther on.
    firstSegment += piece.points.size() - 1;
  }
  // Pieces are traced apart, so a line over several of them is put together only here.
  return krPolylineConnectUtils::ConnectLineEndings(std::move(lines), options);
}

}  // namespace meshtools
