#include "cadcam/offset/kr2dcontouroffsetgraph.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <span>
#include <tuple>

#include "cadcam/offset/krcurvesweep.h"
#include "mathdef/krangles.h"
#include "platform/os/largepages.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Pieces = std::vector<kr2dGeometryWithIndex>;

// Items sorted into buckets: those of bucket k stand from first[k] to first[k + 1].
struct Buckets {
  std::vector<uint32_t> first, items;

  template <class GetBucket>
  Buckets(size_t bucketCount, size_t itemCount, const GetBucket& getBucket)
      : first(bucketCount + 1), items(itemCount) {
    for (uint32_t i = 0; i < itemCount; ++i) ++first[getBucket(i)];
    std::partial_sum(first.begin(), first.end(), first.begin());
    for (auto i = static_cast<uint32_t>(itemCount); i-- > 0;) items[--first[getBucket(i)]] = i;
  }
  std::span<uint32_t> operator[](size_t bucket) {
    return std::span(items).subspan(first[bucket], first[bucket + 1] - first[bucket]);
  }
};

// The direction in radians from the start of a curve to its point at a small distance. Where tangents
// coincide it tells which curve lies to the left.
double GetDirection(const krMonotoneCurve& curve, double distance) {
  const Point normal = curve.GetLeftNormalAtStart();
  const double bend = curve.IsLine() ? 0 : curve.GetSign() * distance / (2 * curve.radius);
  return mathdef::NormalizeAngleSigned(std::atan2(-normal.x, normal.y) + bend);
}

// In radians. Merging has moved the ends of curves, so smaller angles between short ones say nothing.
constexpr double kClearTurn = 0.5;

// Whether the second of two curves from the same point leaves it further to the left; the turn is the angle
// from the first tangent to the second. Where that isn't clear it counts where the curves are as far out as
// both reach.
bool IsFurtherLeft(const krMonotoneCurve& first, const krMonotoneCurve& second, double turn) {
  if (std::abs(turn) > kClearTurn) return turn > 0;
  const double near = std::min(first.GetChordLength(), second.GetChordLength()) / 3;
  return mathdef::NormalizeAngleSigned(GetDirection(second, near) - GetDirection(first, near)) > 0;
}

// For each piece the first one that it coincides with.
std::vector<uint32_t> FindTwins(const Pieces& pieces, size_t pointCount, double tolerance) {
  const auto getMiddle = [&](uint32_t i) { return pieces[i].geometry.GetPoint(0.5); };
  const auto getHigherEnd = [&](uint32_t i) { return std::max(pieces[i].start, pieces[i].end); };
  Buckets byLowerEnd(pointCount, pieces.size(),
                     [&](uint32_t i) { return std::min(pieces[i].start, pieces[i].end); });
  std::vector<uint32_t> twins(pieces.size());
  std::iota(twins.begin(), twins.end(), 0);
  for (size_t vertex = 0; vertex < pointCount; ++vertex) {
    const std::span<uint32_t> bucket = byLowerEnd[vertex];
    std::stable_sort(bucket.begin(), bucket.end(),
                     [&](uint32_t a, uint32_t b) { return getHigherEnd(a) < getHigherEnd(b); });
    for (size_t i = 1; i < bucket.size(); ++i) {
      for (size_t k = i; k > 0 && getHigherEnd(bucket[k - 1]) == getHigherEnd(bucket[i]); --k) {
        if (Distance(getMiddle(bucket[k - 1]), getMiddle(bucket[i])) > tolerance) continue;
        twins[bucket[i]] = twins[bucket[k - 1]];
        break;
      }
    }
  }
  return twins;
}

// Tells the regions inside the input from those outside. Across each boundary it is the other way round.
// Where merging has made curves cross, their order around a vertex may be wrong, and this can't hold
// everywhere.
class RegionMarker {
 public:
  using Graph = kr2dContourOffsetGraph;
  using HalfEdge = Graph::HalfEdge;

  explicit RegionMarker(const Graph& graph)
      : graph_(graph), isInner_(graph.GetHalfEdgeCount()), isVisited_(graph.GetHalfEdgeCount()) {
    order_.reserve(graph.GetHalfEdgeCount());
  }

  std::optional<std::vector<bool>> MarkInnerSides() {
    for (HalfEdge edge = 0; edge < isVisited_.size(); ++edge) {
      if (!isVisited_[edge]) MarkComponent(edge);
    }
    for (HalfEdge edge = 0; edge < isInner_.size(); edge += 2) {
      if ((isInner_[edge] != isInner_[edge + 1]) != graph_.IsBoundary(edge)) return std::nullopt;
    }
    if (components_.size() > kFewComponents) {
      PlaceManyComponents();
    } else if (components_.size() > 1) {
      PlaceFewComponents();
    }
    return std::move(isInner_);
  }

 private:
  // Connected curves. Their lowest vertex lies on the border to their surroundings.
  struct Component {
    size_t first, last;  // in order_
    uint32_t lowestVertex;
  };
  // For more of them a sweep over all curves is faster than a ray from each.
  static constexpr size_t kFewComponents = 32;

  void MarkLoop(HalfEdge first, bool isInner) {
    for (HalfEdge edge = first; !isVisited_[edge]; edge = graph_.GetNext(edge)) {
      isVisited_[edge] = true;
      isInner_[edge] = isInner;
      order_.push_back(edge);
    }
  }

  // As if there were no other components.
  void MarkComponent(HalfEdge start) {
    const size_t first = order_.size();
    MarkLoop(start, false);
    HalfEdge lowest = start;
    for (size_t i = first; i < order_.size(); ++i) {
      const HalfEdge edge = order_[i];
      if (graph_.GetStart(edge) < graph_.GetStart(lowest)) lowest = edge;
      MarkLoop(Graph::GetOpposite(edge), isInner_[edge] != graph_.IsBoundary(edge));
    }
    components_.push_back({first, order_.size(), graph_.GetStart(lowest)});
    if (isInner_[FindOuterSide(lowest)]) Flip(components_.back());
  }

  // Of the half-edges that leave the lowest vertex, all of them upwards, the one farthest to the left.
  HalfEdge FindOuterSide(HalfEdge lowest) const {
    const auto getAngle = [&](HalfEdge edge) {
      const double angle = GetDirection(graph_.GetCurve(edge), 0);
      return angle < -mathdef::kPi / 2 ? angle + 2 * mathdef::kPi : angle;
    };
    HalfEdge leftmost = lowest;
    for (HalfEdge edge = lowest; (edge = graph_.GetNext(Graph::GetOpposite(edge))) != lowest;) {
      if (IsFurtherLeft(graph_.GetCurve(leftmost), graph_.GetCurve(edge),
                        getAngle(edge) - getAngle(leftmost))) {
        leftmost = edge;
      }
    }
    return leftmost;
  }

  void Flip(const Component& component) {
    for (size_t i = component.first; i < component.last; ++i) isInner_[order_[i]] = !isInner_[order_[i]];
  }

  void PlaceFewComponents() {
    const krPointLocator locator = graph_.CreateLocator();
    for (const Component& component : components_) {
      const Point& lowest = graph_.GetPoints()[component.lowestVertex];
      if (locator.CountRightRayIntersection(lowest, 0).crossings % 2 == 1) Flip(component);
    }
  }

  // From below, so that what lies around a component has its place before.
  void PlaceManyComponents() {
    std::sort(components_.begin(), components_.end(),
              [](const Component& a, const Component& b) { return a.lowestVertex < b.lowestVertex; });
    std::vector<Point> points;
    for (const Component& component : components_)
      points.push_back(graph_.GetPoints()[component.lowestVertex]);
    const std::vector<size_t> onLeft = FindCurvesOnLeft(graph_.GetCurves(), points);
    for (size_t i = 0; i < components_.size(); ++i) {
      if (onLeft[i] == kNoIndex) continue;
      const krMonotoneCurve& curve = graph_.GetCurves()[onLeft[i]];
      const auto upwards = static_cast<HalfEdge>(2 * onLeft[i] + (curve.start.y < curve.end.y ? 0 : 1));
      if (isInner_[Graph::GetOpposite(upwards)]) Flip(components_[i]);
    }
  }

  const Graph& graph_;
  std::vector<bool> isInner_, isVisited_;
  std::vector<HalfEdge> order_;
  std::vector<Component> components_;
};

}  // namespace

kr2dContourOffsetGraph::kr2dContourOffsetGraph(const krSplitGeometries::krSplitResult& split,
                                               double tolerance)
    : points_(split.points), isolatedVertices_(split.lonePoints), tolerance_(tolerance) {
  AddCurves(split.pieces);
  ConnectHalfEdges();
}

void kr2dContourOffsetGraph::AddCurves(const Pieces& pieces) {
  const std::vector<uint32_t> twins = FindTwins(pieces, points_.size(), tolerance_);
  std::vector<uint32_t> numbers(pieces.size());
  os::ReserveLarge(curves_, pieces.size());
  for (uint32_t i = 0; i < pieces.size(); ++i) {
    const kr2dGeometryWithIndex& piece = pieces[i];
    if (twins[i] == i) {
      numbers[i] = static_cast<uint32_t>(curves_.size());
      curves_.push_back(piece.geometry);
      starts_.insert(starts_.end(), {piece.start, piece.end});
      counts_.push_back(0);
      directions_.push_back(0);
    }
    const uint32_t curve = numbers[i] = numbers[twins[i]];
    ++counts_[curve];
    directions_[curve] |= piece.start == starts_[2 * curve] ? 1 : 2;
  }
}

void kr2dContourOffsetGraph::ConnectHalfEdges() {
  Buckets leaving(points_.size(), starts_.size(), [&](uint32_t edge) { return starts_[edge]; });
  next_.resize(starts_.size());
  for (size_t vertex = 0; vertex < points_.size(); ++vertex) {
    const std::span<uint32_t> edges = leaving[vertex];
    if (edges.size() > 2) SortAroundStart(edges);
    // Counter-clockwise around the vertex: a region lies between a half-edge that leaves and the next one.
    for (size_t i = 0; i < edges.size(); ++i) {
      next_[GetOpposite(edges[(i + 1) % edges.size()])] = edges[i];
    }
  }
}

void kr2dContourOffsetGraph::SortAroundStart(std::span<HalfEdge> edges) const {
  std::vector<std::pair<double, HalfEdge>> sorted;
  for (const HalfEdge edge : edges) sorted.emplace_back(GetDirection(GetCurve(edge), 0), edge);
  std::sort(sorted.begin(), sorted.end());
  // From the widest gap on, so that nearly equal directions stand together.
  size_t first = 0;
  double widest = sorted.front().first + 2 * mathdef::kPi - sorted.back().first;
  for (size_t i = 1; i < sorted.size(); ++i) {
    const double gap = sorted[i].first - sorted[i - 1].first;
    if (gap > widest) std::tie(first, widest) = std::pair(i, gap);
  }
  for (size_t i = 0; i < first; ++i) sorted[i].first += 2 * mathdef::kPi;
  std::rotate(sorted.begin(), sorted.begin() + static_cast<std::ptrdiff_t>(first), sorted.end());
  const auto isFurtherLeft = [&](const auto& a, const auto& b) {
    return IsFurtherLeft(GetCurve(a.second), GetCurve(b.second), b.first - a.first);
  };
  for (size_t i = 1; i < sorted.size(); ++i) {
    for (size_t k = i; k > 0 && isFurtherLeft(sorted[k], sorted[k - 1]); --k)
      std::swap(sorted[k], sorted[k - 1]);
  }
  std::transform(sorted.begin(), sorted.end(), edges.begin(), [](const auto& entry) { return entry.second; });
}

bool kr2dContourOffsetGraph::TurnsRightAtEnd(HalfEdge edge, const Point& endNormal,
                                             const Point& nextNormal) const {
  const double turn = endNormal.Cross(nextNormal);
  if (endNormal.Dot(nextNormal) > 0 || std::abs(turn) > kClearTurn) return turn < 0;
  // The path comes back nearly the way that it came: either around the tip of a spike, or out of its inside.
  return !IsFurtherLeft(GetCurve(GetNext(edge)), GetCurve(GetOpposite(edge)), 0);
}

krPointLocator kr2dContourOffsetGraph::CreateLocator() const {
  // Curves that are there an even number of times bound nothing.
  std::vector<krMonotoneCurve> boundary;
  boundary.reserve(curves_.size());
  for (size_t i = 0; i < curves_.size(); ++i) {
    if (counts_[i] % 2 == 1) boundary.push_back(curves_[i]);
  }
  return krPointLocator(std::move(boundary));
}

std::vector<bool> kr2dContourOffsetGraph::FindInnerSides() const {
  ValidateVerticesDegrees();
  std::optional<std::vector<bool>> isInner = RegionMarker(*this).MarkInnerSides();
  return isInner ? *std::move(isInner) : FindInnerSidesByRays();
}

std::vector<bool> kr2dContourOffsetGraph::FindInnerSidesByRays() const {
  const krPointLocator locator = CreateLocator();
  std::vector<bool> isInner(GetHalfEdgeCount());
  for (HalfEdge edge = 0; edge < isInner.size(); edge += 2) {
    const krMonotoneCurve& curve = curves_[edge / 2];
    const Point middle = curve.GetPoint(0.5), way = curve.end - curve.start;
    const Point left = middle + Point(-way.y, way.x) * (tolerance_ / 100 / way.Length());
    isInner[edge] = locator.CountRightRayIntersection(left, 0).crossings % 2 == 1;
    isInner[edge + 1] = isInner[edge] != IsBoundary(edge);
  }
  return isInner;
}

void kr2dContourOffsetGraph::ValidateVerticesDegrees() const {
  std::vector<bool> isOdd(points_.size());
  for (size_t edge = 0; edge < starts_.size(); ++edge) {
    if (counts_[edge / 2] % 2 == 1) isOdd[starts_[edge]] = !isOdd[starts_[edge]];
  }
  if (std::find(isOdd.begin(), isOdd.end(), true) == isOdd.end()) return;
  throw misc::krException(0,
                          L"cadcam::kr2dContourOffsetGraph<double,class misc::krAutoPointer>::"
                          L"ValidateVerticesDegrees: Graph vertex has only out edges or only in edges.");
}

}  // namespace cadcam
