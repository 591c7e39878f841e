/*
 * Turns an outline and its holes into index triangles by reducing each region to a single loop
 * from which ears can be clipped. TriangulateRegion checks the input, gives outline and holes
 * opposite directions, cuts loops where they return to a point, sorts the pieces into regions and
 * lets HoleJoiner link holes to outlines by bridges. From then on the region lies to the left of
 * its edges, which tells holes from outlines and the inside of a corner from its outside. At the
 * end the triangles must cover the area that the loops enclose.
 */
#include "cadcam/shapes/triangulateregion.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <utility>

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/intersect/krcontourinclusion.h"
#include "cadcam/planar/removefoldbacks.h"
#include "cadcam/shapes/clipears.h"
#include "cadcam/spatial/krbinaryspatialtree.h"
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

// A fan of signed triangles around the first point: positive for a counter-clockwise loop,
// negative for a clockwise one. The square (0,0), (2,0), (2,2), (0,2) gives 4 + 4 = 8, twice its
// area.
double GetTwiceArea(Points points, const Loop& loop) {
  double area = 0;
  for (size_t i = 2; i < loop.size(); ++i) {
    area += GetTwiceArea(points[loop[0]], points[loop[i - 1]], points[loop[i]]);
  }
  return area;
}

// Cuts a loop wherever it returns to one of its points.
void AppendSimpleLoops(Points points, const Loop& loop, double tolerance, std::vector<Loop>& simple) {
  // Compares coordinates, not indices, so a loop also returns to a point when the same place comes
  // with another index.
  const auto isLess = [&](uint32_t a, uint32_t b) { return points[a] < points[b]; };
  std::map<uint32_t, size_t, decltype(isLess)> positions(isLess);
  Loop open;
  // Takes the open points from begin on out as a loop of their own. Positions before begin stay
  // valid because only the tail goes.
  const auto cutOff = [&](size_t begin) {
    std::vector<Point> corners;
    for (size_t i = begin; i < open.size(); ++i) {
      positions.erase(open[i]);
      corners.push_back(points[open[i]]);
    }
    Loop piece;
    for (const size_t i : RemoveFoldBacks(corners, tolerance)) piece.push_back(open[begin + i]);
    open.resize(begin);
    if (!piece.empty()) simple.push_back(std::move(piece));
  };
  for (const uint32_t next : loop) {
    // In A B C D B E the second B finds the first at 1: B C D is cut off, B is entered again
    // behind A, and A B E is left for the last call.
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
    // A loop that lies in nothing is its own parent, so it passes only as an outline.
    if (isHole != (parents[i] != i && isInOutline)) ThrowFailure();
    Region& region = regions[isHole ? parents[i] : i];
    // The outline may come after its holes but has to stand in front, where HoleJoiner expects it.
    region.insert(isHole ? region.end() : region.begin(), loops[i]);
    boundaries[isHole ? parents[i] : i].push_back(polylines[i]);
  }
  for (const auto& boundary : boundaries) {
    if (boundary.size() > 1 && kr2dSelfIntersectionChecker::HasSelfIntersections(boundary)) ThrowFailure();
  }
  std::erase_if(regions, [](const Region& region) { return region.empty(); });
  return regions;
}

using Edge = std::array<uint32_t, 2>;  // from one point to another

kr2dBoundingBox<double> GetBox(Points points, const Edge& edge) {
  kr2dBoundingBox<double> box;
  box.SetFromCorners(points[edge[0]], points[edge[1]]);
  return box;
}

krBoundingBoxesTree BuildTree(Points points, std::span<const Edge> edges) {
  std::vector<kr2dBoundingBox<double>> boxes;
  for (const Edge& edge : edges) boxes.push_back(GetBox(points, edge));
  return krBoundingBoxesTree(boxes);
}

// Edges that are added one by one. They lie in trees of falling size; equal ones are built anew as one.
class GrowingTree {
 public:
  // Takes in the last tree while that is no larger than what has been gathered. Three edges lie in
  // trees of 2 and 1; the fourth takes in the one, then the two, and leaves a tree of 4. So an
  // edge is rebuilt a logarithmic number of times only.
  void Add(Points points, const Edge& edge) {
    size_t begin = edges_.size();
    edges_.push_back(edge);
    while (!trees_.empty() && begin - trees_.back().begin <= edges_.size() - begin) {
      begin = trees_.back().begin;
      trees_.pop_back();
    }
    trees_.push_back({begin, BuildTree(points, std::span(edges_).subspan(begin))});
  }

  template <class Condition>
  bool HasAny(const kr2dBoundingBox<double>& box, const Condition& isMet) const {
    // Traverse has to end at the first true, or a later edge would overwrite this. Each tree
    // counts from its own first edge, hence begin.
    bool found = false;
    for (const auto& [begin, tree] : trees_) {
      if (!found)
        tree.Traverse(box, [&, begin = begin](size_t i) { return found = isMet(edges_[begin + i]); });
    }
    return found;
  }

 private:
  struct Tree {
    size_t begin;  // its first edge
    krBoundingBoxesTree tree;
  };
  std::vector<Edge> edges_;
  std::vector<Tree> trees_;
};

// Joins an outline and its holes into one loop by bridges that run there and back.
class HoleJoiner {
 public:
  HoleJoiner(Points points, const Region& region)
      : numbers_(GetNumbers(region)),
        points_(GetPoints(points, numbers_)),
        boundary_(GetEdges(region)),
        boundaryTree_(BuildTree(points_, boundary_)),
        pointTree_(GetRange(0, points_.size()), [&](uint32_t i) { return PointBox(points_[i], points_[i]); }),
        cornersOf_(points_.size(), kNone) {
    for (const uint32_t point : GetRange(0, region[0].size())) {
      AddCorner(point, static_cast<uint32_t>(corners_.size()) - 1);
    }
    size_t first = region[0].size();
    for (size_t i = 1; i < region.size(); first += region[i++].size()) {
      holes_.push_back(GetRange(first, region[i].size()));
    }
  }

  // From right to left: to the right of each hole some corner in sight is joined already.
  Loop Run() {
    const auto isLess = [&](uint32_t a, uint32_t b) { return points_[a] < points_[b]; };
    for (Loop& hole : holes_) {
      std::rotate(hole.begin(), std::max_element(hole.begin(), hole.end(), isLess), hole.end());
    }
    std::sort(holes_.begin(), holes_.end(), [&](const Loop& a, const Loop& b) { return isLess(a[0], b[0]); });
    for (; !holes_.empty(); holes_.pop_back()) {
      Loop& hole = holes_.back();
      uint32_t corner = FindBridgeEnd(hole[0]);
      const uint32_t end = corners_[corner].point;
      bridges_.Add(points_, {hole[0], end});
      // With the outline 0 1 2 3 and a hole 4 5 6 joined at 1, the hole grows to 4 5 6 4 1 and
      // goes behind that corner: 0 1 4 5 6 4 1 2 3. Both ends of the bridge now have one more
      // corner.
      hole.push_back(hole[0]);
      hole.push_back(end);
      for (const uint32_t point : hole) corner = AddCorner(point, corner);
    }
    Loop joined;
    uint32_t corner = 0;
    do {
      joined.push_back(numbers_[corners_[corner].point]);
      corner = corners_[corner].next;
    } while (corner != 0);
    return joined;
  }

 private:
  using PointBox = kr2dBoundingBox<double>;
  static constexpr uint32_t kNone = 0xFFFFFFFF;
  // Of the joined loop. Bridges pass some points twice.
  struct Corner {
    uint32_t point, previous, next;
    uint32_t other;  // corner at the same point
  };

  static std::vector<uint32_t> GetNumbers(const Region& region) {
    std::vector<uint32_t> numbers;
    for (const Loop& loop : region) numbers.insert(numbers.end(), loop.begin(), loop.end());
    return numbers;
  }
  static std::vector<Point> GetPoints(Points points, const std::vector<uint32_t>& numbers) {
    std::vector<Point> own;
    for (const uint32_t i : numbers) own.push_back(points[i]);
    return own;
  }
  static Loop GetRange(size_t first, size_t count) {
    Loop range(count);
    std::iota(range.begin(), range.end(), static_cast<uint32_t>(first));
    return range;
  }
  // A loop has as many edges as points, so the edges so far also give the number of its first
  // point. Three points behind a loop of four yield {6, 4}, {4, 5}, {5, 6}.
  static std::vector<Edge> GetEdges(const Region& region) {
    std::vector<Edge> edges;
    for (const Loop& loop : region) {
      const auto first = static_cast<uint32_t>(edges.size());
      uint32_t previous = first + static_cast<uint32_t>(loop.size()) - 1;
      for (const uint32_t next : GetRange(first, loop.size()))
        edges.push_back({std::exchange(previous, next), next});
    }
    return edges;
  }

  // Puts a corner behind another one and returns its number.
  uint32_t AddCorner(uint32_t point, uint32_t previous) {
    const auto number = static_cast<uint32_t>(corners_.size());
    // The first corner is linked to itself, whatever previous says. The point's former last corner
    // goes into other, so cornersOf_ heads a list of all corners at that point.
    const uint32_t next = number == 0 ? 0 : corners_[previous].next;
    if (number == 0) previous = 0;
    corners_.push_back({point, previous, next, std::exchange(cornersOf_[point], number)});
    corners_[previous].next = corners_[next].previous = number;
    return number;
  }

  // The nearest corner in sight.
  uint32_t FindBridgeEnd(uint32_t from) const {
    const Point& p = points_[from];
    uint32_t nearest = kNone;
    double distance = HUGE_VAL;
    // The squared distance to the nearest place in the box, 0 when p is inside: no point in the
    // box can be nearer.
    const auto distanceTo = [&](const PointBox& box) {
      const Point inside(std::clamp(p.x, box.min.x, box.max.x), std::clamp(p.y, box.min.y, box.max.y));
      return SquaredDistance(p, inside);
    };
    pointTree_.VisitNearest(
        distanceTo, [&] { return distance; },
        [&](uint32_t to) {
          const double own = SquaredDistance(p, points_[to]);
          // Points of holes that aren't joined yet have no corner, those of from's own hole
          // included, so a bridge can't end there.
          if (cornersOf_[to] == kNone || own >= distance) return;
          // Of several corners at a point the one that opens towards from must be taken, or the
          // joined loop would cross itself there.
          uint32_t corner = cornersOf_[to];
          while (corner != kNone && !IsInCorner(corner, from)) corner = corners_[corner].other;
          if (corner == kNone || !IsFree(from, to)) return;
          nearest = corner;
          distance = own;
        });
    if (nearest == kNone) ThrowFailure();
    return nearest;
  }

  // 1 when p lies to the left of the line from a to b, -1 to the right.
  int GetSide(uint32_t a, uint32_t b, uint32_t p) const {
    return GetSideOfLine(points_[a], points_[b], points_[p]);
  }

  // Whether the region begins at the corner in the direction of the point.
  bool IsInCorner(uint32_t corner, uint32_t p) const {
    const uint32_t at = corners_[corner].point, next = corners_[corners_[corner].next].point;
    const uint32_t previous = corners_[corners_[corner].previous].point;
    const bool isLeftOfFirst = GetSide(previous, at, p) > 0, isLeftOfSecond = GetSide(at, next, p) > 0;
    // At a left turn p must be left of both edges, otherwise left of one is enough. Coming from
    // (-1,0) to (0,0), the point (1,1) is outside when the loop goes on to (0,1), but inside when
    // it goes on to (0,-1).
    return GetSide(previous, at, next) > 0 ? isLeftOfFirst && isLeftOfSecond
                                           : isLeftOfFirst || isLeftOfSecond;
  }

  // Whether a segment meets the boundary and the bridges in its ends only.
  bool IsFree(uint32_t from, uint32_t to) const {
    const auto isBlocked = [&](const Edge& edge) { return IsBlocked(from, to, edge[0], edge[1]); };
    const kr2dBoundingBox<double> box = GetBox(points_, {from, to});
    bool meetsBoundary = false;
    boundaryTree_.Traverse(box, [&](size_t i) { return meetsBoundary = isBlocked(boundary_[i]); });
    return !meetsBoundary && !bridges_.HasAny(box, isBlocked);
  }
  bool IsBlocked(uint32_t from, uint32_t to, uint32_t a, uint32_t b) const {
    const int sideOfA = GetSide(from, to, a), sideOfB = GetSide(from, to, b);
    // An edge at an end of the segment touches it anyway and blocks only if both run the same way
    // from there. The sums find the other ends: edge 2, 5 and segment 7, 2 share 2, which leaves 5
    // and 7.
    if (a == from || a == to || b == from || b == to) {
      const uint32_t shared = a == from || a == to ? a : b;
      const Point& corner = points_[shared];
      return sideOfA == 0 && sideOfB == 0 &&
             (points_[a + b - shared] - corner).Dot(points_[from + to - shared] - corner) > 0;
    }
    // Touching counts as blocked. With all four points in line both products are 0, also for edges
    // that lie apart; those are left out before by the search for boxes.
    return sideOfA * sideOfB <= 0 && GetSide(a, b, from) * GetSide(a, b, to) <= 0;
  }

  // All loops one after the other. From here on points are named by their places there.
  const std::vector<uint32_t> numbers_;
  const std::vector<Point> points_;
  std::vector<Loop> holes_;  // those that aren't joined yet
  const std::vector<Edge> boundary_;
  const krBoundingBoxesTree boundaryTree_;
  GrowingTree bridges_;
  const krBinarySpatialTree<uint32_t, PointBox> pointTree_;
  std::vector<Corner> corners_;
  std::vector<uint32_t> cornersOf_;  // the last one of each point, or none
};

}  // namespace

std::vector<krIndexTriangle> TriangulateRegion(Points points, const std::vector<Loop>& loops) {
  // The difference is infinite or NaN as soon as one coordinate is, so one test covers both. NaN
  // would break the order that the map and the sort of points need.
  if (!std::all_of(points.begin(), points.end(), [](const Point& p) { return std::isfinite(p.x - p.y); })) {
    ThrowFailure();
  }
  for (const Loop& loop : loops) {
    for (const uint32_t i : loop) {
      if (i >= points.size()) throw krcadcamException(2052);
    }
  }
  // The tolerance grows with the largest coordinate, from 1e-12 up: at 500 it is 5e-10.
  double scale = 1;
  for (const Point& p : points) scale = std::max({scale, std::abs(p.x), std::abs(p.y)});
  std::vector<Loop> simple;
  for (size_t i = 0; i < loops.size(); ++i) {
    Loop loop = loops[i];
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
  // All are twice the area. An outline of 4 by 4 with a hole of 1 by 1 has expected 32 - 2 = 30
  // and enclosed 32 + 2 = 34, so covered may be off by 3.4e-8. Absolute values keep flipped
  // triangles from cancelling others.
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
  if (std::abs(covered - expected) > 1e-9 * enclosed) ThrowFailure();
  return triangles;
}

std::vector<std::array<Point, 3>> TriangulatePolygonWithHoles(const std::vector<PolyLine>& region) {
  std::vector<Point> points;
  std::vector<Loop> loops;
  for (const PolyLine& polyline : region) {
    if (polyline.GetPoints().size() < 3 || polyline.SignedArea() == 0) return {};
    const kr2dBoundingBox<double> box = polyline.GetBoundingBox();
    if (box.GetSizeY() <= 1e-12 || box.GetSizeX() <= 1e-12) return {};
    Loop& loop = loops.emplace_back();
    for (const Point& p : polyline.GetPoints()) {
      // A closing point gets an index of its own: A B C A becomes 0 1 2 3. AppendSimpleLoops still
      // cuts 0 1 2 off there, as it compares coordinates.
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
