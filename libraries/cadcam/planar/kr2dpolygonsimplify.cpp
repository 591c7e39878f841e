#include "cadcam/planar/kr2dpolygonsimplify.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "cadcam/planar/polygonboundaries.h"
#include "cadcam/planar/removecommonedges.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dPolygonSimplify {
namespace {

using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using detail::Ring;

// Where sides of the input coincide, boundaries may run there and back beside them.
bool IsFlat(const PolyLine& polygon) {
  const kr2dBoundingBox<double> box = polygon.GetBoundingBox();
  const double size = std::max({-box.min.x, -box.min.y, box.max.x, box.max.y});
  return polygon.Area() <= 1e-14 * size * box.GetDiagonalLength();
}

// Sides of neighbours may be parted by what rounding to the grid has moved them.
std::vector<Ring> JoinNeighbours(std::vector<Ring> boundaries) {
  double size = 0;
  for (const Ring& ring : boundaries) {
    for (const Point& p : ring) size = std::max({size, std::abs(p.x), std::abs(p.y)});
  }
  const double width = std::ldexp(size, -23);
  const std::vector<krBoundaryLoop> loops(boundaries.begin(), boundaries.end());
  return HaveCommonEdges(loops, width) ? RemoveCommonEdges(loops, width) : boundaries;
}

// A place from which rings far from the origin have small coordinates. Nearer ones would lose digits when
// they are moved there and back.
Point GetOrigin(const std::vector<Ring>& rings) {
  kr2dBoundingBox<double> box;
  for (const Ring& ring : rings) {
    for (const Point& p : ring) box.Extend(p);
  }
  if (!box.IsInitialized()) return {};
  const Point centre = box.GetCenter();
  const bool isFar =
      std::max(std::abs(centre.x), std::abs(centre.y)) > std::max(box.GetSizeX(), box.GetSizeY());
  return isFar ? Point(std::round(centre.x), std::round(centre.y)) : Point();
}

void Move(std::vector<Ring>& rings, const Point& way) {
  if (way == Point()) return;
  for (Ring& ring : rings) {
    for (Point& p : ring) p += way;
  }
}

PolyLines FindRegion(std::vector<Ring> rings, FillRule rule) {
  const Point origin = GetOrigin(rings);
  Move(rings, -origin);
  std::vector<Ring> boundaries = JoinNeighbours(detail::TraceBoundaries(rings, rule));
  Move(boundaries, origin);
  PolyLines result;
  for (const Ring& ring : boundaries) {
    PolyLine polygon(ring);
    if (polygon.GetPoints().size() > 2) polygon.Close();
    if (!IsFlat(polygon)) result.push_back(std::move(polygon));
  }
  return result;
}

Point GetLeftNormal(const Point& direction) {
  return {-direction.y, direction.x};
}

// Adds what the corner between two sides becomes. A positive distance moves sides to their right.
void OffsetCorner(const Point& previous, const Point& corner, const Point& next, double distance,
                  int segmentCount, Ring& result) {
  const Point in = (corner - previous).Normalized(), out = (next - corner).Normalized();
  const double turn = in.Cross(out), cosine = in.Dot(out);
  const Point first = corner - distance * GetLeftNormal(in), last = corner - distance * GetLeftNormal(out);
  result.push_back(first);
  if (turn == 0 && cosine > 0) return;
  // The end of a stretch there and back is rounded too.
  if (turn == 0 || (turn > 0) == (distance > 0)) {
    const double angle = mathdef::SafeAcos(cosine);
    const int chords = static_cast<int>(std::ceil(angle * segmentCount / mathdef::kPi));
    for (int i = 1; i < chords; ++i) {
      double sine, cosineOfStep;
      mathdef::FastSinCos(i * angle / chords, sine, cosineOfStep);
      result.push_back(corner - distance * cosineOfStep * GetLeftNormal(in) + std::abs(distance) * sine * in);
    }
    result.push_back(last);
    return;
  }
  // The moved sides cross, if they are long enough. Otherwise the way over the corner runs round nothing that
  // the offset covers.
  const double back = distance / turn * (cosine - 1);
  if (4 * back * back > std::min(SquaredDistance(previous, corner), SquaredDistance(corner, next))) {
    result.push_back(corner);
    result.push_back(last);
  } else {
    result.back() = last + back * out;
  }
}

// The curve on which the moved sides lie, with all its loops.
void AddRawOffset(const PolyLine& polygon, double distance, int segmentCount, std::vector<Ring>& result) {
  const std::vector<Point>& points = polygon.GetPoints();
  if (points.size() < 4 || !polygon.IsClosed()) return;
  Ring ring;
  for (size_t i = 0; i + 1 < points.size(); ++i) {
    OffsetCorner(points[i > 0 ? i - 1 : points.size() - 2], points[i], points[i + 1], distance, segmentCount,
                 ring);
  }
  ring.push_back(Point(ring.front()));
  result.push_back(std::move(ring));
}

std::vector<double> GetOffsets(SmoothType type, double distance) {
  switch (type) {
    case SmoothType::Closing:
      return {distance, -distance};
    case SmoothType::Opening:
      return {-distance, distance};
    case SmoothType::ClosingThenOpening:
      return {distance, -2 * distance, distance};
  }
  throw misc::krException(0, L"cadcam::kr2dPolygonSimplify::SimplifyAndSmooth: Unknown SmoothType");
}

}  // namespace

PolyLines SimplifyAndSmooth(const PolyLines& polygons, FillRule rule, SmoothType type, double distance,
                            double tolerance) {
  PolyLines region = Simplify(polygons, rule);
  if (distance == 0) return region;
  const int segmentCount = ArcSegmentCount(distance, tolerance);
  for (const double offset : GetOffsets(type, distance)) {
    region = OffsetPolygons(region, offset, segmentCount);
  }
  return region;
}

PolyLines Simplify(const PolyLines& polygons, FillRule rule) {
  std::vector<Ring> rings;
  for (const PolyLine& polygon : polygons) {
    if (polygon.GetPoints().size() < 4) continue;
    if (!polygon.IsClosed()) {
      misc::ThrowAssertion("libraries/cadcam/src/kr2dpolygonsimplify", 577, "pl->front() == pl->back()");
    }
    rings.push_back(polygon.GetPoints());
  }
  return FindRegion(std::move(rings), rule);
}

// The moved sides and arcs add to the polygons' own winding numbers, or take from them, exactly where the
// offset covers the plane; so the positive rule finds the new region.
PolyLines OffsetPolygons(const PolyLines& polygons, double distance, int segmentCount) {
  std::vector<Ring> rings;
  for (const PolyLine& polygon : polygons) AddRawOffset(polygon, distance, segmentCount, rings);
  return FindRegion(std::move(rings), FillRule::Positive);
}

int ArcSegmentCount(double distance, double tolerance) {
  const double angle = mathdef::SafeAcos(1 - tolerance / std::abs(distance));
  const double count = std::ceil(mathdef::kPi / 2 / angle);
  if (!(count < std::numeric_limits<int>::max())) {
    throw misc::krException(0, L"The tolerance is too small for the distance");
  }
  return std::max(1, static_cast<int>(count));
}

}  // namespace cadcam::kr2dPolygonSimplify
