#include "cadcam/offset/kroffsetpaths.h"

#include <algorithm>
#include <array>
#include <limits>
#include <span>

#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Graph = kr2dContourOffsetGraph;
using HalfEdge = Graph::HalfEdge;
using Piece = kr2dContourGraphOffsetGeometry;
using Turn = krMonotoneCurve::Turn;

// A curve in the direction of a half-edge, with its normals.
struct Side {
  Side(const Graph& graph, HalfEdge halfEdge)
      : edge(halfEdge),
        curve(graph.GetCurve(halfEdge)),
        startNormal(curve.GetLeftNormalAtStart()),
        endNormal(curve.IsLine() ? startNormal : curve.GetLeftNormalAtEnd()) {}

  HalfEdge edge;
  krMonotoneCurve curve;
  Point startNormal, endNormal;
};

// Builds the path along one chain of half-edges.
class PathBuilder {
 public:
  PathBuilder(const Graph& graph, double distance, double tolerance)
      : graph_(graph), distance_(distance), tolerance_(tolerance) {}

  krOffsetPath Build(const std::vector<HalfEdge>& chain, bool isClosed) {
    os::ReserveLarge(pieces_, 2 * chain.size());
    const Side first(graph_, chain.front());
    if (!isClosed && IsOpenEnd(Graph::GetOpposite(first.edge))) {
      AddVertexJoin(graph_.GetStart(first.edge), first.edge / 2, -first.startNormal, first.startNormal);
    }
    bool isNarrowBefore = isClosed && GetJoint(Side(graph_, chain.back()), first) == Joint::Narrow;
    Side side = first;
    for (size_t i = 0; i < chain.size(); ++i) {
      const bool isLast = i + 1 == chain.size();
      const Side next = isLast ? first : Side(graph_, chain[i + 1]);
      const Joint joint = isLast && !isClosed ? Joint::Smooth : GetJoint(side, next);
      AddOffsetEdge(side, {isNarrowBefore ? kNoVertex : graph_.GetStart(side.edge),
                           joint == Joint::Narrow ? kNoVertex : graph_.GetEnd(side.edge)});
      if (joint == Joint::Round) {
        AddVertexJoin(graph_.GetEnd(side.edge), side.edge / 2, side.endNormal, next.startNormal);
      } else if (isLast && !isClosed && IsOpenEnd(side.edge)) {
        AddVertexJoin(graph_.GetEnd(side.edge), side.edge / 2, side.endNormal, -side.endNormal);
      }
      isNarrowBefore = joint == Joint::Narrow;
      side = next;
    }
    return {std::move(pieces_), isClosed, kNoVertex};
  }

  krOffsetPath BuildCircle(uint32_t vertex) {
    AddVertexJoin(vertex, 0, {1, 0}, {-1, 0});
    AddVertexJoin(vertex, 0, {-1, 0}, {1, 0});
    return {std::move(pieces_), true, kNoVertex};
  }

 private:
  // How the offset goes on from one side to the next: around the vertex, from about the same point, or from
  // another one.
  enum class Joint { Round, Smooth, Narrow };

  Joint GetJoint(const Side& side, const Side& next) const {
    if (graph_.TurnsRightAtEnd(side.edge, side.endNormal, next.startNormal)) return Joint::Round;
    return side.endNormal.Dot(next.startNormal) > 0 ? Joint::Smooth : Joint::Narrow;
  }

  // Whether the curve is the only one at the end of the half-edge.
  bool IsOpenEnd(HalfEdge edge) const { return graph_.GetNext(edge) == Graph::GetOpposite(edge); }

  void AddOffsetEdge(const Side& side, const std::array<uint32_t, 2>& vertices) {
    krMonotoneCurve curve = side.curve;
    if (!curve.IsLine()) {
      curve.radius -= curve.GetSign() * distance_;
      // Of a smaller circle only rounding is left.
      if (curve.radius <= tolerance_) return;
    }
    curve.start += side.startNormal * distance_;
    curve.end += side.endNormal * distance_;
    if (curve.start != curve.end) pieces_.push_back({curve, side.edge / 2, false, vertices});
  }

  // An arc around the vertex, clockwise between two unit directions by no more than a half turn. It is cut
  // where it turns back along an axis.
  void AddVertexJoin(uint32_t vertex, size_t curve, const Point& from, const Point& to) {
    const Point center = graph_.GetPoints()[vertex];
    if (Distance(from, to) * distance_ <= tolerance_) return;
    Point at = center + from * distance_;
    const auto goOnTo = [&](const Point& direction) {
      const Point next = center + direction * distance_;
      pieces_.push_back({{at, next, center, distance_, Turn::Clockwise}, curve, true, {vertex, vertex}});
      at = next;
    };
    static constexpr Point kAxes[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
    const auto isPassed = [&](const Point& axis) {
      return from.Cross(axis) < 0 && axis.Cross(to) < 0 && Distance(from, axis) * distance_ > tolerance_ &&
             Distance(axis, to) * distance_ > tolerance_;
    };
    for (int i = 0; i < 4; ++i) {
      const Point& axis = kAxes[i];
      if (!isPassed(axis)) continue;
      // Of two axes the one comes first that the other follows clockwise.
      if (isPassed(kAxes[(i + 3) % 4])) continue;
      goOnTo(axis);
      if (isPassed(kAxes[(i + 1) % 4])) goOnTo(kAxes[(i + 1) % 4]);
      break;
    }
    goOnTo(to);
  }

  const Graph& graph_;
  const double distance_, tolerance_;
  std::vector<Piece> pieces_;
};

// Larger blocks spare searches, but their boxes hold more that is of no account.
constexpr size_t kBlockSize = 4;

// Whether boxes come within a distance of each other, which rounds their corners.
bool AreBoxesWithin(const Box& a, const Box& b, double distance) {
  if (!kr2dBoundingBoxesOverlap(a, b, distance)) return false;
  const double dx = std::max(a.min.x - b.max.x, b.min.x - a.max.x);
  const double dy = std::max(a.min.y - b.max.y, b.min.y - a.max.y);
  return dx <= 0 || dy <= 0 || dx * dx + dy * dy <= distance * distance;
}

// Finds out where pieces come too close to the curves and lone vertices of the graph.
class ClearanceFinder {
 public:
  ClearanceFinder(const Graph& graph, const std::vector<uint32_t>& loneVertices, double distance,
                  double scale)
      : distance_(distance),
        rounding_(scale * std::numeric_limits<double>::epsilon() * 3.75),
        graph_(graph),
        loneVertices_(loneVertices),
        lonePoints_(GetPoints(graph, loneVertices)),
        tree_(GetBoxes(graph.GetCurves(), lonePoints_)) {}

  // Neighbouring pieces share the search, unless there is much to find.
  void FindClearPositions(std::span<const Piece> pieces, krChordIntervals* clear) const {
    thread_local std::vector<size_t> near;
    thread_local std::vector<double> positions;
    near.clear();
    Box box;
    for (const Piece& piece : pieces) box.Extend(piece.geometry.GetBoundingBox());
    ForEachNear(box, [&](size_t i) { return near.push_back(i), near.size() > kManyObstacles; });
    const bool areMany = near.size() > kManyObstacles;
    for (const Piece& piece : pieces) {
      positions.assign({0, 1});
      if (areMany) {
        SubtractManyObstacles(piece, near, positions);
      } else {
        SubtractObstacles(piece, near, positions);
      }
      (clear++)->assign(positions.begin(), positions.end());
    }
  }

 private:
  static constexpr size_t kManyObstacles = 64;

  // A curve, or a lone vertex as a line without length.
  struct Obstacle {
    const krMonotoneCurve& curve;
    uint32_t start, end;
  };

  static std::vector<krMonotoneCurve> GetPoints(const Graph& graph, const std::vector<uint32_t>& vertices) {
    std::vector<krMonotoneCurve> points;
    for (const uint32_t vertex : vertices) {
      points.emplace_back(graph.GetPoints()[vertex], graph.GetPoints()[vertex]);
    }
    return points;
  }
  static std::vector<Box> GetBoxes(const std::vector<krMonotoneCurve>& curves,
                                   const std::vector<krMonotoneCurve>& points) {
    std::vector<Box> boxes;
    os::ReserveLarge(boxes, curves.size() + points.size());
    for (const krMonotoneCurve& curve : curves) boxes.push_back(curve.GetBoundingBox());
    for (const krMonotoneCurve& point : points) boxes.push_back(point.GetBoundingBox());
    return boxes;
  }

  Obstacle GetObstacle(size_t i) const {
    const size_t curveCount = graph_.GetCurves().size();
    if (i >= curveCount) {
      return {lonePoints_[i - curveCount], loneVertices_[i - curveCount], loneVertices_[i - curveCount]};
    }
    const auto edge = static_cast<HalfEdge>(2 * i);
    return {graph_.GetCurves()[i], graph_.GetStart(edge), graph_.GetEnd(edge)};
  }

  template <class Visit>
  void ForEachNear(const Box& box, const Visit& visit) const {
    const double reach = distance_ + rounding_;
    tree_.TraverseIf([&](const Box& other) { return AreBoxesWithin(box, other, reach); }, visit);
  }

  void SubtractObstacles(const Piece& piece, const std::vector<size_t>& near,
                         std::vector<double>& positions) const {
    const Box box = piece.geometry.GetBoundingBox();
    for (const size_t i : near) {
      if (!kr2dBoundingBoxesOverlap(box, tree_.GetBox(i), distance_ + rounding_)) continue;
      SubtractObstacle(piece, i, positions);
      if (positions.empty()) return;
    }
  }

  // Where the distance is much larger than the curves, most pieces lie too close to some curve all along, and
  // the boxes of many others are near. Their distances from the middle of the piece sort that out.
  void SubtractManyObstacles(const Piece& piece, std::vector<size_t>& near,
                             std::vector<double>& positions) const {
    const Point middle = piece.geometry.GetPoint(0.5);
    const double half =
        std::max(Distance(middle, piece.geometry.start), Distance(middle, piece.geometry.end));
    const double sure = std::max(0.0, distance_ - rounding_ - half), possible = distance_ + rounding_ + half;
    near.clear();
    bool isClear = true;
    tree_.TraverseIf([&](const Box& box) { return AreBoxesWithin(Box(middle, middle), box, possible); },
                     [&](size_t i) {
                       const double distance = GetObstacle(i).curve.GetSquaredDistance(middle);
                       if (distance < possible * possible) near.push_back(i);
                       isClear = distance >= sure * sure;
                       return !isClear;
                     });
    if (isClear) {
      SubtractObstacles(piece, near, positions);
    } else {
      positions.clear();
    }
  }

  // Rounding must neither cut a piece off a curve that it starts at, nor leave anything of two offsets that
  // run on top of each other.
  void SubtractObstacle(const Piece& piece, size_t i, std::vector<double>& positions) const {
    if (i == piece.curve && !piece.isJoin) return;
    const Obstacle obstacle = GetObstacle(i);
    const auto isEnd = [&](uint32_t vertex) {
      return vertex == piece.vertices[0] || vertex == piece.vertices[1];
    };
    const bool isNeighbour = isEnd(obstacle.start) || isEnd(obstacle.end);
    // A join lies behind the ends of the lines that it joins.
    if (isNeighbour && piece.isJoin && obstacle.curve.IsLine()) return;
    const double reach = distance_ + (isNeighbour ? -rounding_ : rounding_);
    if (piece.geometry.IsCarrierAwayFrom(obstacle.curve, reach)) return;
    SubtractStretchesNear(piece.geometry, obstacle.curve, reach, positions);
  }

  const double distance_, rounding_;
  const Graph& graph_;
  const std::vector<uint32_t>& loneVertices_;
  const std::vector<krMonotoneCurve> lonePoints_;
  const krBoundingBoxesTree tree_;
};

}  // namespace

std::vector<krOffsetPath> GetOffsetPaths(const Graph& graph, const std::vector<bool>& halfEdges,
                                         double distance, double tolerance) {
  constexpr uint32_t kNoChain = 0;
  std::vector<bool> isContinued(halfEdges.size());
  for (HalfEdge edge = 0; edge < halfEdges.size(); ++edge) {
    if (halfEdges[edge] && halfEdges[graph.GetNext(edge)]) isContinued[graph.GetNext(edge)] = true;
  }
  std::vector<krOffsetPath> paths;
  PathBuilder builder(graph, distance, tolerance);
  std::vector<HalfEdge> chain;
  std::vector<uint32_t> chainNumbers(halfEdges.size(), kNoChain);
  uint32_t number = kNoChain;
  // Open chains are followed from their starts; what is left then are loops.
  for (const bool isClosed : {false, true}) {
    for (HalfEdge first = 0; first < halfEdges.size(); ++first) {
      if (!halfEdges[first] || chainNumbers[first] != kNoChain || isContinued[first] != isClosed) continue;
      chain.clear();
      ++number;
      for (HalfEdge edge = first; halfEdges[edge] && chainNumbers[edge] == kNoChain;
           edge = graph.GetNext(edge)) {
        chainNumbers[edge] = number;
        chain.push_back(edge);
      }
      const bool isFlat = std::all_of(chain.begin(), chain.end(), [&](HalfEdge edge) {
        return chainNumbers[Graph::GetOpposite(edge)] == number;
      });
      // An open chain that comes back all the way belongs to slits on the other side of a contour.
      if (isFlat && !isClosed) continue;
      paths.push_back(builder.Build(chain, isClosed));
      if (isFlat) paths.back().flatLoopVertex = graph.GetStart(first);
    }
  }
  return paths;
}

krOffsetPath MakePointCircle(const Graph& graph, uint32_t vertex, double distance) {
  return PathBuilder(graph, distance, 0).BuildCircle(vertex);
}

std::vector<krChordIntervals> FindClearPositions(const Graph& graph,
                                                 const std::vector<uint32_t>& loneVertices,
                                                 const std::vector<krOffsetPath>& paths, double distance,
                                                 double scale) {
  const ClearanceFinder finder(graph, loneVertices, distance, scale);
  struct Block {
    std::span<const Piece> pieces;
    size_t first;
  };
  std::vector<Block> blocks;
  size_t count = 0;
  for (const krOffsetPath& path : paths) {
    for (size_t i = 0; i < path.pieces.size(); i += kBlockSize) {
      const std::span<const Piece> rest = std::span(path.pieces).subspan(i);
      blocks.push_back({rest.first(std::min(rest.size(), kBlockSize)), count + i});
    }
    count += path.pieces.size();
  }
  std::vector<krChordIntervals> clear(count);
  misc::krParallelForEach({.enabled = count >= kParallelCount}, blocks, [&](const Block& block) {
    finder.FindClearPositions(block.pieces, &clear[block.first]);
  });
  return clear;
}

}  // namespace cadcam
