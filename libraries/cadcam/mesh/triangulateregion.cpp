/*
 * Triangulates a planar area bounded by an outline and holes, given as loops of indices into a
 * shared array of points. Loops are first given a direction and cut into simple ones, then grouped
 * into regions of one outline with its holes. Bridges join each region into a single loop, from
 * which ears are clipped. Throughout, the inside lies to the left of an edge, and later steps rely
 * on that. At the end the area of the triangles is compared with that of the loops, and a mismatch
 * raises the same error as any other geometry that can't be handled.
 */
#include "cadcam/mesh/triangulateregion.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "cadcam/contours/kr2dselfintersectionchecker.h"
#include "cadcam/contours/krcontourinclusion.h"
#include "cadcam/mesh/clipears.h"
#include "cadcam/planar/removefoldbacks.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "cadcam/spatial/sideofline.h"
#include "mathdef/krwmexception.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Loop = std::vector<uint32_t>;
using Points = std::span<const Point>;

[[noreturn]] void ThrowFailure() {
  throw krWMException(7053);
}

double GetTwiceArea(const Point& a, const Point& b, const Point& c) {
  return (b - a).Cross(c - a);
}

// Sums a fan of signed triangles from the first corner, so dents cancel out and a clockwise loop
// gives a negative result. A square with sides of 2 gives 4 + 4 = 8. Fewer than three corners give
// 0.
double GetTwiceArea(Points points, const Loop& loop) {
  double area = 0;
  for (size_t i = 2; i < loop.size(); ++i) {
    area += GetTwiceArea(points[loop[0]], points[loop[i - 1]], points[loop[i]]);
  }
  return area;
}

// Cuts a loop wherever it returns to one of its points.
void AppendSimpleLoops(Points points, const Loop& loop, double tolerance, std::vector<Loop>& simple) {
  // Compares coordinates rather than indices, so two indices at one place count as the same point.
  // This order needs finite coordinates, which TriangulateRegion checks beforehand.
  const auto isLess = [&](uint32_t a, uint32_t b) { return points[a] < points[b]; };
  std::map<uint32_t, size_t, decltype(isLess)> positions(isLess);
  Loop open;
  const auto cutOff = [&](size_t begin) {
    std::vector<Point> corners;
    for (size_t i = begin; i < open.size(); ++i) {
      // Points cut off must be forgotten, or a later return to one of them would find a position
      // that no longer exists in the open loop.
      positions.erase(open[i]);
      corners.push_back(points[open[i]]);
    }
    Loop piece;
    for (const size_t i : RemoveFoldBacks(corners, tolerance)) piece.push_back(open[begin + i]);
    open.resize(begin);
    if (!piece.empty()) simple.push_back(std::move(piece));
  };
  for (const uint32_t next : loop) {
    // For a b c d b e, the second b finds the first at position 1: b c d is cut off and a stays
    // open. Then b is entered again at position 1, and a b e remains for the last cut.
    if (const auto found = positions.find(next); found != positions.end()) cutOff(found->second);
    positions.emplace(next, open.size());
    open.push_back(next);
  }
  cutOff(0);
}

PolyLine MakePolyLine(Points points, const Loop& loop) {
  PolyLine polyline;
  for (const uint32_t i : loop) polyline.GetPoints().push_back(points[i]);
  polyline.GetPoints().push_back(points[loop[0]]);
  return polyline;
}

// An outline, which runs counter-clockwise, and the holes in it, which run clockwise.
using Region = std::vector<Loop>;

bool IsHole(Points points, const Loop& loop) {
  return GetTwiceArea(points, loop) < 0;
}

// Loops that touch may bound neighbours, but not the same region.
std::vector<Region> GroupLoops(Points points, const std::vector<Loop>& loops) {
  std::vector<PolyLine> polylines;
  for (const Loop& loop : loops) polylines.push_back(MakePolyLine(points, loop));
  const std::vector<size_t> parents = kr2dContourUtils::CalculateParents(polylines, true);
  std::vector<Region> regions(loops.size());
  std::vector<std::vector<PolyLine>> boundaries(loops.size());
  for (size_t i = 0; i < loops.size(); ++i) {
    // An outline lies in nothing or in a hole, a hole lies in an outline.
    const bool isHole = IsHole(points, loops[i]), isInOutline = !IsHole(points, loops[parents[i]]);
    if (isHole != (parents[i] != i && isInOutline)) ThrowFailure();
    Region& region = regions[isHole ? parents[i] : i];
    // Holes may come before their outline, but HoleJoiner expects the outline at the front.
    // Regions are numbered by their outline's loop, so the places of holes stay empty and are
    // erased below.
    region.insert(isHole ? region.end() : region.begin(), loops[i]);
    boundaries[isHole ? parents[i] : i].push_back(polylines[i]);
  }
  for (const auto& boundary : boundaries) {
    if (boundary.size() > 1 && kr2dSelfIntersectionChecker::HasSelfIntersections(boundary)) ThrowFailure();
  }
  std::erase_if(regions, [](const Region& region) { return region.empty(); });
  return regions;
}

// Joins an outline and its holes into one loop by bridges that run there and back.
class HoleJoiner {
 public:
  HoleJoiner(Points points, const Region& region)
      : points_(points),
        joined_(region[0]),
        holes_(region.begin() + 1, region.end()),
        boundary_(GetEdges(region)),
        boundaryTree_(GetBoxes()) {}

  // From right to left: to the right of each hole some corner in sight is joined already.
  Loop Run() {
    const auto isLess = [&](uint32_t a, uint32_t b) { return points_[a] < points_[b]; };
    for (Loop& hole : holes_) {
      // Each hole now begins at its greatest point, where its bridge will start.
      std::rotate(hole.begin(), std::max_element(hole.begin(), hole.end(), isLess), hole.end());
    }
    std::sort(holes_.begin(), holes_.end(), [&](const Loop& a, const Loop& b) { return isLess(a[0], b[0]); });
    for (; !holes_.empty(); holes_.pop_back()) {
      Loop& hole = holes_.back();
      const size_t end = FindBridgeEnd(hole[0]);
      bridges_.push_back({hole[0], joined_[end]});
      hole.push_back(hole[0]);
      hole.push_back(joined_[end]);
      // With 0 1 2 3 joined so far, a hole 4 5 6 and a bridge to corner 1, the result is 0 1 4 5 6
      // 4 1 2 3. Both ends of the bridge appear twice, so a hole adds its own corners and two
      // more.
      joined_.insert(joined_.begin() + static_cast<std::ptrdiff_t>(end + 1), hole.begin(), hole.end());
    }
    // This empties the joined loop, so Run works once for each object.
    return std::move(joined_);
  }

 private:
  using Edge = std::array<uint32_t, 2>;  // from one point to another

  static std::vector<Edge> GetEdges(const Region& region) {
    std::vector<Edge> edges;
    for (const Loop& loop : region) {
      uint32_t previous = loop.back();
      // The first edge runs from the last corner to the first, which closes the loop.
      for (const uint32_t next : loop) edges.push_back({std::exchange(previous, next), next});
    }
    return edges;
  }
  kr2dBoundingBox<double> GetBox(const Edge& edge) const {
    kr2dBoundingBox<double> box;
    box.SetFromCorners(points_[edge[0]], points_[edge[1]]);
    return box;
  }
  std::vector<kr2dBoundingBox<double>> GetBoxes() const {
    std::vector<kr2dBoundingBox<double>> boxes;
    for (const Edge& edge : boundary_) boxes.push_back(GetBox(edge));
    return boxes;
  }

  // The position in the joined loop of the nearest corner in sight.
  size_t FindBridgeEnd(uint32_t from) const {
    using Corner = std::pair<double, size_t>;  // its distance and position
    constexpr Corner kNone(HUGE_VAL, 0);
    // Each round takes the smallest pair of distance and position beyond the last one refused, so
    // corners are tried from near to far without sorting them all. Copies of a corner at one place
    // have equal distances, and their positions keep them apart.
    Corner last(-1, 0);
    while (true) {
      Corner nearest = kNone;
      for (size_t i = 0; i < joined_.size(); ++i) {
        const Corner corner(SquaredDistance(points_[from], points_[joined_[i]]), i);
        if (corner < nearest && last < corner) nearest = corner;
      }
      if (nearest == kNone) ThrowFailure();
      const size_t i = nearest.second;
      if (IsInCorner(i, from) && IsFree(from, joined_[i])) return i;
      last = nearest;
    }
  }

  // 1 when p lies to the left of the line from a to b, -1 to the right.
  int GetSide(uint32_t a, uint32_t b, uint32_t p) const {
    return GetSideOfLine(points_[a], points_[b], points_[p]);
  }

  // Whether the region begins at the corner in the direction of the point. Bridges end in several corners at
  // one place.
  bool IsInCorner(size_t corner, uint32_t p) const {
    const uint32_t at = joined_[corner], next = joined_[(corner + 1) % joined_.size()];
    const uint32_t previous = joined_[(corner + joined_.size() - 1) % joined_.size()];
    const bool isLeftOfFirst = GetSide(previous, at, p) > 0, isLeftOfSecond = GetSide(at, next, p) > 0;
    // At a left turn the inside is the wedge to the left of both edges. At a right turn or a
    // straight corner it is wider, and being left of one edge is enough.
    return GetSide(previous, at, next) > 0 ? isLeftOfFirst && isLeftOfSecond
                                           : isLeftOfFirst || isLeftOfSecond;
  }

  // Whether a segment meets the boundary and the bridges in its ends only.
  bool IsFree(uint32_t from, uint32_t to) const {
    const auto isBlocked = [&](const Edge& edge) { return IsBlocked(from, to, edge[0], edge[1]); };
    bool meetsBoundary = false;
    boundaryTree_.Traverse(GetBox({from, to}),
                           [&](size_t i) { return meetsBoundary = isBlocked(boundary_[i]); });
    // The tree is built before any bridge exists, so bridges are searched one by one.
    return !meetsBoundary && std::none_of(bridges_.begin(), bridges_.end(), isBlocked);
  }
  bool IsBlocked(uint32_t from, uint32_t to, uint32_t a, uint32_t b) const {
    // The boxes also settle segments on one line: from 0 to 1 and from 2 to 3 on the x axis all
    // sides are 0, and only the boxes show the gap.
    if (!kr2dBoundingBoxesOverlap(GetBox({from, to}), GetBox({a, b}))) return false;
    const int sideOfA = GetSide(from, to, a), sideOfB = GetSide(from, to, b);
    // Segments with a common end may meet there, so they block each other only if they leave it in
    // the same direction along one line. Subtracting the shared index from the sum leaves the
    // index of the other end.
    if (a == from || a == to || b == from || b == to) {
      const uint32_t shared = a == from || a == to ? a : b;
      const Point& corner = points_[shared];
      return sideOfA == 0 && sideOfB == 0 &&
             (points_[a + b - shared] - corner).Dot(points_[from + to - shared] - corner) > 0;
    }
    // A product of 0 counts as blocked, so merely touching is refused too.
    return sideOfA * sideOfB <= 0 && GetSide(a, b, from) * GetSide(a, b, to) <= 0;
  }

  const Points points_;
  Loop joined_;
  std::vector<Loop> holes_;  // the others
  // Must be declared before the tree, as members are initialised in this order and GetBoxes reads
  // the edges.
  const std::vector<Edge> boundary_;
  const krBoundingBoxesTree boundaryTree_;
  std::vector<Edge> bridges_;
};

}  // namespace

std::vector<krIndexTriangle> TriangulateRegion(Points points, const std::vector<Loop>& loops) {
  // The difference is finite only if both coordinates are, so one test catches infinities and NaN
  // in either.
  if (!std::all_of(points.begin(), points.end(), [](const Point& p) { return std::isfinite(p.x - p.y); })) {
    ThrowFailure();
  }
  double scale = 1;
  for (const Point& p : points) scale = std::max({scale, std::abs(p.x), std::abs(p.y)});
  std::vector<Loop> simple;
  for (size_t i = 0; i < loops.size(); ++i) {
    Loop loop = loops[i];
    // The first loop is the outline and is made to run counter-clockwise, the others clockwise.
    // Pieces cut from a loop may still run the other way, and GroupLoops judges each by its own
    // direction.
    if ((GetTwiceArea(points, loop) < 0) != (i > 0)) std::reverse(loop.begin(), loop.end());
    AppendSimpleLoops(points, loop, 1e-12 * scale, simple);
  }
  std::vector<Region> regions;
  try {
    regions = GroupLoops(points, simple);
  } catch (const misc::krException&) {
    ThrowFailure();
  }
  std::vector<krIndexTriangle> triangles;
  double expected = 0, enclosed = 0, covered = 0;
  for (const Region& region : regions) {
    if (!ClipEars(points, HoleJoiner(points, region).Run(), triangles)) ThrowFailure();
    for (const Loop& loop : region) {
      const double area = GetTwiceArea(points, loop);
      expected += area;
      enclosed += std::abs(area);
    }
  }
  for (const auto& [a, b, c] : triangles) covered += std::abs(GetTwiceArea(points[a], points[b], points[c]));
  // A 10 by 10 outline with a 2 by 2 hole gives 200 - 8 = 192 expected and 208 enclosed, so the
  // triangles may be off by about 2e-7. Covered areas are added without sign, so flipped or
  // overlapping triangles can't cancel out.
  if (std::abs(covered - expected) > 1e-9 * enclosed) ThrowFailure();
  return triangles;
}

std::vector<std::array<Point, 3>> TriangulatePolygonWithHoles(const std::vector<PolyLine>& region) {
  std::vector<Point> points;
  std::vector<Loop> loops;
  for (const PolyLine& polyline : region) {
    // One degenerate polyline, even a hole, leaves the whole result empty, whereas a failure in
    // TriangulateRegion raises.
    if (polyline.GetPoints().size() < 3 || polyline.SignedArea() == 0) return {};
    const kr2dBoundingBox<double> box = polyline.GetBoundingBox();
    if (box.GetSizeY() <= 1e-12 || box.GetSizeX() <= 1e-12) return {};
    Loop& loop = loops.emplace_back();
    for (const Point& p : polyline.GetPoints()) {
      // Every point gets an index of its own, even where places repeat, because the loops are
      // later compared by coordinates.
      loop.push_back(static_cast<uint32_t>(points.size()));
      points.push_back(p);
    }
  }
  std::vector<std::array<Point, 3>> triangles;
  for (const auto& [a, b, c] : TriangulateRegion(points, loops)) {
    triangles.push_back({points[a], points[b], points[c]});
  }
  return triangles;
}

}  // namespace cadcam
