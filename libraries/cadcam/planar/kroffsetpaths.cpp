#include "cadcam/planar/kroffsetpaths.h"

#include <algorithm>
#include <array>
#include <limits>

#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/krparallelfor.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Graph = kr2dContourOffsetGraph;
using HalfEdge = Graph::HalfEdge;
using Piece = kr2dContourGraphOffsetGeometry;
using Turn = krMonotoneCurve::Turn;

// Builds the path along one chain of half-edges.
class PathBuilder {
 public:
  PathBuilder(const Graph& graph, double distance, double tolerance)
      : graph_(graph), distance_(distance), tolerance_(tolerance) {}

  krOffsetPath Build(const std::vector<HalfEdge>& chain, bool isClosed) {
    pieces_.clear();
    if (!isClosed && IsOpenEnd(Graph::GetOpposite(chain.front()))) {
      const Point normal = graph_.GetCurve(chain.front()).GetLeftNormalAtStart();
      AddVertexJoin(graph_.GetStart(chain.front()), -normal, normal);
    }
    bool isNarrowBefore = isClosed && GetJoint(chain.back()) == Joint::Narrow;
    for (const HalfEdge edge : chain) {
      const bool isLast = !isClosed && edge == chain.back();
      const Joint joint = isLast ? Joint::Smooth : GetJoint(edge);
      AddOffsetEdge(edge, {isNarrowBefore ? kNoVertex : graph_.GetStart(edge),
                           joint == Joint::Narrow ? kNoVertex : graph_.GetEnd(edge)});
      const Point normal = graph_.GetCurve(edge).GetLeftNormalAtEnd();
      if (joint == Joint::Round) {
        AddVertexJoin(graph_.GetEnd(edge), normal,
                      graph_.GetCurve(graph_.GetNext(edge)).GetLeftNormalAtStart());
      } else if (isLast && IsOpenEnd(edge)) {
        AddVertexJoin(graph_.GetEnd(edge), normal, -normal);
      }
      isNarrowBefore = joint == Joint::Narrow;
    }
    return {std::move(pieces_), isClosed};
  }

  krOffsetPath BuildCircle(uint32_t vertex) {
    pieces_.clear();
    AddVertexJoin(vertex, {1, 0}, {-1, 0});
    AddVertexJoin(vertex, {-1, 0}, {1, 0});
    return {std::move(pieces_), true};
  }

 private:
  // How the offset goes on at the end of a half-edge: around the vertex, from about the same point, or from
  // another one.
  enum class Joint { Round, Smooth, Narrow };

  Joint GetJoint(HalfEdge edge) const {
    if (graph_.TurnsRightAtEnd(edge)) return Joint::Round;
    const Point from = graph_.GetCurve(edge).GetLeftNormalAtEnd();
    const Point to = graph_.GetCurve(graph_.GetNext(edge)).GetLeftNormalAtStart();
    return from.Dot(to) > 0 ? Joint::Smooth : Joint::Narrow;
  }

  // Whether the curve is the only one at the end of the half-edge.
  bool IsOpenEnd(HalfEdge edge) const { return graph_.GetNext(edge) == Graph::GetOpposite(edge); }

  void AddOffsetEdge(HalfEdge edge, const std::array<uint32_t, 2>& vertices) {
    krMonotoneCurve curve = graph_.GetCurve(edge);
    const Point startNormal = curve.GetLeftNormalAtStart(), endNormal = curve.GetLeftNormalAtEnd();
    if (!curve.IsLine()) {
      curve.radius -= curve.GetSign() * distance_;
      if (curve.radius <= 1e-12) return;
    }
    curve.start += startNormal * distance_;
    curve.end += endNormal * distance_;
    if (curve.start == curve.end) return;
    pieces_.push_back({curve, edge / 2, vertices});
  }

  // An arc around the vertex, clockwise between two unit directions by no more than a half turn. It is cut
  // where it turns back along an axis.
  void AddVertexJoin(uint32_t vertex, const Point& from, const Point& to) {
    const Point center = graph_.GetPoints()[vertex];
    if (Distance(from, to) * distance_ <= tolerance_) return;
    Point at = center + from * distance_;
    const auto goOnTo = [&](const Point& direction) {
      const Point next = center + direction * distance_;
      pieces_.push_back({{at, next, center, distance_, Turn::Clockwise}, kNoIndex, {vertex, vertex}});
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

// Whether boxes come within a distance of each other, which rounds their corners.
bool AreBoxesWithin(const Box& a, const Box& b, double distance) {
  const double dx = std::max({0.0, a.min.x - b.max.x, b.min.x - a.max.x});
  const double dy = std::max({0.0, a.min.y - b.max.y, b.min.y - a.max.y});
  return dx * dx + dy * dy <= distance * distance;
}

}  // namespace

std::vector<krOffsetPath> GetOffsetPaths(const Graph& graph, const std::vector<bool>& halfEdges,
                                         double distance, double tolerance) {
  std::vector<bool> isContinued(halfEdges.size()), isVisited(halfEdges.size());
  for (HalfEdge edge = 0; edge < halfEdges.size(); ++edge) {
    if (halfEdges[edge] && halfEdges[graph.GetNext(edge)]) isContinued[graph.GetNext(edge)] = true;
  }
  std::vector<krOffsetPath> paths;
  PathBuilder builder(graph, distance, tolerance);
  std::vector<HalfEdge> chain;
  // Open chains are followed from their starts; what is left then are loops.
  for (const bool isClosed : {false, true}) {
    for (HalfEdge first = 0; first < halfEdges.size(); ++first) {
      if (!halfEdges[first] || isVisited[first] || isContinued[first] != isClosed) continue;
      chain.clear();
      for (HalfEdge edge = first; halfEdges[edge] && !isVisited[edge]; edge = graph.GetNext(edge)) {
        isVisited[edge] = true;
        chain.push_back(edge);
      }
      // A chain that only goes out and back belongs to a slit on the other side of its contour.
      const bool isDeadEnd = !isClosed && chain.back() == Graph::GetOpposite(chain.front());
      if (!isDeadEnd) paths.push_back(builder.Build(chain, isClosed));
    }
  }
  return paths;
}

krOffsetPath MakePointCircle(const Graph& graph, uint32_t vertex, double distance) {
  return PathBuilder(graph, distance, 0).BuildCircle(vertex);
}

std::vector<std::vector<double>> FindClearPositions(const Graph& graph,
                                                    const std::vector<uint32_t>& loneVertices,
                                                    const std::vector<krOffsetPath>& paths, double distance,
                                                    double scale) {
  std::vector<krMonotoneCurve> obstacles = graph.GetCurves();
  for (const uint32_t vertex : loneVertices)
    obstacles.emplace_back(graph.GetPoints()[vertex], graph.GetPoints()[vertex]);
  std::vector<Box> boxes;
  boxes.reserve(obstacles.size());
  for (const krMonotoneCurve& obstacle : obstacles) boxes.push_back(obstacle.GetBoundingBox());
  const krBoundingBoxesTree tree(boxes);

  // Rounding must neither cut a piece off a curve that it starts at, nor leave anything of two offsets that
  // run on top of each other.
  const double rounding = scale * std::numeric_limits<double>::epsilon() * 3.75;
  const auto isNeighbour = [&](const Piece& piece, size_t obstacle) {
    const auto isEnd = [&](uint32_t vertex) {
      return vertex == piece.vertices[0] || vertex == piece.vertices[1];
    };
    if (obstacle >= graph.GetCurves().size()) return isEnd(loneVertices[obstacle - graph.GetCurves().size()]);
    const auto edge = static_cast<HalfEdge>(2 * obstacle);
    return isEnd(graph.GetStart(edge)) || isEnd(graph.GetEnd(edge));
  };

  std::vector<const Piece*> pieces;
  for (const krOffsetPath& path : paths) {
    for (const Piece& piece : path.pieces) pieces.push_back(&piece);
  }
  std::vector<std::vector<double>> clear(pieces.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(pieces.size()), [&](int32_t i) {
    const Piece& piece = *pieces[static_cast<size_t>(i)];
    std::vector<double> positions{0, 1};
    const Box box = piece.geometry.GetBoundingBox();
    tree.TraverseIf([&](const Box& other) { return AreBoxesWithin(box, other, distance + rounding); },
                    [&](size_t obstacle) {
                      if (obstacle == piece.sourceCurve) return false;
                      const double reach = distance + (isNeighbour(piece, obstacle) ? -rounding : rounding);
                      SubtractStretchesNear(piece.geometry, obstacles[obstacle], reach, positions);
                      return positions.empty();
                    });
    clear[static_cast<size_t>(i)] = std::move(positions);
  });
  return clear;
}

}  // namespace cadcam
