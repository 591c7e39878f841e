#include "toolpathstrategies/multiblade/wheel/createbladelid.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/spatial/closestpointontriangle.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Place = cadcam::krTCylPoint<double>;
using Patches = std::vector<meshtools::krSurfacePatch>;
using Space = cadcam::krTCylCoordSpace<double>;

constexpr double kSteepestLid = 0.7;  // the sine of the angle between a lid and the side of the silhouette
constexpr double kFarthest = 0.25;    // from that side, against its length
constexpr double kShortest = 0.2;     // lid, against the same: less are the ends of other sides
constexpr double kWidest = 1.5;       // lid, against its length
constexpr size_t kMostRows = 1000;
constexpr int kMostColumns = 16;

struct Corner {  // of a border
  Point point;
  double t = 0, depth = 0;  // along the side of the silhouette and away from it
};
struct Segment {
  Corner from, to;  // in rising t
};

// Where the lid lies on both flanks, at one place along the side.
struct Row {
  Place left, right;
  double depth = 0;  // of the outer one
};

// Blades that are round from hub to hub have points in place of their edges.
double GetDistance(const krContour& side, const Space& space, const Point& point) {
  if (side.GetLength() > 0) return std::abs(side.GetSignedDistance(space, point));
  const auto place = space.ToProfile(point);
  return std::hypot(place.x - side.FindT(0).x, place.y - side.FindT(0).y);
}

// Borders that run along the side, and not from there to the other one, like the seams of a flank.
std::vector<Segment> FindBordersAlong(const krSilhouetteSide& side,
                                      const std::vector<cadcam::krPointList>& borders, const Space& space) {
  const double length = side.contour.GetLength();
  const double beyond = 0.01 * length;  // what lies farther along belongs to the next side
  std::vector<Segment> segments;
  for (const cadcam::krPointList& border : borders) {
    Corner previous;
    bool wasNear = false;
    for (const Point& point : border) {
      const auto profile = space.ToProfile(point);
      const Corner next{point, side.contour.GetTAtPoint(profile.x, profile.y),
                        std::abs(side.contour.GetSignedDistance(space, point))};
      const bool isNear = next.t > -beyond && next.t < length + beyond && next.depth < kFarthest * length &&
                          next.depth < GetDistance(side.opposite, space, point);
      if (isNear && wasNear &&
          std::abs(next.depth - previous.depth) < kSteepestLid * Distance(next.point, previous.point))
        segments.push_back(previous.t < next.t ? Segment{previous, next} : Segment{next, previous});
      previous = next;
      wasNear = isNear;
    }
  }
  return segments;
}

// Evenly thinned out where there are many.
std::vector<double> GetRowPlaces(const std::vector<Segment>& segments) {
  std::vector<double> places;
  for (const Segment& segment : segments) places.insert(places.end(), {segment.from.t, segment.to.t});
  std::ranges::sort(places);
  const double least = places.empty() ? 0 : (places.back() - places.front()) / kMostRows;
  std::vector<double> result;
  for (const double place : places) {
    if (result.empty() || place - result.back() > least) result.push_back(place);
  }
  return result;
}

// Between the outermost borders: others may run along farther inside, between the surfaces of a flank.
std::optional<Row> FindRow(const std::vector<Segment>& segments, const Space& space, double t) {
  std::vector<Corner> crossings;
  for (const auto& [from, to] : segments) {
    if (t < from.t || t > to.t || from.t == to.t) continue;
    const double share = (t - from.t) / (to.t - from.t);
    crossings.push_back(
        {from.point + (to.point - from.point) * share, t, from.depth + (to.depth - from.depth) * share});
  }
  if (crossings.size() < 2) return {};
  const Corner outermost = *std::ranges::min_element(crossings, {}, &Corner::depth);
  const Place middle = space.ToCylindrical(outermost.point);
  Row row{middle, middle, outermost.depth};
  for (const Corner& crossing : crossings) {
    if (crossing.depth - outermost.depth > kSteepestLid * Distance(crossing.point, outermost.point)) continue;
    Place place = space.ToCylindrical(crossing.point);
    place.angle = middle.angle + std::remainder(place.angle - middle.angle, 2 * mathdef::kPi);
    if (place.angle < row.left.angle) row.left = place;
    if (place.angle > row.right.angle) row.right = place;
  }
  return row;
}

Point GetPoint(const Space& space, const Row& row, double share) {
  const auto mix = [share](double a, double b) { return a + (b - a) * share; };
  return space.ToCartesian({mix(row.left.radius, row.right.radius), mix(row.left.height, row.right.height),
                            mix(row.left.angle, row.right.angle)});
}

double GetWidth(const Row& row) {
  return (row.right.angle - row.left.angle) * std::max(row.left.radius, row.right.radius);
}

// Lids are hardly wider than long, even at the ends of thick low blades. Blades whose fillets meet may come
// as one surface, and nothing closes the channels between them. And the foot of a fillet that hangs over the
// rim only looks like an open end.
bool IsNarrow(const Space& space, const std::vector<Segment>& segments, const std::vector<double>& places) {
  const double length = places.back() - places.front();
  constexpr int kSamples = 20;
  for (int i = 0; i < kSamples; ++i) {
    const std::optional<Row> row = FindRow(segments, space, places.front() + length * (i + 0.5) / kSamples);
    if (row && GetWidth(*row) > kWidest * length) return false;
  }
  return true;
}

// Looks at all triangles: for so few places a search tree would take longer to build.
bool IsNear(const Patches& blade, const Point& place, double distance) {
  for (const meshtools::krSurfacePatch& patch : blade) {
    const cadcam::krTMesh<double>& mesh = *patch.mesh;
    const auto& points = mesh.GetPoints();
    for (const auto& triangle : mesh.GetTriangles()) {
      const Point &a = points[triangle.vertices[0]], &b = points[triangle.vertices[1]],
                  &c = points[triangle.vertices[2]];
      const auto isBeside = [&](int axis) {
        return std::min({a[axis], b[axis], c[axis]}) > place[axis] + distance ||
               std::max({a[axis], b[axis], c[axis]}) < place[axis] - distance;
      };
      if (isBeside(0) || isBeside(1) || isBeside(2)) continue;
      if (Distance(cadcam::ClosestPointOnTriangle3d({a, b, c}, place), place) < distance) return true;
    }
  }
  return false;
}

// Whether the blade has a surface in the middle between its flanks or farther out, or no borders, along most
// of the side.
bool IsClosed(const Patches& blade, const Space& space, const std::vector<Segment>& segments, double from,
              double to) {
  constexpr int kSamples = 20;
  cadcam::kr3dDistCalcPolyLineOpt toBorders;
  for (const auto& [start, end] : segments) toBorders.AddLine({start.point, end.point});
  toBorders.Init();
  int closed = 0;
  for (int i = 0; i < kSamples; ++i) {
    const std::optional<Row> row = FindRow(segments, space, from + (to - from) * (i + 0.5) / kSamples);
    const Point middle = row ? GetPoint(space, *row, 0.5) : Point();
    closed += !row || row->depth > 0.1 * GetWidth(*row) ||
              IsNear(blade, middle, 0.5 * toBorders.Calculate(middle).distance);
  }
  return 2 * closed > kSamples;
}

// Quadrangles between neighbouring rows that both flanks reach. Chords of a circle leave it by an eighth of
// their square through the radius.
void AddLid(const std::vector<Segment>& segments, const std::vector<double>& places, const Space& space,
            double tolerance, cadcam::krTriangleCollector<double>& triangles) {
  std::optional<Row> last;
  for (size_t i = 0; i < places.size(); ++i) {
    const std::optional<Row> row = FindRow(segments, space, places[i]), before = std::exchange(last, row);
    if (!row || !before || !FindRow(segments, space, (places[i - 1] + places[i]) / 2)) continue;
    const double width = std::max(GetWidth(*row), GetWidth(*before));
    const double columns = width / std::sqrt(8 * row->left.radius * tolerance);
    const int count = std::clamp(static_cast<int>(std::ceil(columns)), 1, kMostColumns);
    for (int k = 0; k < count; ++k) {
      const double from = static_cast<double>(k) / count, to = static_cast<double>(k + 1) / count;
      const Point a = GetPoint(space, *before, from), c = GetPoint(space, *row, to);
      triangles.AddTriangle(a, GetPoint(space, *row, from), c);
      triangles.AddTriangle(a, c, GetPoint(space, *before, to));
    }
  }
}

}  // namespace

meshtools::krMeshes CreateBladeLids(const Patches& blade, const Space& space,
                                    const std::vector<krSilhouetteSide>& sides, double tolerance) {
  std::vector<cadcam::krPointList> borders;
  for (const meshtools::krSurfacePatch& patch : blade)
    borders.insert(borders.end(), patch.borders.begin(), patch.borders.end());
  meshtools::krMeshes lids;
  for (const krSilhouetteSide& side : sides) {
    if (!(side.contour.GetLength() > 0)) continue;
    const std::vector<Segment> segments = FindBordersAlong(side, borders, space);
    const std::vector<double> places = GetRowPlaces(segments);
    if (places.empty() || places.back() - places.front() < kShortest * side.contour.GetLength()) continue;
    if (!IsNarrow(space, segments, places)) continue;
    if (IsClosed(blade, space, segments, places.front(), places.back())) continue;
    cadcam::krTriangleCollector<double> triangles(1e-12);
    AddLid(segments, places, space, tolerance, triangles);
    if (triangles.GetTriangles()->empty()) continue;
    lids.push_back(misc::MakeAutoPointer<cadcam::krTMesh<double>>(blade.front().mesh->GetUnits()));
    lids.back()->Assign(triangles);
  }
  return lids;
}

}  // namespace RotConfSpace
