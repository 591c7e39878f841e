/*
 * Turns meshes into the outline they sweep about an axis, in a plane with the radius in x and the
 * height along the axis in y. Each mesh is refined, and the edges whose images may border the
 * swept area become plane segments; segments near the axis itself are added from the faces it
 * passes through. All of these form one pool. The pool is then looked at from above after turning
 * it, and what is seen becomes chains of points. One such view gives the top, two opposite views
 * together give the closed outline.
 */
#include "meshtools/revolved/computemeridiansilhouette.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/krindextable.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "mathdef/krangles.h"
#include "meshtools/refinemeshaboutaxis.h"
#include "meshtools/revolved/computeradialenvelope.h"
#include "meshtools/revolved/edgeenvelope.h"
#include "meshtools/revolved/krsequence.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using Mesh = cadcam::krTMesh<double>;
using Chains = std::vector<std::vector<PlanePoint>>;
using mathdef::krSegmentMap1d;

struct Segment {
  PlanePoint start, end;
};

// An edge with the corners opposite to it in its triangles.
struct Edge {
  // The smaller index is in a, so that both triangles at an edge find the same entry. With more
  // than two triangles, otherOpposite holds the last one met, so it counts only when triangles is
  // exactly 2.
  uint32_t a, b;
  uint32_t opposite;
  uint32_t otherOpposite = 0;
  uint32_t triangles = 1;
};

// Finds edges by a hash of both indices packed into 64 bits. A closed mesh has three edges for two
// triangles, which is what the reserve assumes. Triangles that use a point twice are left out,
// since their edges would count as shared.
std::vector<Edge> GetEdges(const Mesh& mesh) {
  std::vector<Edge> edges;
  edges.reserve(mesh.GetNumberOfTriangles() * 3 / 2 + 16);
  cadcam::krIndexTable table(edges.capacity());
  for (const auto& triangle : mesh.GetTriangles()) {
    const uint32_t(&v)[3] = triangle.vertices;
    if (v[0] == v[1] || v[1] == v[2] || v[2] == v[0]) continue;
    for (int i = 0; i < 3; ++i) {
      const auto [a, b] = std::minmax(v[i], v[(i + 1) % 3]);
      const uint32_t opposite = v[(i + 2) % 3];
      // The index that the edge gets if it is new. Getting the same index back means that nothing
      // equal was in the table, so the entry has to be pushed right then to keep table and vector
      // in step.
      const auto next = static_cast<uint32_t>(edges.size());
      const uint32_t found =
          table.FindOrInsert(cadcam::krIndexTable::Hash({uint64_t(a) << 32 | b}), next,
                             [&, a = a, b = b](uint32_t k) { return edges[k].a == a && edges[k].b == b; });
      if (found == next) {
        edges.push_back({a, b, opposite});
      } else {
        edges[found].otherOpposite = opposite;
        ++edges[found].triangles;
      }
    }
  }
  return edges;
}

std::vector<Segment> Join(const std::vector<std::vector<Segment>>& parts) {
  std::vector<Segment> segments;
  for (const auto& part : parts) segments.insert(segments.end(), part.begin(), part.end());
  return segments;
}

// Large flat faces come nearest to the axis between their edges: they are cut into small triangles. Faces
// across the axis end where their neighbours do, and stay whole: those of bars are fans of very long
// triangles.
Mesh RefineWalls(const Point& origin, const Point& axis, const Mesh& source) {
  // Relative to the size of the mesh: a diagonal of 200 gives 0.02, and triangles whose corners
  // differ by no more than 0.002 along the axis count as lying across it.
  const double tolerance = 1e-4 * source.GetBoundingBox().GetDiagonalLength();
  const std::vector<Point>& points = source.GetPoints();
  const auto isAcross = [&](const Mesh::Triangle& triangle) {
    const auto& [a, b, c] = triangle.vertices;
    const auto [low, high] = std::minmax({axis.Dot(points[a]), axis.Dot(points[b]), axis.Dot(points[c])});
    return high - low <= 0.1 * tolerance;
  };
  Mesh walls = source;
  walls.ChangeTriangles([&](Mesh::Triangles& triangles) { std::erase_if(triangles, isAcross); });
  // A mesh without extent has no usable tolerance and is returned as it is, like one whose walls
  // are fine enough already.
  if (!(tolerance > 0) || !meshtools::NeedsRefiningAboutAxis(walls, axis, origin, tolerance)) return source;
  Mesh::Triangles ends;
  for (const auto& triangle : source.GetTriangles()) {
    const auto& [a, b, c] = triangle.vertices;
    if (isAcross(triangle)) ends.emplace_back(a, b, c);
  }
  Mesh mesh = meshtools::RefineMeshAboutAxis(walls, axis, origin, tolerance);
  mesh.Append(Mesh(points, std::move(ends), source.GetUnits()));
  return mesh;
}

// The images of edges that may be part of the outline. The others have a triangle on each side there too.
std::vector<Segment> GetOutlineEdges(const Point& origin, const Point& axis, const Mesh& source) {
  Mesh mesh = RefineWalls(origin, axis, source);
  cadcam::MergeMeshPoints(mesh, 0.0, {});
  const auto toPlane = [&](const Point& point) {
    const PlanePoint axialRadial = meshtools::ToAxialRadial(axis, origin, point);
    return PlanePoint(axialRadial.y, axialRadial.x);
  };
  const std::vector<Point>& points = std::as_const(mesh).GetPoints();
  std::vector<PlanePoint> images(points.size());
  misc::krParallelForEach({}, points, [&](const Point& point, size_t i) { images[i] = toPlane(point); });
  // With a diagonal of 200 this is 0.002. It limits both how far an image may be off its curve and
  // how near to an edge a corner has no side.
  const double deviation = 1e-5 * mesh.GetBoundingBox().GetDiagonalLength();
  const std::vector<Edge> edges = GetEdges(mesh);
  constexpr size_t kSize = 4096;
  // Each block of edges fills a list of its own, so the threads need no lock, and joining the
  // lists in order gives the same result on every run. 5000 edges make two blocks, the second with
  // 904.
  std::vector<std::vector<Segment>> blocks((edges.size() + kSize - 1) / kSize);
  misc::krParallelForEach({}, blocks, [&](std::vector<Segment>& segments, size_t block) {
    std::vector<PlanePoint> places;
    for (size_t k = block * kSize; k < std::min(edges.size(), (block + 1) * kSize); ++k) {
      const Edge& edge = edges[k];
      const PlanePoint &a = images[edge.a], &b = images[edge.b];
      // On a cone all corners of a blade's tip lie on one line, and rounding would tell their sides.
      const double unsure = deviation * (b - a).Length();
      // The cross product is the distance from the edge's line times its length, hence the length
      // in the limit. For a deviation of 0.002 and an edge from (10, 0) to (10, 50) the limit is
      // 0.1; a corner at (10.001, 20) gives -0.05 and counts as on the line.
      const auto getSide = [&](uint32_t vertex) {
        const double side = (b - a).Cross(images[vertex] - a);
        return std::abs(side) > unsure ? side : 0;
      };
      // Only an edge with exactly two triangles on strictly opposite sides is dropped. Borders,
      // folds, edges with more triangles and unsure cases stay: a needless segment is hidden by
      // others later, a lost one would leave a gap.
      if (edge.triangles == 2 && getSide(edge.opposite) * getSide(edge.otherOpposite) < 0) continue;
      // A straight edge that is skew to the axis has a curved image, so it's added as several
      // short segments.
      meshtools::FollowEdge({points[edge.a], a}, {points[edge.b], b}, toPlane, deviation, places);
      for (size_t i = 1; i < places.size(); ++i) segments.push_back({places[i - 1], places[i]});
    }
  });
  return Join(blocks);
}

// How far solids reach along the axis, and the way to it across their faces. No edges run there, and one
// would look into the solids from aside.
std::vector<Segment> FindPartOfAxis(const Point& origin, const Point& axis,
                                    const meshtools::krMeshes& meshes) {
  std::vector<Segment> segments;
  double low = 1e308, high = -1e308;
  for (const auto& mesh : meshes) {
    const std::vector<Point>& points = std::as_const(*mesh).GetPoints();
    for (const auto& triangle : mesh->GetTriangles()) {
      const uint32_t(&v)[3] = triangle.vertices;
      const Point corners[] = {points[v[0]] - origin, points[v[1]] - origin, points[v[2]] - origin};
      // Twice its area as seen along the axis. Faces that the axis lies in have none.
      constexpr double kRounding = 1e-9;
      const Point normal = (corners[1] - corners[0]).Cross(corners[2] - corners[0]);
      const double area = axis.Dot(normal);
      // The ratio of the two is the cosine between normal and axis, so the limit doesn't depend on
      // size. Triangles without area are skipped here too, before the division below.
      if (std::abs(area) <= kRounding * normal.Length()) continue;
      double leastShare = 1, height = 0;
      for (int i = 0; i < 3; ++i) {
        // The corners' weights at the point where the axis meets the plane; none is negative if
        // that is inside. Corners (3, 0, 4), (-1, 2, 8) and (-1, -2, 8) about z give 0.25, 0.375
        // and 0.375, thus a height of 7.
        const double share = axis.Dot(corners[(i + 1) % 3].Cross(corners[(i + 2) % 3])) / area;
        leastShare = std::min(leastShare, share);
        height += share * axis.Dot(corners[i]);
      }
      if (leastShare < -kRounding) continue;
      low = std::min(low, height);
      high = std::max(high, height);
      for (const Point& corner : corners) {
        const PlanePoint place = meshtools::ToAxialRadial(axis, {}, corner);
        // A line that starts on the axis has a straight image, so its two ends are enough.
        segments.push_back({{0, height}, {place.y, place.x}});
      }
    }
  }
  // Without a hit, low stays above high and nothing is added.
  if (low < high) segments.push_back({{0, low}, {0, high}});
  return segments;
}

PlanePoint Turn(const PlanePoint& p, double sine, double cosine) {
  return {p.x * cosine - p.y * sine, p.x * sine + p.y * cosine};
}

// What is seen from above when all is turned by an angle.
Chains GetUpperChains(const std::vector<Segment>& segments, double angle) {
  constexpr size_t kSize = 4096;
  const double sine = std::sin(angle), cosine = std::cos(angle);
  const krSegmentMap1d map(static_cast<int32_t>((segments.size() + kSize - 1) / kSize), [&](int32_t block) {
    krSegmentMap1d::krSegments turned;
    const size_t end = std::min(segments.size(), (block + 1) * kSize);
    for (size_t i = block * kSize; i < end; ++i) {
      meshtools::AddSegment(turned, Turn(segments[i].start, sine, cosine),
                            Turn(segments[i].end, sine, cosine));
    }
    return turned;
  });
  Chains chains = SegmentMapToPolylines(map);
  // GetWidestGap takes the first and last point of each chain, so none may be empty.
  std::erase_if(chains, [](const auto& chain) { return chain.empty(); });
  for (auto& chain : chains) {
    for (PlanePoint& p : chain) p = Turn(p, -sine, cosine);
  }
  return chains;
}

// The outline as seen from both sides, in the order in which it goes round.
Chains GetOutlineChains(const std::vector<Segment>& segments, double angle) {
  // At angle 0 the second view turns (r, h) into (-r, -h): what was lowest is on top, and its
  // chains run back towards the axis.
  Chains chains = GetUpperChains(segments, -angle);
  for (auto& chain : GetUpperChains(segments, mathdef::kPi - angle)) chains.push_back(std::move(chain));
  return chains;
}

// Measures from the end of each chain to the start of the next, and from the last back to the
// first. No chains count as an endless gap, so such a view is never chosen.
double GetWidestGap(const Chains& chains) {
  double gap = chains.empty() ? 1e308 : 0;
  for (size_t i = 0; i < chains.size(); ++i) {
    gap = std::max(gap, (chains[(i + 1) % chains.size()].front() - chains[i].back()).Length());
  }
  return gap;
}

std::vector<Segment> GetOutlineSegments(const Point& origin, const Point& axis,
                                        const meshtools::krMeshes& meshes) {
  std::vector<std::vector<Segment>> edges(meshes.size());
  misc::krParallelForEach(
      {.chunkSize = 1, .sharesInnerLoops = true}, meshes,
      [&](const auto& mesh, size_t i) { edges[i] = GetOutlineEdges(origin, axis, *mesh); });
  edges.push_back(FindPartOfAxis(origin, axis, meshes));
  return Join(edges);
}

cadcam::kr2dPolyLine<double> ToPolyLine(const Chains& chains) {
  cadcam::kr2dPolyLine<double> outline;
  for (const auto& chain : chains) {
    for (const PlanePoint& p : chain) outline.AddPoint(p);
  }
  return outline;
}

}  // namespace

cadcam::kr2dPolyLine<double> ComputeMeridianTop(const Point& origin, const Point& axis,
                                                const meshtools::krMeshes& meshes) {
  return ToPolyLine(GetUpperChains(GetOutlineSegments(origin, axis, meshes), 0));
}

cadcam::kr2dPolyLine<double> ComputeMeridianSilhouette(const Point& origin, const Point& axis,
                                                       const meshtools::krMeshes& meshes, double tolerance) {
  // The segments don't depend on the direction of view, so they are computed once for all
  // attempts.
  const std::vector<Segment> segments = GetOutlineSegments(origin, axis, meshes);
  const krSequenceCoarseToFineMiddleToBorders angles(0, mathdef::kPi, mathdef::kDegToRad);
  Chains best;
  double smallestGap = 1e308;
  // The first attempt looks along the axis, the other four take their angles from the sequence. A
  // later view replaces the best one only if its widest gap is smaller.
  for (uint32_t i = 0; i < 5 && smallestGap > tolerance; ++i) {
    Chains chains = GetOutlineChains(segments, i == 0 ? 0 : angles.GetValue(i - 1));
    const double gap = GetWidestGap(chains);
    if (!(gap < smallestGap)) continue;
    smallestGap = gap;
    best = std::move(chains);
  }

  cadcam::kr2dPolyLine<double> outline = ToPolyLine(best);
  if (outline.GetPoints().size() > 1 && !outline.IsClosed()) outline.Close();
  return outline;
}

}  // namespace RotConfSpace
