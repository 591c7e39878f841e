#include "cadcam/planar/polygonboundaries.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "cadcam/planar/infinitesimalprimitives.h"
#include "cadcam/spatial/krbinaryspatialtree.h"

namespace cadcam::kr2dPolygonSimplify::detail {

namespace {

using Index = InfinitesimalPrimitives::Index;
using Segment = InfinitesimalPrimitives::Segment;
using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
constexpr Index kNone = 0xFFFFFFFF;

bool IsInside(FillRule rule, int winding) {
  switch (rule) {
    case FillRule::Positive:
      return winding > 0;
    case FillRule::Negative:
      return winding < 0;
    case FillRule::EvenOdd:
      return winding % 2 != 0;
    case FillRule::NonZero:
      return winding != 0;
    case FillRule::TwoOrMore:
      return winding >= 2;
  }
  throw misc::krException(0, L"cadcam::kr2dPolygonSimplify::detail::AllFillHandlers::Get: Unknown FillRule");
}

// The smallest power of two that divides the largest coordinate into at most 2^25 steps.
double GetGridStep(const std::vector<Ring>& rings) {
  double largest = 1e-12;
  for (const Ring& ring : rings) {
    for (const Point& p : ring) {
      if (!std::isfinite(p.x) || !std::isfinite(p.y)) {
        throw misc::krException(0, L"A polygon has a point that is not finite.");
      }
      largest = std::max({largest, std::abs(p.x), std::abs(p.y)});
    }
  }
  int exponent;
  if (std::frexp(largest, &exponent) == 0.5) --exponent;
  return std::ldexp(1.0, exponent - 25);
}

bool AreInLine(const GridPoint& a, const GridPoint& b, const GridPoint& c) {
  return (c.y - a.y) * (b.x - a.x) == (b.y - a.y) * (c.x - a.x);
}

// The rounded rings without repeated points and without points in line with their neighbours; only the ring's
// first point may be. Edge i runs from vertex i to vertex next[i].
struct Vertices {
  double step;
  std::vector<GridPoint> points;
  std::vector<Index> next, previous;
  std::vector<Index> ringStarts;
  std::vector<double> ringLefts;  // for each edge the smallest x of its ring, in grid steps

  explicit Vertices(const std::vector<Ring>& rings) : step(GetGridStep(rings)) {
    size_t count = 0;
    for (const Ring& ring : rings) count += ring.size();
    KR_ASSERT(count < kNone);
    points.reserve(count);
    for (const Ring& ring : rings) AddRing(ring);
  }

  Segment GetEdge(Index edge) const { return {edge, next[edge]}; }
  Point GetPoint(Index vertex) const {
    return {static_cast<double>(points[vertex].x) * step, static_cast<double>(points[vertex].y) * step};
  }
  // In grid steps.
  Box GetBox(Index edge) const {
    const GridPoint &a = points[edge], &b = points[next[edge]];
    Box box;
    box.SetFromCorners({static_cast<double>(a.x), static_cast<double>(a.y)},
                       {static_cast<double>(b.x), static_cast<double>(b.y)});
    return box;
  }

 private:
  void AddRing(const Ring& ring) {
    const size_t first = points.size();
    const double scale = 1 / step;
    for (size_t i = 0; i + 1 < ring.size(); ++i) {
      const GridPoint p{static_cast<int64_t>(std::floor(ring[i].x * scale + 0.5)),
                        static_cast<int64_t>(std::floor(ring[i].y * scale + 0.5))};
      while (points.size() >= first + 2 && AreInLine(points.end()[-2], points.back(), p)) points.pop_back();
      if (points.size() == first || points.back() != p) points.push_back(p);
    }
    while (points.size() > first + 1 && points.back() == points[first]) points.pop_back();
    if (points.size() < first + 3) {
      points.resize(first);
      return;
    }
    const auto start = static_cast<Index>(first), end = static_cast<Index>(points.size());
    ringStarts.push_back(start);
    const auto isLeft = [](const GridPoint& a, const GridPoint& b) { return a.x < b.x; };
    const auto leftmost = std::min_element(points.begin() + start, points.end(), isLeft);
    ringLefts.resize(end, static_cast<double>(leftmost->x));
    for (Index i = start; i < end; ++i) {
      next.push_back(i + 1 < end ? i + 1 : start);
      previous.push_back(i > start ? i - 1 : end - 1);
    }
  }
};

// A box around edges that knows how far left their rings reach.
struct EdgeBox : Box {
  double ringLeft = kEmptyBoxLimit<double>;

  void Extend(const EdgeBox& other) {
    Box::Extend(other);
    ringLeft = std::min(ringLeft, other.ringLeft);
  }
};

using EdgeTree = krBinarySpatialTree<Index, EdgeBox>;

EdgeTree BuildEdgeTree(const Vertices& vertices) {
  std::vector<Index> edges(vertices.points.size());
  std::iota(edges.begin(), edges.end(), 0);
  return {std::move(edges),
          [&](Index edge) { return EdgeBox{vertices.GetBox(edge), vertices.ringLefts[edge]}; }};
}

// Whether a segment can meet a box: its own box does, and the corners of the box don't all lie on one side.
class BoxTouchesSegment {
 public:
  BoxTouchesSegment(const Vertices& vertices, Index edge)
      : box_(vertices.GetBox(edge)),
        start_(vertices.points[edge].x, vertices.points[edge].y),
        direction_(Point(vertices.points[vertices.next[edge]].x, vertices.points[vertices.next[edge]].y) -
                   start_) {}
  bool operator()(const Box& box) const {
    if (box.min.x > box_.max.x || box.max.x < box_.min.x || box.min.y > box_.max.y ||
        box.max.y < box_.min.y) {
      return false;
    }
    const bool isFalling = (direction_.x > 0) != (direction_.y > 0);
    const double low = GetSide(isFalling ? box.min : Point(box.max.x, box.min.y));
    const double high = GetSide(isFalling ? box.max : Point(box.min.x, box.max.y));
    return !(low > 0 && high > 0) && !(low < 0 && high < 0);
  }

 private:
  double GetSide(const Point& p) const { return direction_.Cross(p - start_); }
  Box box_;
  Point start_, direction_;
};

// A place on an edge where a piece of it begins: the edge's start vertex, or a crossing.
struct Stop {
  Index edge;
  Index partner = kNone;  // the same crossing on the other edge; none at a vertex
  int sign = 0;           // of the crossing: +1 when the other edge comes from the left
  int winding = 0;        // of the region to the right of the piece; the left one has 1 more
};

// All edges cut at their crossings. The stops of an edge lie side by side, in the edge's direction.
class Arrangement {
 public:
  explicit Arrangement(const std::vector<Ring>& rings) : vertices_(rings), primitives_(vertices_.points) {
    const EdgeTree tree = BuildEdgeTree(vertices_);
    CutEdges(FindCrossings(tree));
    ComputeWindingNumbers(tree);
  }
  Arrangement(const Arrangement&) = delete;  // the primitives look at the vertices

  const Vertices& GetVertices() const { return vertices_; }
  const std::vector<Stop>& GetStops() const { return stops_; }
  Index GetNext(Index stop) const {
    const Index edge = stops_[stop].edge;
    return stop + 1 < firstStops_[edge + 1] ? stop + 1 : firstStops_[vertices_.next[edge]];
  }
  Index GetPrevious(Index stop) const {
    const Index edge = stops_[stop].edge;
    return stop > firstStops_[edge] ? stop - 1 : firstStops_[vertices_.previous[edge] + 1] - 1;
  }

 private:
  struct Crossing {
    Index first, second;  // edges
    int sign;             // on the first
  };

  std::vector<Crossing> FindCrossings(const EdgeTree& tree) const {
    std::vector<Crossing> crossings;
    for (Index i = 0; i < vertices_.points.size(); ++i) {
      const Segment edge = vertices_.GetEdge(i);
      tree.Visit(BoxTouchesSegment(vertices_, i), [&](Index j) {
        if (i >= j) return false;
        if (const int sign = primitives_.SegmentsCross(edge, vertices_.GetEdge(j))) {
          crossings.push_back({i, j, sign});
        }
        return false;
      });
    }
    return crossings;
  }

  void CutEdges(const std::vector<Crossing>& crossings) {
    const size_t edges = vertices_.points.size();
    KR_ASSERT(edges + 2 * crossings.size() < kNone);
    std::vector<Index> counts(edges, 1);
    for (const Crossing& crossing : crossings) {
      ++counts[crossing.first];
      ++counts[crossing.second];
    }
    firstStops_.assign(edges + 1, 0);
    std::partial_sum(counts.begin(), counts.end(), firstStops_.begin() + 1);

    // While they are sorted, the stops of an edge hold the crossing's number in place of the partner.
    stops_.resize(firstStops_.back());
    std::vector<Index> free(firstStops_.begin(), firstStops_.end() - 1);
    for (Index i = 0; i < edges; ++i) stops_[free[i]++] = {i};
    for (Index c = 0; c < crossings.size(); ++c) {
      const auto& [first, second, sign] = crossings[c];
      stops_[free[first]++] = {first, c, sign};
      stops_[free[second]++] = {second, c, -sign};
    }
    for (Index i = 0; i < edges; ++i) SortStops(i, crossings);
    LinkPartners(crossings.size());
  }

  void SortStops(Index edge, const std::vector<Crossing>& crossings) {
    const auto getCrossing = [&](const Stop& stop) -> InfinitesimalPrimitives::Crossing {
      const Crossing& crossing = crossings[stop.partner];
      return {vertices_.GetEdge(crossing.first == edge ? crossing.second : crossing.first), stop.sign};
    };
    std::sort(stops_.begin() + firstStops_[edge] + 1, stops_.begin() + firstStops_[edge + 1],
              [&](const Stop& a, const Stop& b) {
                return primitives_.CompareIntersections(vertices_.GetEdge(edge), getCrossing(a),
                                                        getCrossing(b));
              });
  }

  void LinkPartners(size_t crossings) {
    std::vector<Index> places(crossings, kNone);
    for (Index stop = 0; stop < stops_.size(); ++stop) {
      const Index crossing = stops_[stop].partner;
      if (crossing == kNone) continue;
      if (places[crossing] == kNone) {
        places[crossing] = stop;
      } else {
        stops_[stop].partner = places[crossing];
        stops_[places[crossing]].partner = stop;
      }
    }
  }

  // Rings that cross share the numbers at their crossings; one ray a group of rings gives the first.
  void ComputeWindingNumbers(const EdgeTree& tree) {
    std::vector<bool> isDone(stops_.size());
    std::vector<Index> entries;
    for (const Index vertex : vertices_.ringStarts) {
      const Index start = firstStops_[vertex];
      if (isDone[start]) continue;
      WalkRing(start, CastRay(tree, vertex), isDone, entries);
      while (!entries.empty()) {
        const Index stop = entries.back();
        entries.pop_back();
        if (isDone[stop]) continue;
        // The region right of the partner's piece also lies across the crossing, right of the piece before.
        WalkRing(stop, stops_[stops_[stop].partner].winding, isDone, entries);
      }
    }
  }

  // Once round the ring; the number given holds for the piece that ends at the start.
  void WalkRing(Index start, int winding, std::vector<bool>& isDone, std::vector<Index>& entries) {
    const int first = winding;
    Index stop = start;
    do {
      winding += stops_[stop].sign;
      stops_[stop].winding = winding;
      isDone[stop] = true;
      const Index partner = stops_[stop].partner;
      if (partner != kNone && !isDone[partner]) entries.push_back(partner);
      stop = GetNext(stop);
    } while (stop != start);
    KR_ASSERT(winding == first);
  }

  // The winding number right of the edge that starts at the vertex.
  int CastRay(const EdgeTree& tree, Index vertex) const {
    const Index previous = vertices_.previous[vertex], next = vertices_.next[vertex];
    const Point start(vertices_.points[vertex].x, vertices_.points[vertex].y);
    int winding = 0;
    // A ring wholly on the right is left as often as it is entered: all of its edges are left out.
    tree.Visit(
        [&](const EdgeBox& box) {
          return box.min.y <= start.y && box.max.y >= start.y && box.max.x >= start.x &&
                 box.ringLeft <= start.x;
        },
        [&](Index edge) {
          if (edge != vertex && edge != previous && vertices_.ringLefts[edge] <= start.x) {
            winding += primitives_.RayCrosses(vertex, vertices_.GetEdge(edge));
          }
          return false;
        });
    const bool isNextAbove = primitives_.IsAbove(next, vertex);
    const bool isRayOnRight = primitives_.IsAbove(previous, vertex) != isNextAbove
                                  ? isNextAbove
                                  : primitives_.StableOrientFast(previous, vertex, next) > 0;
    return isRayOnRight ? winding : winding - 1;
  }

  Vertices vertices_;
  InfinitesimalPrimitives primitives_;
  std::vector<Stop> stops_;
  std::vector<Index> firstStops_;  // of each edge; one more at the end
};

// Follows the pieces that part filled from empty regions, with the filled side on the left.
class RingTracer {
 public:
  RingTracer(const Arrangement& arrangement, FillRule rule)
      : arrangement_(arrangement), rule_(rule), isTraced_(arrangement.GetStops().size()) {}

  std::vector<Ring> Run() {
    std::vector<Ring> rings;
    for (Index piece = 0; piece < isTraced_.size(); ++piece) {
      if (isTraced_[piece]) continue;
      for (const bool isForwards : {true, false}) {
        if (GetTurn(piece, isForwards) == 0) TraceRing(piece, isForwards, rings);
      }
    }
    return rings;
  }

 private:
  // 0 when the piece, run in the direction given, has the filled side on its left alone. Else the way to turn
  // in front of it: +1 left, as the left side is empty, or -1 right, as both are filled.
  int GetTurn(Index piece, bool isForwards) const {
    const int right = arrangement_.GetStops()[piece].winding;
    const bool isLeftFilled = IsInside(rule_, isForwards ? right + 1 : right);
    const bool isRightFilled = IsInside(rule_, isForwards ? right : right + 1);
    return !isLeftFilled ? 1 : isRightFilled ? -1 : 0;
  }

  void TraceRing(const Index start, bool isForwards, std::vector<Ring>& rings) {
    const std::vector<Stop>& stops = arrangement_.GetStops();
    Ring ring;
    Index piece = start;
    do {
      isTraced_[piece] = true;
      const Index stop = isForwards ? arrangement_.GetNext(piece) : piece;
      const Index partner = stops[stop].partner;
      piece = isForwards ? stop : arrangement_.GetPrevious(stop);
      if (partner == kNone) {
        AddPoint(ring, arrangement_.GetVertices().GetPoint(stops[stop].edge));
      } else if (const int turn = GetTurn(piece, isForwards)) {
        if (stops[stop].sign == turn) isForwards = !isForwards;
        piece = isForwards ? partner : arrangement_.GetPrevious(partner);
        AddPoint(ring, GetCrossingPoint(stops[stop].edge, stops[partner].edge));
      }
      KR_ASSERT(piece == start || !isTraced_[piece]);
    } while (piece != start);

    while (ring.size() > 1 && ring.back() == ring.front()) ring.pop_back();
    if (ring.size() < 3) return;
    ring.push_back(Point(ring.front()));
    rings.push_back(std::move(ring));
  }

  static void AddPoint(Ring& ring, const Point& p) {
    if (ring.empty() || ring.back() != p) ring.push_back(p);
  }

  // An end that lies on the other edge is the crossing itself. Along a common stretch there are several: the
  // edges part at the one that moves least, the last.
  Point GetCrossingPoint(Index first, Index second) const {
    const Vertices& vertices = arrangement_.GetVertices();
    const Index ends[] = {first, vertices.next[first], second, vertices.next[second]};
    const GridPoint &a = vertices.points[ends[0]], &b = vertices.points[ends[1]];
    const GridPoint &c = vertices.points[ends[2]], &d = vertices.points[ends[3]];
    const bool isOnLine[] = {AreInLine(c, d, a), AreInLine(c, d, b), AreInLine(a, b, c), AreInLine(a, b, d)};
    Index shared = kNone;
    for (int i = 0; i < 4; ++i) {
      if (isOnLine[i] && (shared == kNone || ends[i] > shared)) shared = ends[i];
    }
    if (shared != kNone) return vertices.GetPoint(shared);
    const Point u(b.x - a.x, b.y - a.y), v(d.x - c.x, d.y - c.y), gap(c.x - a.x, c.y - a.y);
    const double t = gap.Cross(v) / u.Cross(v);
    return (Point(a.x, a.y) + t * u) * vertices.step;
  }

  const Arrangement& arrangement_;
  const FillRule rule_;
  std::vector<bool> isTraced_;
};

}  // namespace

std::vector<Ring> TraceBoundaries(const std::vector<Ring>& rings, FillRule rule) {
  IsInside(rule, 0);  // raises for an unknown rule
  const Arrangement arrangement(rings);
  return RingTracer(arrangement, rule).Run();
}

}  // namespace cadcam::kr2dPolygonSimplify::detail
