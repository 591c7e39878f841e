/*
 * Lengthens a blade's surface from its lower border towards the hub by a strip of triangles. The
 * surfaces are joined into one open mesh, and its rail gives an ExtensionStrip one segment per
 * half-edge. Build fills the segments in a fixed order, as the later steps read what the earlier
 * ones left: ends, lengths, sides and height, smoothed normals, then tips. AddTo makes the
 * triangles and may only run after Build returned true. The strip refers to the mesh, the space
 * and the hub, which must outlive it.
 */
#include "toolpathstrategies/multiblade/createbladeextension.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "cadcam/contours/krplanarmeasures.h"
#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/fitsplinetointervals.h"
#include "mathdef/krangles.h"
#include "meshtools/removemeshesoncontoursurface.h"

namespace RotConfSpace {
namespace {

using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using Face = OpenMesh::FaceHandle;

// A zero vector stands for an unknown direction and passes through unchanged.
Point GetUnitOrZero(const Point& p) {
  return p == Point() ? p : p.Normalized();
}
Point GetAcross(const Point& p, const Point& unitNormal) {
  return GetUnitOrZero(p - unitNormal * p.Dot(unitNormal));
}

// One edge of the blade's lower border, with what continues it.
struct krFootSegment {
  Point normal;
  Point start, end, middle;
  double t = 0;  // along the border
  Point side;    // from the edge towards the hub, within the surface
  Point tip;     // where the extension below the middle ends
  Face face;
};

// The surface of the blade beside its border.
class FootNormals {
 public:
  explicit FootNormals(const krOpenMesh& mesh) : mesh_(mesh) {}

  // Twice as long as the triangle is large.
  Point ComputeFaceNormal(Face face) const {
    // Room for three corners: the mesh must consist of triangles.
    Point corners[3];
    int count = 0;
    for (const auto vertex : mesh_.fv_range(face)) corners[count++] = GetPoint(vertex);
    return (corners[1] - corners[0]).Cross(corners[2] - corners[0]);
  }

  // With the triangles next to it, and without its own where it is thin along the edge.
  Point GetSmoothNormal(Face face, double edgeLength) const {
    Point normal = ComputeFaceNormal(face);
    // The normal is as long as edge times height, so this drops triangles lower than a twentieth
    // of their edge: an edge of 10 and a height of 0.4 give 100 > 80. The sum below weights the
    // neighbours by their size.
    if (edgeLength * edgeLength > 20 * normal.Length()) normal = {};
    for (const auto neighbour : mesh_.ff_range(face)) normal += ComputeFaceNormal(neighbour);
    return normal;
  }

  // The box of the unit normals around the triangle: a point where the surface is flat.
  cadcam::kr3dBoundingBox<double> ComputeNormalRange(Face face) const {
    cadcam::kr3dBoundingBox<double> range;
    for (const auto vertex : mesh_.fv_range(face)) {
      // A triangle without area adds the zero vector, which pulls the box out to the origin.
      for (const auto neighbour : mesh_.vf_range(vertex))
        range.Extend(GetUnitOrZero(ComputeFaceNormal(neighbour)));
    }
    return range;
  }

  Point GetPoint(OpenMesh::VertexHandle vertex) const {
    return OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh_, vertex);
  }

 private:
  const krOpenMesh& mesh_;
};

class ExtensionStrip {
 public:
  ExtensionStrip(const krOpenMesh& mesh, const Space& space, const krContour& hub,
                 const krSilhouetteCurve& rail)
      : normals_(mesh), space_(space), hub_(hub), isClosed_(rail.IsClosed()) {
    for (const uint32_t halfedge : rail.halfedges) {
      // The rail's numbers must be half-edges of this same mesh, with a triangle on their side.
      const OpenMesh::HalfedgeHandle side(static_cast<int>(halfedge));
      krFootSegment segment;
      segment.face = mesh.face_handle(side);
      segment.start = normals_.GetPoint(mesh.from_vertex_handle(side));
      segment.end = normals_.GetPoint(mesh.to_vertex_handle(side));
      segment.middle = (segment.start + segment.end) * 0.5;
      segment.normal = normals_.GetSmoothNormal(segment.face, Distance(segment.start, segment.end));
      segments_.push_back(segment);
    }
  }

  // False where the surface has no direction to go on in.
  bool Build(bool endsOnHub) {
    // The later steps use front() and back(), so an empty rail has to end here.
    if (segments_.empty()) return false;
    OrientSegments();
    SetLengths();
    LookAtHub();
    if (!SmoothNormals()) return false;
    const std::map<double, Point> directions = FindDirections();
    if (directions.empty()) return false;
    SetTips(FitDirections(directions), endsOnHub);
    return true;
  }

  void AddTo(krBladeExtension& extension) const {
    cadcam::krTriangleCollector<double> triangles(1e-12);
    const auto add = [&](const Point& a, const Point& b, const Point& c) {
      // Swapping two corners turns a triangle over; done for the whole strip alike, it keeps
      // neighbouring triangles consistent.
      if (isTurned_) {
        triangles.AddTriangle(b, a, c);
      } else {
        triangles.AddTriangle(a, b, c);
      }
    };
    for (size_t i = 0; i < segments_.size(); ++i) {
      const krFootSegment& segment = segments_[i];
      add(segment.start, segment.end, segment.tip);
      // Fills the wedge between two neighbouring tips, so n segments give 2n - 1 triangles.
      if (i + 1 < segments_.size()) add(segment.tip, segment.end, segments_[i + 1].tip);
    }
    extension.mesh->Assign(triangles);
    extension.sideEdges.emplace_back(segments_.front().start, segments_.front().tip);
    extension.sideEdges.emplace_back(segments_.back().end, segments_.back().tip);
  }

 private:
  // Joined curves may run against their half-edges: each segment gets the direction that fits its neighbours.
  void OrientSegments() {
    for (size_t i = 0; i < segments_.size(); ++i) {
      krFootSegment& segment = segments_[i];
      const auto getGap = [&](const Point& start, const Point& end) {
        double gap = 0;
        const auto add = [&](const Point& point, const krFootSegment& other) {
          // Taking the nearer end of the neighbour makes the result independent of whether that
          // one was turned already. A segment from 1 to 0 between neighbours -1..0 and 1..2 has a
          // gap of 2, and 0 when swapped.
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

  void SetLengths() {
    const krFootSegment &first = segments_.front(), &last = segments_.back();
    double t = Distance(first.middle, first.start) / 2;
    for (size_t i = 0; i < segments_.size(); ++i) {
      // Segments are placed by their middles: straight edges of 2 and 4 lie 3 apart.
      if (i > 0) t += Distance(segments_[i].middle, segments_[i - 1].middle);
      segments_[i].t = t;
    }
    length_ = t + Distance(last.end, last.middle) / 2;
  }

  // Finds where the hub lies, how far away, and which way round it the border runs.
  void LookAtHub() {
    cadcam::krTPoint2d<double> first, previous;
    double turn = 0, angle = 0;
    for (size_t i = 0; i < segments_.size(); ++i) {
      krFootSegment& segment = segments_[i];
      const auto place = space_.ToCylindrical(segment.middle);
      const krContourElement foot = hub_.FindT(hub_.GetTAtPoint(place.radius, place.height));
      const Point up = TurnAboutAxis(space_, foot.GetUnitNormal(), place.angle);
      const Point way = segment.end - segment.start;
      // Square to both the surface normal and the level part of the edge. The sign is settled
      // afterwards, so neither the edge's direction nor that of the normal matters.
      segment.side = GetUnitOrZero((way - up * way.Dot(up)).Cross(segment.normal));
      if (segment.side.Dot(up) > 0) segment.side = -segment.side;
      // The greatest height of a middle above the hub; it stays 0 if none lies above.
      height_ =
          std::max(height_, (segment.middle - space_.ToCartesian({foot.x, foot.y, place.angle})).Dot(up));

      if (i == 0) first = {foot.t, place.angle};
      // Adds the shortest turn, so that the angle runs on across the seam: from 3.0 to -3.0 it
      // grows by 0.28 instead of falling by 6.
      angle += std::remainder(place.angle - first.y - angle, 2 * mathdef::kPi);
      const cadcam::krTPoint2d<double> next(foot.t - first.x, angle);
      // Sums up twice the area that the border encloses in the plane of hub position and angle,
      // positive when it runs clockwise. Measuring from the first point makes the closing edge
      // count nothing.
      turn += next.Cross(previous);
      previous = next;
    }
    isTurned_ = turn > 0;
  }

  // Takes the normals only where the surface is smooth and draws a smooth curve between them.
  bool SmoothNormals() {
    std::vector<double> lengths;
    std::vector<mathdef::krValueInterval> bounds[3];
    for (const krFootSegment& segment : segments_) {
      if (segment.normal.Length() <= 1e-6) continue;
      const cadcam::kr3dBoundingBox<double> range = normals_.ComputeNormalRange(segment.face);
      // Two faces at a right angle give a diagonal of 1.41 and are left out; the spline bridges
      // them from the smoother places beside.
      if (range.GetDiagonalLength() >= 1) continue;
      lengths.push_back(segment.t);
      for (int k = 0; k < 3; ++k) bounds[k].push_back({range.min[k], range.max[k]});
    }
    if (lengths.empty()) return false;
    for (int k = 0; k < 3; ++k) {
      // Without the period, the normals of a closed border would not join at its start.
      if (isClosed_) normalSplines_[k].SetPeriodic(0, length_);
      mathdef::FitSplineToIntervals(normalSplines_[k], lengths, bounds[k], mathdef::kBuildFromNarrowest);
    }
    // Segments that were left out above get a normal here too, and all normals have unit length
    // from now on, as GetAcross needs.
    for (krFootSegment& segment : segments_) segment.normal = GetNormal(segment.t);
    return true;
  }

  Point GetNormal(double t) const {
    // One lap is enough, because FindDirections looks no farther than a twentieth of the length to
    // either side.
    if (isClosed_ && t < 0) t += length_;
    if (isClosed_ && t > length_) t -= length_;
    t = std::clamp(t, 0.0, length_);
    return GetUnitOrZero({normalSplines_[0].Eval(t), normalSplines_[1].Eval(t), normalSplines_[2].Eval(t)});
  }

  // By length. Round the edges of a blade the extension follows the line in which its sides meet.
  std::map<double, Point> FindDirections() const {
    const double cosine = std::cos(45 * mathdef::kDegToRad);
    std::map<double, Point> directions;
    for (const krFootSegment& segment : segments_) {
      const Point before = GetNormal(segment.t - 0.05 * length_);
      const Point behind = GetNormal(segment.t + 0.05 * length_);
      // Without the sign, opposite normals count as not turned: their planes are parallel and have
      // no line in common.
      const double turnBefore = std::abs(before.Dot(segment.normal)),
                   turnBehind = std::abs(behind.Dot(segment.normal));
      Point direction;
      if (turnBehind < cosine) {
        // The cross product lies in both tangent planes: normals along x and y give the z
        // direction. Its sign is arbitrary, so it is turned to the hub's side.
        direction = GetUnitOrZero(segment.normal.Cross(turnBehind <= turnBefore ? behind : before));
        if (direction.Dot(segment.side) < 0) direction = -direction;
      } else if (isClosed_ || &segment == &segments_.front() || &segment == &segments_.back()) {
        // Within an open border, segments without a sharp turn get no entry, and Interpolate fills
        // them in from those around.
        direction = segment.side;
      }
      if (direction != Point()) directions.emplace(segment.t, direction);
    }
    return directions;
  }

  // Linear between the directions, and from the last one on to the first.
  Point Interpolate(const std::map<double, Point>& directions, double t) const {
    const auto next = directions.lower_bound(t);
    if (next != directions.end() && next->first == t) return next->second;
    const auto& [to, second] = next == directions.end() ? *directions.begin() : *next;
    const auto& [from, first] = next == directions.begin() ? *directions.rbegin() : *std::prev(next);
    // Wraps round the border: with a length of 10 and directions at 2 and 9, t = 1 gives a gap of
    // 3 and a weight of 2/3 for the one at 2. A single direction is mixed with itself over the
    // full length. The map must not be empty.
    const double gap = to > from ? to - from : to - from + length_;
    const double weight = (t >= from ? t - from : t - from + length_) / gap;
    return first * (1 - weight) + second * weight;
  }

  mathdef::krExactSpline<double, Point> FitDirections(const std::map<double, Point>& directions) const {
    std::vector<double> lengths;
    std::vector<Point> values;
    for (const krFootSegment& segment : segments_) {
      lengths.push_back(segment.t);
      // The mixed direction is neither of unit length nor within the surface; this restores both.
      values.push_back(GetAcross(Interpolate(directions, segment.t), segment.normal));
    }
    mathdef::krExactSpline<double, Point> spline;
    if (isClosed_) spline.SetPeriodic(0, length_);
    spline.Build(lengths, values, 0.03, mathdef::kBuildKeepSpline);
    return spline;
  }

  void SetTips(const mathdef::krExactSpline<double, Point>& directions, bool endsOnHub) {
    for (krFootSegment& segment : segments_) {
      const Point direction = GetAcross(directions.Eval(segment.t), segment.normal);
      // Twice the greatest height still gets down to a level hub when the direction leans 60
      // degrees from straight down, as cos 60 is 0.5.
      segment.tip = segment.middle + direction * (2 * height_);
      if (endsOnHub) segment.tip = FindHub(segment.middle, segment.tip);
    }
  }

  Point FindHub(const Point& above, const Point& below) const {
    double low = 0, high = 1;
    // Halves the range 47 times. If the line never gets to the hub, high stays 1 and the tip
    // remains where it was; if it starts at or below the hub, the tip falls back to the start.
    while (high - low > 1e-14) {
      const double middle = (low + high) / 2;
      (hub_.GetSignedDistance(space_, above + (below - above) * middle) > 0 ? low : high) = middle;
    }
    return above + (below - above) * high;
  }

  FootNormals normals_;
  const Space& space_;
  const krContour& hub_;
  bool isClosed_, isTurned_ = false;
  double length_ = 0, height_ = 0;
  std::vector<krFootSegment> segments_;
  mathdef::krExactSpline<double, double> normalSplines_[3];
};

// The border's distance from the hub counts against the size of the blade.
bool ReachesHub(const krSilhouetteCurve& rail, const Space& space, const krContour& hub,
                const krContour& top) {
  const double span = cadcam::GetMaxPointDistance(hub.ToPolyLine(), top.ToPolyLine());
  // One point at a hundredth of the span or more above the hub is enough for false. Points below
  // the hub count as reaching it, and so does a rail without points.
  return std::ranges::none_of(
      rail.points, [&](const Point& point) { return hub.GetSignedDistance(space, point) >= 0.01 * span; });
}

}  // namespace

// Needs at least one surface, as the units come from the first. The mesh comes back without
// triangles where no extension is wanted or possible.
krBladeExtension CreateBladeExtension(const meshtools::krMeshes& blade, const Space& space,
                                      const krContour& hub, const krContour& top,
                                      const krRailTolerances& tolerances, bool contactBasedSlicing) {
  krBladeExtension extension = {misc::MakeAutoPointer<cadcam::krTMesh<double>>(blade.front()->GetUnits()),
                                {}};
  krOpenMesh mesh;
  for (const auto& surface : RemoveMeshesOnContourSurface(blade, space, top, tolerances.join))
    meshtools::CreateOpenMesh(mesh, *surface);
  const krSilhouetteCurve rail =
      krImpellerSilhouetteAnalyzer::FindRails(mesh, space, hub, top, tolerances).first;
  if (contactBasedSlicing && ReachesHub(rail, space, hub, top)) return extension;
  ExtensionStrip strip(mesh, space, hub, rail);
  // Only contact based slicing cuts the tips off at the hub; otherwise they keep their full
  // length.
  if (strip.Build(contactBasedSlicing)) strip.AddTo(extension);
  return extension;
}

}  // namespace RotConfSpace
