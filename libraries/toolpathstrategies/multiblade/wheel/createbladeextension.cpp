#include "toolpathstrategies/multiblade/wheel/createbladeextension.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "mathdef/krsquaresum.h"
#include "meshtools/revolved/removemeshesoncontoursurface.h"

namespace RotConfSpace {
namespace {

using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;
using Line = cadcam::kr3dLine<double>;
using Space = cadcam::krTCylCoordSpace<double>;

Point GetUnitOrZero(const Point& p) {
  return p == Point() ? p : p.Normalized();
}
Point GetAcross(const Point& p, const Point& unitNormal) {
  return GetUnitOrZero(p - unitNormal * p.Dot(unitNormal));
}

// One edge of the blade's lower border.
struct krFootSegment {
  Point start, end;
  Point normal;                        // of unit length, or zero
  double from = 0;                     // along the border
  mathdef::krSquareSum normalsBefore;  // of the segments before this one, by their lengths
};

class ExtensionStrip {
 public:
  ExtensionStrip(const krOpenMesh& mesh, const Space& space, const krContour& hub,
                 const krSilhouetteCurve& rail)
      : mesh_(mesh), space_(space), hub_(hub), isClosed_(rail.IsClosed()) {
    for (const uint32_t halfedge : rail.halfedges) {
      const OpenMesh::HalfedgeHandle side(static_cast<int>(halfedge));
      krFootSegment segment;
      segment.start = GetPoint(mesh.from_vertex_handle(side));
      segment.end = GetPoint(mesh.to_vertex_handle(side));
      segment.normal = GetNormal(mesh.face_handle(side), Distance(segment.start, segment.end));
      segments_.push_back(segment);
    }
    OrientSegments();
    Measure();
  }

  void AddTo(krBladeExtension& extension, bool endsOnHub) const {
    if (!(length_ > 0)) return;
    std::vector<Line> lines;  // from the border into the hub
    const auto add = [&](const Point& point, size_t joint) {
      if (lines.empty() || lines.back().GetStartPoint() != point)
        lines.emplace_back(point, GetTip(point, joint, endsOnHub));
    };
    for (size_t i = 0; i < segments_.size(); ++i) {
      add(segments_[i].start, i);
      add(segments_[i].end, i + 1);
    }
    cadcam::krTriangleCollector<double> triangles(1e-12);
    const bool isTurned = RunsClockwise();
    for (size_t i = 1; i < lines.size(); ++i) {
      const Line &first = lines[isTurned ? i : i - 1], &second = lines[isTurned ? i - 1 : i];
      triangles.AddTriangle(first.GetStartPoint(), second.GetStartPoint(), first.GetEndPoint());
      triangles.AddTriangle(first.GetEndPoint(), second.GetStartPoint(), second.GetEndPoint());
    }
    extension.mesh->Assign(triangles);
    if (isClosed_) {
      const auto [trailing, leading] = std::ranges::minmax_element(
          lines, {}, [&](const Line& line) { return GetHubT(line.GetStartPoint()); });
      extension.sideEdges = {*trailing, *leading};
    } else {
      extension.sideEdges = {lines.front(), lines.back()};
    }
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
    if (edgeLength * edgeLength > 20 * normal.Length()) {
      for (const auto neighbour : mesh_.ff_range(face)) normal += GetFaceNormal(neighbour);
    }
    return GetUnitOrZero(normal);
  }

  // Joined curves may run against their half-edges: each segment gets the direction that fits its neighbours.
  void OrientSegments() {
    for (size_t i = 0; i < segments_.size(); ++i) {
      krFootSegment& segment = segments_[i];
      const auto getGap = [&](const Point& start, const Point& end) {
        double gap = 0;
        const auto add = [&](const Point& point, const krFootSegment& other) {
          gap += std::min(SquaredDistance(point, other.start), SquaredDistance(point, other.end));
        };
        if (i > 0) add(start, segments_[i - 1]);
        if (i + 1 < segments_.size()) add(end, segments_[i + 1]);
        return gap;
      };
      if (getGap(segment.start, segment.end) > getGap(segment.end, segment.start))
        std::swap(segment.start, segment.end);
    }
  }

  void Measure() {
    for (krFootSegment& segment : segments_) {
      const double length = Distance(segment.start, segment.end);
      segment.from = length_;
      segment.normalsBefore = normals_;
      length_ += length;
      normals_.Add(segment.normal, length);
      height_ = std::max(height_, hub_.GetSignedDistance(space_, segment.start));
    }
  }

  double GetHubT(const Point& point) const {
    const auto place = space_.ToCylindrical(point);
    return hub_.GetTAtPoint(place.radius, place.height);
  }

  // Seen from outside the hub.
  bool RunsClockwise() const {
    const Point& start = segments_.front().start;
    const double firstT = GetHubT(start), firstAngle = space_.GetAngle(start);
    cadcam::krTPoint2d<double> previous;  // from the start: along the hub and about its axis
    double turn = 0;
    for (const krFootSegment& segment : segments_) {
      const double step = space_.GetAngle(segment.start) - firstAngle - previous.y;
      const cadcam::krTPoint2d<double> next(GetHubT(segment.start) - firstT,
                                            previous.y + std::remainder(step, 2 * mathdef::kPi));
      turn += next.Cross(previous);
      previous = next;
    }
    return turn > 0;
  }

  // Where the blade goes on below a point of its border, between two segments. It follows the lines along
  // which the normal turns least, as round its edges, and where that makes no difference the shortest way to
  // the hub.
  Point GetTip(const Point& point, size_t joint, bool endsOnHub) const {
    const krContourElement foot = hub_.FindT(GetHubT(point));
    const Point down = -TurnAboutAxis(space_, foot.GetUnitNormal(), space_.GetAngle(point));
    const Point normal = GetNormalAtJoint(joint);
    const Point way = GetAcross(SumNormalsNear(joint).FindAcross(GetAcross(down, normal)), normal);
    const double depth = std::max(0.0, hub_.GetSignedDistance(space_, point)) + height_;
    const Point tip = point + way * (depth / std::max(way.Dot(down), 0.2));
    return endsOnHub ? FindHub(point, tip) : tip;
  }

  // Joint i lies before segment i. On a closed border the last one is the first.
  Point GetNormalAtJoint(size_t joint) const {
    const size_t count = segments_.size();
    const size_t before = joint > 0 ? joint - 1 : isClosed_ ? count - 1 : 0;
    const size_t behind = joint < count ? joint : isClosed_ ? 0 : count - 1;
    return GetUnitOrZero(segments_[before].normal + segments_[behind].normal);
  }

  // Of a twentieth of the border to both sides.
  mathdef::krSquareSum SumNormalsNear(size_t joint) const {
    const double place = joint < segments_.size() ? segments_[joint].from : length_;
    mathdef::krSquareSum normals = SumNormalsUpTo(place + 0.05 * length_);
    normals.Add(SumNormalsUpTo(place - 0.05 * length_), -1);
    return normals;
  }

  // From the start of the border to a place that may lie beyond its ends.
  mathdef::krSquareSum SumNormalsUpTo(double place) const {
    const double rounds = isClosed_ ? std::floor(place / length_) : 0;
    place = std::clamp(place - rounds * length_, 0.0, length_);
    const auto segment = std::prev(std::ranges::upper_bound(segments_, place, {}, &krFootSegment::from));
    mathdef::krSquareSum normals = segment->normalsBefore;
    normals.Add(segment->normal, place - segment->from);
    normals.Add(normals_, rounds);
    return normals;
  }

  Point FindHub(const Point& above, const Point& below) const {
    double low = 0, high = 1;
    while (high - low > 1e-14) {
      const double middle = (low + high) / 2;
      (hub_.GetSignedDistance(space_, above + (below - above) * middle) > 0 ? low : high) = middle;
    }
    return above + (below - above) * high;
  }

  const krOpenMesh& mesh_;
  const Space& space_;
  const krContour& hub_;
  bool isClosed_;
  std::vector<krFootSegment> segments_;
  double length_ = 0, height_ = 0;  // the border's, and how far it rises above the hub
  mathdef::krSquareSum normals_;    // of all segments
};

// The border's distance from the hub counts against the size of the blade.
bool ReachesHub(const krSilhouetteCurve& rail, const Space& space, const krContour& hub,
                const krContour& top) {
  const double span = cadcam::GetMaxPointDistance(hub.ToPolyLine(), top.ToPolyLine());
  return std::ranges::none_of(
      rail.points, [&](const Point& point) { return hub.GetSignedDistance(space, point) >= 0.01 * span; });
}

// A border that goes all round the foot of the blade; empty without any. It may be ragged.
krSilhouetteCurve FindRoundFoot(const krOpenMesh& mesh, const Space& space, const krContour& hub,
                                const krContour& top) {
  krSilhouetteCurve longest;
  for (krSilhouetteCurve& loop : krImpellerSilhouetteAnalyzer::ExtractBoundaryLoops(mesh)) {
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
  const meshtools::krMeshes surfaces = RemoveMeshesOnContourSurface(blade, space, top, tolerances.join);
  for (const auto& surface : surfaces) meshtools::CreateOpenMesh(mesh, *surface);
  krSilhouetteCurve rail;
  if (surfaces.size() == 1) rail = FindRoundFoot(mesh, space, hub, top);
  if (rail.points.empty())
    rail = krImpellerSilhouetteAnalyzer::FindRails(mesh, space, hub, top, tolerances).first;
  if (contactBasedSlicing && ReachesHub(rail, space, hub, top)) return extension;
  ExtensionStrip(mesh, space, hub, rail).AddTo(extension, contactBasedSlicing);
  return extension;
}

}  // namespace RotConfSpace
