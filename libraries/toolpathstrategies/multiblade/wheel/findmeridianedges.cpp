/*
 * Finds the edges of blades as lines in radius and height and measures how they stand in space.
 * FindMeridianEdges takes the silhouette of one blade after the other, MakeEdge looks up vertices
 * near both ends of an edge for its angles, and leading edges that come near one already kept are
 * dropped. The kept ones are then sorted by where they start along the hub.
 */
#include "toolpathstrategies/multiblade/wheel/findmeridianedges.h"

#include <algorithm>
#include <map>
#include <optional>

#include "cadcam/measure/krdistcalcpolyline.h"
#include "mathdef/krangles.h"
#include "meshtools/silhouettes/partitionbladesilhouette.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;

// The middle of all vertices within the radius, or else the nearest one.
Point GetPointNear(const Space& space, const meshtools::krMeshes& blade, const PlanePoint& place,
                   double radius) {
  Point sum, nearest;
  size_t count = 0;
  double smallest = 1e308;
  for (const meshtools::krMeshPointer& mesh : blade) {
    for (const Point& point : std::as_const(*mesh).GetPoints()) {
      const cadcam::krTCylPoint<double> p = space.ToCylindrical(point);
      const double distance = (PlanePoint(p.radius, p.height) - place).Length();
      if (distance <= radius) sum += point, ++count;
      if (distance < smallest) smallest = distance, nearest = point;
    }
  }
  return count > 0 ? sum / static_cast<double>(count) : nearest;
}

std::optional<krMeridianEdge> MakeEdge(const Space& space, const meshtools::krMeshes& blade,
                                       const PolyLine& line, double radius) {
  const Point a = GetPointNear(space, blade, line.GetStartPoint(), radius);
  const Point b = GetPointNear(space, blade, line.GetEndPoint(), radius);
  if (a == b) return {};
  const Point chord = (b - a).Normalized();
  // The chord is moved to the origin so that its direction has an angle about the axis, which is
  // compared with the angle of its start: a chord that points straight away from the axis has no
  // lean.
  const double lean = space.GetAngle(space.GetOrigin() + (b - a)) - space.GetAngle(a);
  return krMeridianEdge{line, mathdef::NormalizeAngleSigned(lean),
                        mathdef::SafeAcos(chord.Dot(space.GetRotationAxis()), 1e-10)};
}

bool IsNear(const PolyLine& a, const PolyLine& b, double distance) {
  const cadcam::kr2dDistCalcPolyLine calculator(a);
  const std::vector<PlanePoint>& points = b.GetPoints();
  for (size_t i = 1; i < points.size(); ++i) {
    // One close spot is enough, so lines that cross are the same edge even if their ends are far
    // apart.
    if (calculator.GetDistance(points[i - 1], points[i]) < distance) return true;
  }
  return false;
}

}  // namespace

std::vector<krMeridianEdge> FindMeridianEdges(const std::vector<meshtools::krMeshes>& blades,
                                              const Space& space, const krContour& hub, double rootLength) {
  const double radius = 0.01 * rootLength;
  krMeridianEdge trailing;
  std::vector<krMeridianEdge> leading;
  for (const meshtools::krMeshes& blade : blades) {
    const krBladeSilhouette silhouette =
        PartitionBladeSilhouette(space.GetOrigin(), space.GetRotationAxis(), blade, hub, 1e-12);
    const auto first = MakeEdge(space, blade, silhouette.trailingEdge, radius);
    const auto last = MakeEdge(space, blade, silhouette.leadingEdge, radius);
    if (!first || !last) return {};
    // Each blade overwrites this: the last one's trailing edge stands for all.
    trailing = *first;
    const auto isSame = [&](const krMeridianEdge& other) { return IsNear(other.line, last->line, radius); };
    // The first of similar edges stays. With a radius of 1 and parallel edges at 0, 0.8 and 1.6,
    // those at 0 and 1.6 are kept.
    if (std::ranges::none_of(leading, isSame)) leading.push_back(*last);
  }
  std::map<double, krMeridianEdge> byPlace;
  for (const krMeridianEdge& edge : leading) {
    const PlanePoint start = edge.line.GetStartPoint();
    byPlace.emplace(hub.GetTAtPoint(start.x, start.y), edge);
  }
  std::vector<krMeridianEdge> edges = {trailing};
  for (const auto& [place, edge] : byPlace) edges.push_back(edge);
  return edges;
}

}  // namespace RotConfSpace
