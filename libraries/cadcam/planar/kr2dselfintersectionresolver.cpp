#include "cadcam/planar/kr2dselfintersectionresolver.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>
#include <tuple>

#include "cadcam/measure/krinfinitelines.h"
#include "cadcam/measure/krsegmentintersection.h"
#include "cadcam/planar/krsplitgeometries.h"
#include "cadcam/planar/removefoldbacks.h"
#include "cadcam/spatial/krboundingboxestree.h"

namespace cadcam::kr2dSelfintersectionResolver {
namespace {

using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using PolyLines = std::vector<PolyLine>;

constexpr double kMergeDistance = 1e-8;

[[noreturn]] void Throw(const wchar_t* text) {
  throw misc::krException(0, L"cadcam::kr2dSelfintersectionResolver::" + misc::krstring(text));
}

// Without spikes and without polylines that have no area.
PolyLines PrepareInput(const PolyLines& polylines) {
  PolyLines prepared;
  for (const PolyLine& polyline : polylines) {
    if (!polyline.IsClosed()) Throw(L"PrepareInput: Can't process open polyLine.");
    const std::vector<Point>& points = polyline.GetPoints();
    // Beyond 1e150 or so lengths are infinite.
    if (!std::ranges::all_of(points, [](const Point& p) { return std::isfinite(p.SquaredLength()); }))
      Throw(L"PrepareInput: A point is not finite or too far away.");
    PolyLine kept;
    for (const size_t i : RemoveFoldBacks(std::span(points).first(points.size() - 1), kMergeDistance)) {
      kept.AddPoint(points[i]);
    }
    if (kept.GetPoints().empty()) continue;
    kept.Close();
    prepared.push_back(std::move(kept));
  }
  return prepared;
}

// How far the way from a over b to c turns to the right, from -2 for the sharpest left turn to 2.
double GetTurn(const Point& a, const Point& b, const Point& c) {
  const Point w = c - b, u = a == b ? Point(1, 0) : b - a;
  const double scale = u.Length() * w.Length(), cosine = u.Dot(w) / scale;
  return u.Cross(w) / scale >= -1e-8 ? cosine - 1 : 1 - cosine;
}

// The segments of all polylines, cut where they meet.
class Graph {
 public:
  explicit Graph(const PolyLines& polylines) {
    std::vector<krLineOrArc> lines;
    for (const PolyLine& polyline : polylines) {
      for (auto line = polyline.GetLinesBegin(); line != polyline.GetLinesEnd(); ++line) {
        lines.emplace_back(*line);
      }
    }
    const krSplitGeometries::krSplitResult split = krSplitGeometries::SplitGeometries(lines, kMergeDistance);
    for (const Point& p : split.points) vertices_.push_back({p, {}});
    for (const kr2dGeometryWithIndex& piece : split.pieces) AddEdge(piece.start, piece.end);
  }

  // Whether some vertex is passed more than once.
  bool NeedsResolving() const {
    return std::any_of(vertices_.begin(), vertices_.end(), [](const Vertex& vertex) {
      size_t ends = 0;
      for (const auto& [neighbour, count] : vertex.edges) ends += count;
      return ends > 2;
    });
  }

  // Takes the edges out, loop by loop. Each starts at the leftmost vertex and keeps to the right, so that it
  // goes round the outside and touches itself instead of crossing.
  PolyLines TakeLoops() {
    std::vector<size_t> order(vertices_.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    std::stable_sort(order.begin(), order.end(),
                     [&](size_t a, size_t b) { return vertices_[a].point.x < vertices_[b].point.x; });
    PolyLines loops;
    for (const size_t start : order) {
      while (!vertices_[start].edges.empty()) {
        PolyLine loop = TakeLoop(start);
        const size_t count = loop.GetPoints().size();
        if (count >= 3 && loop.IsClosed()) {
          loops.push_back(std::move(loop));
        } else if (count >= 3) {
          Throw(L"ResolveToTouching: Can't resolve to touching polylines.");
        }
      }
    }
    return loops;
  }

 private:
  struct Vertex {
    Point point;
    std::map<size_t, size_t> edges;  // how often a stretch leads to each neighbour
  };

  void AddEdge(size_t a, size_t b) {
    ++vertices_[a].edges[b];
    ++vertices_[b].edges[a];
  }

  void RemoveEdge(size_t a, size_t b) {
    for (const auto& [from, to] : {std::pair(a, b), std::pair(b, a)}) {
      const auto edge = vertices_[from].edges.find(to);
      if (--edge->second == 0) vertices_[from].edges.erase(edge);
    }
  }

  // Ends where it started, or open at a dead end.
  PolyLine TakeLoop(size_t start) {
    PolyLine loop{vertices_[start].point};
    size_t previous = start, current = start;
    do {
      if (vertices_[current].edges.empty()) return loop;
      const size_t next = FindNext(previous, current);
      RemoveEdge(current, next);
      loop.GetPoints().push_back(vertices_[next].point);
      previous = std::exchange(current, next);
    } while (current != start);
    return loop;
  }

  // The sharpest turn to the right, but back only where there is no other way.
  size_t FindNext(size_t previous, size_t current) const {
    const auto& edges = vertices_[current].edges;
    size_t best = edges.begin()->first;
    double bestTurn = -std::numeric_limits<double>::infinity();
    for (const auto& [next, count] : edges) {
      if (next == previous) continue;
      const double turn = GetTurn(vertices_[previous].point, vertices_[current].point, vertices_[next].point);
      if (turn > bestTurn) {
        best = next;
        bestTurn = turn;
      }
    }
    return best;
  }

  std::vector<Vertex> vertices_;
};

// Pulls the corners apart in which loops touch.
class CornerShifter {
 public:
  explicit CornerShifter(PolyLines& polylines) : polylines_(polylines), original_(polylines) {
    std::vector<kr2dBoundingBox<double>> boxes;
    for (size_t i = 0; i < polylines.size(); ++i) {
      const std::vector<Point>& points = polylines[i].GetPoints();
      for (size_t k = 0; k < points.size(); ++k) {
        corners_.emplace(points[k], i, k);
        if (k == 0) continue;
        segments_.emplace_back(i, k - 1);
        boxes.emplace_back().SetFromCorners(points[k - 1], points[k]);
      }
    }
    tree_ = krBoundingBoxesTree(boxes);
  }

  // False when some corners have no room.
  bool Run(double shift) {
    for (size_t i = 0; i < polylines_.size(); ++i) {
      for (size_t k = 0; k < polylines_[i].GetPoints().size(); ++k) {
        if (!FreeCorner({i, k}, shift)) return false;
      }
    }
    return true;
  }

 private:
  struct Corner {
    size_t polyline, point;
  };

  Point& At(const Corner& c) { return polylines_[c.polyline].GetPoints()[c.point]; }

  bool FreeCorner(const Corner& corner, double shift) {
    for (Corner other = corner;;) {
      const Point p = At(corner);
      const auto next = corners_.upper_bound({p, other.polyline, other.point});
      if (next == corners_.end() || std::get<0>(*next) != p) return true;
      other = {std::get<1>(*next), std::get<2>(*next)};
      // The start of a loop is its end too.
      if (corner.point == 0 && other.polyline == corner.polyline) continue;
      if (!PullApart(corner, other, shift)) return false;
    }
  }

  bool PullApart(const Corner& a, const Corner& b, double shift) {
    const Point before = At(b);
    for (; std::abs(shift) > 1e-12; shift /= 2) {
      const bool isShifted = TryShift(a, shift);
      if (!TryShift(b, shift) && !isShifted) continue;
      // Loops that run along each other move the same way.
      if (At(a) == At(b)) Move(b, before);
      return true;
    }
    return false;
  }

  bool TryShift(const Corner& corner, double shift) {
    const Point before = At(corner);
    for (const auto& [toPrevious, toNext] : {std::pair(1, 1), std::pair(2, 1), std::pair(1, 2)}) {
      if (Shift(corner, shift, toPrevious, toNext)) return true;
      Move(corner, before);
    }
    return false;
  }

  // Moves the corner between its two sides. False when something is in the way.
  bool Shift(const Corner& corner, double shift, double toPrevious, double toNext) {
    const std::vector<Point>& points = polylines_[corner.polyline].GetPoints();
    const size_t last = points.size() - 1;
    const bool isSeam = corner.point == 0 || corner.point == last;
    const Point previous = points[isSeam ? last - 1 : corner.point - 1];
    const Point next = points[isSeam ? 1 : corner.point + 1];
    const Point from = At(corner);
    const Point a = (previous - from).Normalized(), b = (next - from).Normalized();
    const bool isStraight = (a + b).SquaredLength() <= 1e-16;
    const Point direction = isStraight ? Point(b.y, -b.x) : (a * toPrevious + b * toNext).Normalized();
    const Point to = from + direction * shift;
    if (PassesOwnSide(Line(to, from), corner.polyline)) return false;
    Move(corner, to);
    return !CrossesSomething(Line(previous, to)) && !CrossesSomething(Line(to, next));
  }

  void Move(const Corner& corner, const Point& to) {
    std::vector<Point>& points = polylines_[corner.polyline].GetPoints();
    const size_t last = points.size() - 1;
    const bool isSeam = corner.point == 0 || corner.point == last;
    for (const size_t k : {corner.point, isSeam ? last - corner.point : corner.point}) {
      corners_.erase({points[k], corner.polyline, k});
      points[k] = to;
      corners_.emplace(to, corner.polyline, k);
    }
    reach_ = std::max(reach_, Distance(to, original_[corner.polyline].GetPoints()[corner.point]));
  }

  static bool IsInner(double t) { return t > 1e-12 && t < 1 - 1e-12; }

  bool PassesOwnSide(const Line& move, size_t polyline) const {
    return FindSegment(move, [&](const Line& side, size_t owner) {
      if (owner != polyline || !krIntersection::LinesIntersect(move, side)) return false;
      return IsInner(krIntersection::GetSegmentParameter(move.GetStartPoint(), move.GetEndPoint(),
                                                         side.GetStartPoint(), side.GetEndPoint()));
    });
  }
  bool CrossesSomething(const Line& line) const {
    return FindSegment(line, [&](const Line& side, size_t) {
      double onLine, onSide;
      return krIntersection::GetLinesIntersectionParameters(line, side, onLine, onSide) && IsInner(onLine) &&
             IsInner(onSide);
    });
  }

  // Whether the test is true for some segment near the line.
  template <class Test>
  bool FindSegment(const Line& line, const Test& test) const {
    bool found = false;
    tree_.Traverse(line.GetBoundingBox().Inflate(reach_), [&](size_t i) {
      const auto [polyline, point] = segments_[i];
      const std::vector<Point>& points = polylines_[polyline].GetPoints();
      return found = test(Line(points[point], points[point + 1]), polyline);
    });
    return found;
  }

  PolyLines& polylines_;
  const PolyLines original_;
  std::set<std::tuple<Point, size_t, size_t>> corners_;  // where they are now, with polyline and point
  std::vector<std::pair<size_t, size_t>> segments_;      // of the tree: polyline and first point
  krBoundingBoxesTree tree_{{}};                         // of the original segments
  double reach_ = 0;                                     // the longest way that a corner has moved
};

}  // namespace

PolyLines Resolve(const PolyLines& polylines, double shift) {
  PolyLines resolved = PrepareInput(polylines);
  Graph graph(resolved);
  if (graph.NeedsResolving()) resolved = graph.TakeLoops();
  if (shift != 0 && !CornerShifter(resolved).Run(shift)) Throw(L"Resolve: Cannot shift touching points");
  return resolved;
}

}  // namespace cadcam::kr2dSelfintersectionResolver
