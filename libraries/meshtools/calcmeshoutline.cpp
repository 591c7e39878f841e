/*
 * Computes the area that a mesh covers once its points are mapped to a plane, as closed polygons.
 * Each triangle is counted as counter-clockwise, edges that cancel between neighbours drop out,
 * and the rest are joined to loops that wind round a place as often as triangles lie over it.
 * Filling what is wound positively gives the outline. With a gap width, strips along extra lines
 * join in, narrow gaps are closed and thin spikes cut off.
 */
#include "meshtools/calcmeshoutline.h"

#include <algorithm>
#include <cstdlib>

#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/planar/kr2dpolygonsimplify.h"
#include "meshtools/joinsides.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;
using PolyLines = std::vector<PolyLine>;

// Keeps the order of the mesh's points, so that the vertex numbers of the triangles serve as
// indices here, too.
std::vector<PlanePoint> GetSeenPoints(const Mesh& mesh, const krMeshOutlineOptions& options) {
  std::vector<PlanePoint> seen;
  for (const auto& point : mesh.GetPoints())
    seen.push_back(options.toPlane ? options.toPlane(point) : PlanePoint(point.x, point.y));
  return seen;
}

// With every triangle turned counter-clockwise, the edges that no other triangle runs back along.
std::vector<DirectedSide> FindOutlineEdges(const Mesh& mesh, const std::vector<PlanePoint>& seen) {
  struct Side {
    uint32_t low, high;
    int turn;  // 1 from the smaller number to the larger one, -1 back
    auto operator<=>(const Side&) const = default;
  };
  std::vector<Side> sides;
  for (const auto& triangle : mesh.GetTriangles()) {
    const auto& v = triangle.vertices;
    cadcam::RequireCorners(v, seen.size());
    const int turn = (seen[v[1]] - seen[v[0]]).Cross(seen[v[2]] - seen[v[0]]) < 0 ? -1 : 1;
    for (int i = 0; i < 3; ++i) {
      const auto [low, high] = std::minmax(v[i], v[(i + 1) % 3]);
      sides.push_back({low, high, v[i] < v[(i + 1) % 3] ? turn : -turn});
    }
  }
  std::ranges::sort(sides);
  std::vector<DirectedSide> edges;
  for (size_t i = 0; i < sides.size();) {
    const auto [low, high, first] = sides[i];
    int surplus = 0;
    // Triangles side by side run along their common edge in opposite ways: 1 - 1 = 0, and it
    // vanishes. Where the surface folds back, both lie on the same side of the edge: 1 + 1 = 2,
    // and it goes in twice, as two layers end there.
    for (; i < sides.size() && sides[i].low == low && sides[i].high == high; ++i) surplus += sides[i].turn;
    edges.insert(edges.end(), std::abs(surplus),
                 surplus > 0 ? DirectedSide{low, high} : DirectedSide{high, low});
  }
  std::ranges::sort(edges);
  return edges;
}

PolyLines JoinToLoops(const Mesh& mesh, const std::vector<PlanePoint>& seen) {
  const std::vector<DirectedSide> edges = FindOutlineEdges(mesh, seen);
  PolyLines loops;
  for (const std::vector<uint32_t>& sides : JoinSidesToLoops(edges)) {
    PolyLine loop;
    for (const uint32_t side : sides) loop.AddPoint(seen[edges[side].from]);
    if (loop.GetPoints().size() < 3) continue;
    loop.Close();
    loops.push_back(std::move(loop));
  }
  return loops;
}

// A rectangle round each segment, which covers half of those at its neighbours, too.
void AddStrips(const PolyLine& line, double width, PolyLines& polygons) {
  const auto& points = line.GetPoints();
  for (size_t i = 1; i < points.size(); ++i) {
    const PlanePoint along = (points[i] - points[i - 1]).Normalized() * (width / 2);
    const PlanePoint left(-along.y, along.x), start = points[i - 1] - along, end = points[i] + along;
    // For width 2 and a segment from (0, 0) to (10, 0) the corners are (-1, -1), (11, -1), (11, 1)
    // and (-1, 1). That is counter-clockwise, as the positive fill rule needs.
    polygons.push_back({start - left, end - left, end + left, start + left, start - left});
  }
}

bool IsSpike(const PlanePoint& previous, const PlanePoint& tip, const PlanePoint& next, double width) {
  const PlanePoint in = previous - tip, out = next - tip;
  const auto [shorter, longer] = std::minmax({in.Length(), out.Length()});
  if (shorter <= 0.01 * width) return true;
  // The arms are less than 60 degrees apart, and the shorter one ends nearer than the width to the
  // line of the longer one. With width 1 and arms (10, 0) and (8, 0.5) the cross product 5 is
  // below 10, so the tip is a spike.
  return in.Dot(out) > 0.5 * shorter * longer && std::abs(in.Cross(out)) < width * longer;
}

void RemoveSpikes(std::vector<PlanePoint>& ring, double width) {
  // The second pass begins on the other side, so that no spike hides where the ring is open.
  for (int pass = 0; pass < 2; ++pass) {
    std::vector<PlanePoint> kept;
    for (const PlanePoint& point : ring) {
      kept.push_back(point);
      // Without the tip its neighbours form a new corner, which may be a spike itself, so this
      // goes on backwards until none is left.
      while (kept.size() > 2 && IsSpike(kept.end()[-3], kept.end()[-2], kept.end()[-1], width))
        kept.erase(kept.end() - 2);
    }
    std::rotate(kept.begin(), kept.begin() + static_cast<std::ptrdiff_t>(kept.size() / 2), kept.end());
    ring = std::move(kept);
  }
}

}  // namespace

PolyLines CalcMeshOutline(Mesh mesh, const krMeshOutlineOptions& options) {
  using namespace cadcam::kr2dPolygonSimplify;
  // Edges cancel by point number. Points at the same place must therefore become one first, or
  // inner edges would stay as outlines.
  cadcam::MergeMeshPoints(mesh, 0.0, {});
  cadcam::JoinLooseTriangles(mesh);
  const std::vector<PlanePoint> seen = GetSeenPoints(mesh, options);
  PolyLines polygons = JoinToLoops(mesh, seen);
  if (!(options.gapWidth > 0)) return Simplify(polygons, FillRule::Positive);
  for (const PolyLine& line : options.lines) AddStrips(line, options.gapWidth, polygons);
  polygons = SimplifyAndSmooth(polygons, FillRule::Positive, SmoothType::Closing, options.gapWidth,
                               0.1 * options.gapWidth);
  for (PolyLine& polygon : polygons) {
    // The closing point repeats the first one and would look like a spike of no length.
    polygon.GetPoints().pop_back();
    RemoveSpikes(polygon.GetPoints(), options.gapWidth);
    if (polygon.GetPoints().size() > 2) polygon.Close();
  }
  // A closed triangle has four points; fewer are left where the spikes were all there was.
  std::erase_if(polygons, [](const PolyLine& polygon) { return polygon.GetPoints().size() < 4; });
  return polygons;
}

}  // namespace meshtools
