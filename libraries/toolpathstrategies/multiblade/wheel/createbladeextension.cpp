/*
 * Builds a strip of triangles that leads from the lower border of a blade into the hub. The border
 * is a loop round the foot where a single surface has one, else a rail from the silhouette
 * analyzer. RailReader turns its half-edges into segments with a common direction and surface
 * normals, krFootStrip tells where the line from each border point ends, and AddStrip joins
 * neighbouring lines by triangles. For contact based slicing, a border that already reaches the
 * hub leaves the mesh empty.
 */
#include "toolpathstrategies/multiblade/wheel/createbladeextension.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/removemeshesoncontoursurface.h"
#include "toolpathstrategies/multiblade/wheel/krfootstrip.h"

namespace RotConfSpace {
namespace {

using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;
using Line = cadcam::kr3dLine<double>;
using Space = cadcam::krTCylCoordSpace<double>;

// The sides of triangles along the rail. Joined curves may run against their half-edges.
class RailReader {
 public:
  explicit RailReader(const krOpenMesh& mesh) : mesh_(mesh) {}

  std::vector<krFootSegment> GetSegments(const krSilhouetteCurve& rail) const {
    std::vector<krFootSegment> segments;
    for (const uint32_t halfedge : rail.halfedges) {
      // The half-edges must belong to mesh_ and be those on the side of the triangle: in OpenMesh
      // the outer one at a border has no face to take a normal from.
      const OpenMesh::HalfedgeHandle side(static_cast<int>(halfedge));
      krFootSegment segment;
      segment.start = GetPoint(mesh_.from_vertex_handle(side));
      segment.end = GetPoint(mesh_.to_vertex_handle(side));
      segment.normal = GetNormal(mesh_.face_handle(side), Distance(segment.start, segment.end));
      segments.push_back(segment);
    }
    OrientSegments(segments);
    return segments;
  }

 private:
  Point GetPoint(OpenMesh::VertexHandle vertex) const {
    return OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh_, vertex);
  }

  // Twice as long as the triangle is large.
  Point GetFaceNormal(OpenMesh::FaceHandle face) const {
    Point corners[3];
    int count = 0;
    for (const auto vertex : mesh_.fv_range(face)) corners[count++] = GetPoint(vertex);
    return cadcam::GetFaceNormal(corners[0], corners[1], corners[2]);
  }

  // Triangles that are thin along their edge take the normal of those next to them.
  Point GetNormal(OpenMesh::FaceHandle face, double edgeLength) const {
    Point normal = GetFaceNormal(face);
    // The normal's length is edge times height, so this asks whether the edge is more than 20
    // times the height. An edge of 10 with height 0.4 gives 100 > 80 and is thin. The sum weighs
    // each neighbour by its area.
    if (edgeLength * edgeLength > 20 * normal.Length()) {
      for (const auto neighbour : mesh_.ff_range(face)) normal += GetFaceNormal(neighbour);
    }
    return GetUnitOrZero(normal);
  }

  // Each segment gets the direction that fits its neighbours.
  static void OrientSegments(std::vector<krFootSegment>& segments) {
    for (size_t i = 0; i < segments.size(); ++i) {
      krFootSegment& segment = segments[i];
      const auto getGap = [&](const Point& start, const Point& end) {
        double gap = 0;
        const auto add = [&](const Point& point, const krFootSegment& other) {
          // Measures to the nearer end of the neighbour, so it doesn't matter whether that one has
          // been turned yet. After a segment from 0 to 1, one from 2 to 1 has a gap of 1, and of 0
          // when swapped.
          gap += std::min(SquaredDistance(point, other.start), SquaredDistance(point, other.end));
        };
        if (i > 0) add(start, segments[i - 1]);
        if (i + 1 < segments.size()) add(end, segments[i + 1]);
        return gap;
      };
      if (getGap(segment.start, segment.end) > getGap(segment.end, segment.start))
        std::swap(segment.start, segment.end);
    }
  }

  const krOpenMesh& mesh_;
};

// Seen from outside the hub.
bool RunsClockwise(const krFootStrip& strip, const Space& space) {
  const Point& start = strip.GetSegments().front().start;
  const double firstT = strip.GetHubT(start), firstAngle = space.GetAngle(start);
  cadcam::krTPoint2d<double> previous;  // from the start: along the hub and about its axis
  double turn = 0;
  for (const krFootSegment& segment : strip.GetSegments()) {
    // Takes the short way from the previous angle, so that the jump at a full turn does no harm:
    // from 350 to 10 degrees is a step of 20, not -340.
    const double step = space.GetAngle(segment.start) - firstAngle - previous.y;
    const cadcam::krTPoint2d<double> next(strip.GetHubT(segment.start) - firstT,
                                          previous.y + std::remainder(step, 2 * mathdef::kPi));
    // Adds up twice the enclosed area, negative when counterclockwise: (0, 0), (1, 0), (1, 1)
    // gives -1. The way back to the start adds nothing, since the start is the origin.
    turn += next.Cross(previous);
    previous = next;
  }
  return turn > 0;
}

void AddStrip(const krFootStrip& strip, const Space& space, bool isClosed, bool endsOnHub,
              krBladeExtension& extension) {
  // Also keeps strips without segments away from the calls of front() below.
  if (!(strip.GetLength() > 0)) return;
  std::vector<Line> lines;  // from the border into the hub
  const auto add = [&](const Point& point, size_t joint) {
    // The end of a segment is mostly the start of the next and gets one line only. Where they
    // differ, both get one, and the triangles bridge the gap.
    if (lines.empty() || lines.back().GetStartPoint() != point)
      lines.emplace_back(point, strip.GetTip(point, strip.GetWay(point, joint), endsOnHub));
  };
  const std::vector<krFootSegment>& segments = strip.GetSegments();
  for (size_t i = 0; i < segments.size(); ++i) {
    add(segments[i].start, i);
    add(segments[i].end, i + 1);
  }
  cadcam::krTriangleCollector<double> triangles(1e-12);
  const bool isTurned = RunsClockwise(strip, space);
  for (size_t i = 1; i < lines.size(); ++i) {
    // Swapping the two lines makes the triangles face the same side whichever way the rail runs.
    // Nothing joins the last line to the first, so a closed rail has to end at its starting point.
    const Line &first = lines[isTurned ? i : i - 1], &second = lines[isTurned ? i - 1 : i];
    triangles.AddTriangle(first.GetStartPoint(), second.GetStartPoint(), first.GetEndPoint());
    triangles.AddTriangle(first.GetEndPoint(), second.GetStartPoint(), second.GetEndPoint());
  }
  extension.mesh->Assign(triangles);
  if (isClosed) {
    const auto [trailing, leading] = std::ranges::minmax_element(
        lines, {}, [&](const Line& line) { return strip.GetHubT(line.GetStartPoint()); });
    extension.sideEdges = {*trailing, *leading};
  } else {
    extension.sideEdges = {lines.front(), lines.back()};
  }
}

// The border's distance from the hub counts against the size of the blade.
bool ReachesHub(const krSilhouetteCurve& rail, const Space& space, const krContour& hub,
                const krContour& top) {
  const double span = cadcam::GetMaxPointDistance(hub.ToPolyLine(), top.ToPolyLine());
  // With a span of 50, each point must be less than 0.5 away. Points on the negative side count as
  // reached at any distance, and so does a rail without points.
  return std::ranges::none_of(
      rail.points, [&](const Point& point) { return hub.GetSignedDistance(space, point) >= 0.01 * span; });
}

// A border that goes all round the foot of the blade; empty without any. It may be ragged.
krSilhouetteCurve FindRoundFoot(const krOpenMesh& mesh, const Space& space, const krContour& hub,
                                const krContour& top) {
  krSilhouetteCurve longest;
  for (krSilhouetteCurve& loop : krImpellerSilhouetteAnalyzer::ExtractBoundaryLoops(mesh)) {
    // One point nearer to the top rules a loop out, such as the border of an open flank that runs
    // up to the tip.
    const bool isLow = std::ranges::all_of(loop.points, [&](const Point& point) {
      return std::abs(hub.GetSignedDistance(space, point)) < std::abs(top.GetSignedDistance(space, point));
    });
    if (isLow && loop.GetLength() > longest.GetLength()) longest = std::move(loop);
  }
  return longest;
}

}  // namespace

krBladeExtension CreateBladeExtension(const meshtools::krMeshes& blade, const Space& space,
                                      const krContour& hub, const krContour& top,
                                      const krRailTolerances& tolerances, bool contactBasedSlicing) {
  krBladeExtension extension = {misc::MakeAutoPointer<cadcam::krTMesh<double>>(blade.front()->GetUnits()),
                                {}};
  krOpenMesh mesh;
  // A face on the top contour would count as a second surface below, and the loop round the foot
  // would not be looked for.
  const meshtools::krMeshes surfaces = RemoveMeshesOnContourSurface(blade, space, top, tolerances.join);
  for (const auto& surface : surfaces) meshtools::CreateOpenMesh(mesh, *surface);
  krSilhouetteCurve rail;
  if (surfaces.size() == 1) rail = FindRoundFoot(mesh, space, hub, top);
  if (rail.points.empty())
    rail = krImpellerSilhouetteAnalyzer::FindRails(mesh, space, hub, top, tolerances).first;
  if (contactBasedSlicing && ReachesHub(rail, space, hub, top)) return extension;
  const krFootStrip strip(RailReader(mesh).GetSegments(rail), rail.IsClosed(), space, hub);
  AddStrip(strip, space, rail.IsClosed(), contactBasedSlicing, extension);
  return extension;
}

}  // namespace RotConfSpace
