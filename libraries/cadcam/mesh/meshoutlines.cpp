/*
 * Follows the open borders of a triangle mesh and turns them into lines of points, merged along
 * seams and cleaned if wanted. GetMeshBoundaryOutlines builds half-edges and hands over to
 * GetHalfEdgeMeshBoundaryOutlines, which turns loops of half-edges into vertices, these into
 * points, and passes them to GetOutlines. The borders are kept beside the result, because the
 * start and the direction of the outlines are set by comparing with them. Cleaning comes after
 * merging, so that short edges at the joints are covered too.
 */
#include "cadcam/mesh/meshoutlines.h"

#include <algorithm>
#include <set>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"

namespace cadcam {

namespace {

using Point = krTPoint3d<double>;

// Whether the line can do without a point: one next to a neighbour, or the tip of a short spike.
bool IsSuperfluous(const Point& previous, const Point& point, const Point& next, double tolerance) {
  // A larger cosine means a sharper corner. With tolerance 1 and an edge of 0.5, a right angle
  // (cosine 0) goes, but a point on a straight run (cosine -1) stays, however near its neighbour
  // is. Points that coincide are caught by the first test, before any direction is needed.
  constexpr double kCosineOf105Degrees = -0.2588;
  const Point a = previous - point, b = next - point;
  const double shorter = std::min(a.Length(), b.Length());
  return shorter <= 1e-12 ||
         (shorter < tolerance && a.Normalized().Dot(b.Normalized()) > kCosineOf105Degrees);
}

// Packs the line in place; the previous point is the last one kept, not the last one looked at. In
// A B C D A the first A equals the last point and goes, B C D and the second A stay, and the line
// is closed again as A B C D A. Lines of fewer than four points are left alone.
void CleanClosedPolyline(krPointList& line, double tolerance) {
  if (line.size() < 4) return;
  const bool isClosed = line.front() == line.back();
  size_t kept = 0;
  for (size_t i = 0; i < line.size(); ++i) {
    const Point& previous = kept > 0 ? line[kept - 1] : line.back();
    // After the last point comes the first one kept, which stands at place 0 by then. If none was
    // kept, the point is its own neighbour, has distance 0 and goes too, which leaves the line
    // empty.
    const Point& next = i + 1 < line.size() ? line[i + 1] : kept > 0 ? line[0] : line[i];
    if (!IsSuperfluous(previous, line[i], next, tolerance)) line[kept++] = line[i];
  }
  line.resize(kept);
  // The point at which the line closes was there twice, so one of the two has gone.
  if (isClosed && kept > 0) line.insert(line.begin(), Point(line.back()));
}

std::vector<krPointList> GetOutlines(std::vector<krPointList> lines, const krOutlineOptions& options) {
  if (!options.keepBorders) {
    // The second merge works on the result of the first, so near seams are already closed when the
    // wider tolerance could join the wrong ends. A first tolerance that isn't smaller is ignored.
    if (options.firstTolerance != 0 && options.tolerance > options.firstTolerance) {
      lines = MergeBoundaryPolylines(lines, options.firstTolerance);
    }
    lines = MergeBoundaryPolylines(lines, options.tolerance);
  }
  for (krPointList& line : lines) CleanClosedPolyline(line, options.tolerance);
  std::erase_if(lines, [](const krPointList& line) { return line.empty(); });
  return lines;
}

void RotateToNearestStart(krPointList& line, const Point& start) {
  const bool isClosed = line.size() > 1 && line.front() == line.back();
  // The repeated point has to go before the rotation, or it would end up inside the line. A B C A
  // with C nearest becomes A B C, then C A B, then C A B C.
  if (isClosed) line.pop_back();
  const auto distance = [&](const Point& p) { return SquaredDistance(p, start); };
  std::rotate(line.begin(), std::ranges::min_element(line, {}, distance), line.end());
  if (isClosed) line.push_back(line.front());
}

// Reverses lines that have more segments in common with the reversed borders than with the borders.
void OrientLikeReference(std::vector<krPointList>& lines, const std::vector<krPointList>& borders) {
  // Segments keep their direction. The borders don't repeat their first point, so their closing
  // segment is not among them.
  std::set<std::pair<Point, Point>> segments;
  for (const krPointList& border : borders) {
    for (size_t i = 1; i < border.size(); ++i) segments.emplace(border[i - 1], border[i]);
  }
  for (krPointList& line : lines) {
    int balance = 0;
    for (size_t i = 1; i < line.size(); ++i) {
      if (segments.contains({line[i - 1], line[i]})) {
        ++balance;
      } else if (segments.contains({line[i], line[i - 1]})) {
        --balance;
      }
    }
    // With 5 segments along the borders and 7 against them the balance is -2 and the line is
    // turned. A line with as many either way, or with none in common, stays as it is.
    if (balance < 0) std::reverse(line.begin(), line.end());
  }
}

}  // namespace

// Starts a loop at each border half-edge that no earlier loop has passed, and walks on until it is
// back there. The borders must therefore close, and isBorder must keep to its answers, or the walk
// doesn't end. Where two fans of triangles touch in a vertex, it stays in its own fan.
std::vector<std::vector<uint32_t>> GetBorderHalfedges(const krOpenMesh& mesh,
                                                      const std::function<bool(uint32_t)>& isBorder) {
  std::vector<std::vector<uint32_t>> loops;
  std::vector<bool> isDone(mesh.n_halfedges());
  const auto isOnBorder = [&](OpenMesh::HalfedgeHandle side) {
    return isBorder(static_cast<uint32_t>(side.idx()));
  };
  for (const OpenMesh::HalfedgeHandle start : mesh.halfedges()) {
    if (isDone[start.idx()] || !isOnBorder(start)) continue;
    std::vector<uint32_t>& loop = loops.emplace_back();
    OpenMesh::HalfedgeHandle side = start;
    do {
      isDone[side.idx()] = true;
      loop.push_back(static_cast<uint32_t>(side.idx()));
      // Around the vertex, from triangle to triangle, up to the next border.
      side = mesh.next_halfedge_handle(side);
      while (!isOnBorder(side)) side = mesh.next_halfedge_handle(mesh.opposite_halfedge_handle(side));
    } while (side != start);
  }
  return loops;
}

std::vector<std::vector<uint32_t>> GetBoundaryHalfedges(const krOpenMesh& mesh) {
  return GetBorderHalfedges(mesh, [&](uint32_t number) {
    const OpenMesh::HalfedgeHandle side(static_cast<int>(number));
    // An open edge has a face on one side only. The half-edge on that side is taken, because the
    // walk goes on through the triangles.
    return !mesh.is_boundary(side) && mesh.is_boundary(mesh.edge_handle(side));
  });
}

std::vector<std::vector<uint32_t>> GetBoundaryLoops(const krOpenMesh& mesh) {
  std::vector<std::vector<uint32_t>> loops = GetBoundaryHalfedges(mesh);
  for (std::vector<uint32_t>& loop : loops) {
    for (uint32_t& item : loop) {
      const OpenMesh::HalfedgeHandle side(static_cast<int>(item));
      // Replaces each half-edge by the vertex at its end, so the half-edges 0-1, 1-2, 2-0 give the
      // vertices 1, 2, 0.
      item = static_cast<uint32_t>(mesh.to_vertex_handle(side).idx());
    }
  }
  return loops;
}

std::vector<krPointList> GetHalfEdgeMeshBoundaryOutlines(const krOpenMesh& mesh,
                                                         const krOutlineOptions& options) {
  std::vector<krPointList> borders;
  for (const std::vector<uint32_t>& loop : GetBoundaryLoops(mesh)) {
    krPointList& border = borders.emplace_back();
    for (const uint32_t vertex : loop) {
      border.push_back(OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(
          mesh, OpenMesh::VertexHandle(static_cast<int>(vertex))));
    }
    if (options.orient) std::reverse(border.begin(), border.end());
  }
  // GetOutlines works on a copy, so the borders remain as the reference for the steps below. They
  // have been reversed already if orientation is wanted.
  std::vector<krPointList> lines = GetOutlines(borders, options);
  if (options.rotate && lines.size() == borders.size()) {
    for (size_t i = 0; i < lines.size(); ++i) RotateToNearestStart(lines[i], borders[i].front());
  }
  if (options.orient) OrientLikeReference(lines, borders);
  return lines;
}

std::vector<krPointList> GetMeshBoundaryOutlines(const krTMesh<double>& mesh, krOutlineOptions options) {
  // A diagonal of 200 gives a tolerance of 0.02. With borders kept nothing is merged, so 0 may
  // stand; cleaning then removes only points that coincide.
  if (!options.keepBorders && std::abs(options.tolerance) <= 1e-12) {
    options.tolerance = 0.0001 * mesh.GetBoundingBox().GetDiagonalLength();
  }
  krOpenMesh halfEdges;
  meshtools::CreateOpenMesh(halfEdges, mesh);
  return GetHalfEdgeMeshBoundaryOutlines(halfEdges, options);
}

}  // namespace cadcam
