#include "meshtools/removenearparts.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/krnearestpoints.h"
#include "cadcam/spatial/krnearesttree.h"
#include "cadcam/spatial/krtriangletree.h"
#include "cadcam/spatial/visitneartriangles.h"
#include "misc/threads/krparallelfor.h"

namespace meshtools {

namespace {

using Point = IndexedMesh::Point;
using Box = cadcam::kr3dBoundingBox<double>;
using cadcam::krTriangleCorners;

std::vector<krTriangleCorners> GetTriangles(const IndexedMesh& mesh) {
  std::vector<krTriangleCorners> triangles;
  triangles.reserve(mesh.triangles.size());
  for (const auto& [a, b, c] : mesh.triangles)
    triangles.push_back({mesh.points[a], mesh.points[b], mesh.points[c]});
  return triangles;
}

// How far points are from triangles, as exactly as the limits need it: points that have much at the same
// distance, such as those on the axis of a tube, would take long otherwise.
class NearestFinder {
 public:
  struct Result {
    double distance;  // the upper limit where nothing is nearer
    uint32_t triangle;
  };

  // Below the lower limit any triangle will do.
  NearestFinder(const std::vector<krTriangleCorners>& triangles, double lower, double upper)
      : lower_(lower), upper_(upper) {
    std::vector<Box> boxes;
    boxes.reserve(triangles.size());
    for (const krTriangleCorners& triangle : triangles) boxes.push_back(dt::GetTriangleBox(triangle));
    tree_ = cadcam::krNearestTree(boxes);
    triangles_.reserve(triangles.size());
    for (const uint32_t i : tree_.GetOrder()) triangles_.push_back(triangles[i]);
  }

  Result Find(const Point& p) const {
    double nearest = upper_ * upper_;
    uint32_t triangle = 0;
    tree_.Visit(p, nearest, [&](uint32_t i) {
      const double distance = cadcam::SquaredDistance(p, cadcam::ClosestPointOnTriangle3d(triangles_[i], p));
      if (distance < nearest) {
        nearest = distance;
        triangle = i;
      }
      return nearest < lower_ * lower_ ? -1 : nearest;
    });
    return {std::sqrt(nearest), triangle};
  }
  double GetDistance(const Point& p, uint32_t triangle) const {
    return cadcam::Distance(p, cadcam::ClosestPointOnTriangle3d(triangles_[triangle], p));
  }

 private:
  double lower_, upper_;
  cadcam::krNearestTree tree_;
  std::vector<krTriangleCorners> triangles_;  // in the order of the tree
};

// Triangles are kept, dropped, or cut where they cross the limit. Those for which the distances of their
// corners don't tell enough are halved first.
class NearPartRemover {
 public:
  NearPartRemover(IndexedMesh& mesh, const IndexedMesh& source, double distance, double tolerance)
      : mesh_(mesh),
        states_(mesh.triangles.size(), State::Unknown),
        tolerance_(tolerance),
        lowest_(distance - tolerance),
        limit_(distance - 0.75 * tolerance),
        highest_(distance - 0.5 * tolerance),
        tree_(GetTriangles(source)),
        nearest_(tree_.GetTriangles(), limit_, distance - 0.1 * tolerance) {}

  bool Run() {
    while (true) {
      MeasurePoints();
      misc::krParallelForEach({}, states_, [&](State& state, size_t i) {
        if (state == State::Unknown) state = Classify(GetPiece(mesh_.triangles[i]));
      });
      EdgeSplits halves;
      for (size_t i = 0; i < states_.size(); ++i) {
        if (states_[i] == State::Unclear) HalveLongestSide(mesh_.triangles[i], halves);
      }
      if (halves.IsEmpty()) break;
      HalveNeedles(halves);
      Split(halves);
    }
    CutAtLimit();
    return DropNearTriangles();
  }

 private:
  enum class State : char { Unknown, Clear, Near, Crossing, Unclear };
  struct Place {
    Point point;
    NearestFinder::Result nearest;
  };
  using Piece = std::array<Place, 3>;

  Place Measure(const Point& point) const { return {point, nearest_.Find(point)}; }
  // The same where triangles that are near to the corners most often are near enough to the point.
  Place Measure(const Point& point, const Piece& around) const {
    for (const Place& other : around) {
      const double distance = nearest_.GetDistance(point, other.nearest.triangle);
      if (distance < highest_) return {point, {distance, other.nearest.triangle}};
    }
    return Measure(point);
  }
  bool IsNear(const Place& place) const { return place.nearest.distance < limit_; }
  bool IsNear(uint32_t point) const { return IsNear(places_[point]); }

  void MeasurePoints() {
    const size_t known = places_.size();
    places_.resize(mesh_.points.size());
    misc::krParallelFor({}, static_cast<int32_t>(known), static_cast<int32_t>(places_.size()),
                        [&](int32_t i) { places_[i] = Measure(mesh_.points[i]); });
  }

  Piece GetPiece(const IndexedMesh::Triangle& triangle) const {
    return {places_[triangle[0]], places_[triangle[1]], places_[triangle[2]]};
  }
  static double GetSideLength(const Piece& piece, int side) {
    return cadcam::Distance(piece[side].point, piece[(side + 1) % 3].point);
  }
  static int FindLongestSide(const Piece& piece) {
    return std::ranges::max({0, 1, 2}, {}, [&](int side) { return GetSideLength(piece, side); });
  }
  // Whether both halves of a piece are good.
  template <class IsGood>
  static bool CheckHalves(const Piece& piece, int side, const Place& middle, const IsGood& isGood) {
    const Place &a = piece[side], &b = piece[(side + 1) % 3], &c = piece[(side + 2) % 3];
    return isGood(Piece{a, middle, c}) && isGood(Piece{middle, b, c});
  }
  static Point GetMiddle(const Piece& piece, int side) {
    return (piece[side].point + piece[(side + 1) % 3].point) / 2;
  }

  State Classify(const Piece& piece) const {
    const auto count = std::ranges::count_if(piece, [&](const Place& place) { return IsNear(place); });
    if (count == 0) return IsClearBetween(piece) ? State::Clear : State::Unclear;
    if (count == 3) return IsNearBetween(piece) ? State::Near : State::Unclear;
    return IsCrossedStraight(piece, count == 1) ? State::Crossing : State::Unclear;
  }

  // For corners that keep the limit.
  bool IsClearBetween(const Piece& piece) const {
    const int side = FindLongestSide(piece);
    const double length = GetSideLength(piece, side);
    const double nearest =
        std::min({piece[0].nearest.distance, piece[1].nearest.distance, piece[2].nearest.distance});
    // Sides up to this length leave no room for anything to come nearer than the lowest distance.
    const double shortLength = std::sqrt(3 * (nearest * nearest - lowest_ * lowest_));
    if (length <= shortLength) return true;
    const double halves = std::pow(length / shortLength, 2);
    switch (LookAround({piece[0].point, piece[1].point, piece[2].point}, 4 * halves)) {
      case Surroundings::Clear:
        return true;
      case Surroundings::Near:
        return false;
      case Surroundings::Crowded:
        break;
    }
    const Place middle = Measure(GetMiddle(piece, side));
    return !IsNear(middle) &&
           CheckHalves(piece, side, middle, [&](const Piece& half) { return IsClearBetween(half); });
  }

  enum class Surroundings { Clear, Near, Crowded };
  // Whether the source comes nearer to a triangle than the lowest distance; looks at so many pieces only.
  Surroundings LookAround(const krTriangleCorners& triangle, double mostPieces) const {
    Box near = dt::GetTriangleBox(triangle);
    near.Inflate(lowest_, lowest_, lowest_);
    // The source below smooth places touches the lower one of these planes at most. Flat triangles have none.
    const Point cross = (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0);
    const double longest = near.GetDiagonalLength();
    const Point normal = cross.Length() > 1e-9 * longest * longest ? cross.Normalized() : Point();
    const auto isBetweenPlanes = [&](const Box& box) {
      const Point half = (box.max - box.min) / 2;
      const double reach =
          std::abs(normal.x) * half.x + std::abs(normal.y) * half.y + std::abs(normal.z) * half.z;
      return std::abs(normal.Dot(box.min + half - triangle.p0)) - reach < lowest_;
    };
    const auto isBeyond = [&](const krTriangleCorners& other) {
      const double a = normal.Dot(other.p0 - triangle.p0), b = normal.Dot(other.p1 - triangle.p0),
                   c = normal.Dot(other.p2 - triangle.p0);
      return std::min({a, b, c}) >= lowest_ || std::max({a, b, c}) <= -lowest_;
    };
    int count = 0;
    bool isNear = false;
    const bool isStopped =
        tree_.Visit([&](const Box& box) { return DoBoxesOverlap(box, near) && isBetweenPlanes(box); },
                    [&](uint32_t, const krTriangleCorners& other) {
                      if (isBeyond(other)) return false;
                      isNear = dt::GetNearestPoints(triangle, other, lowest_).distance < lowest_;
                      return isNear || ++count > mostPieces;
                    });
    if (isNear) return Surroundings::Near;
    return isStopped ? Surroundings::Crowded : Surroundings::Clear;
  }

  // For corners below the limit. Distances to one triangle are greatest at a corner.
  bool IsNearBetween(const Piece& piece) const {
    const auto isNearToAll = [&](const Place& place) {
      return std::ranges::all_of(piece, [&](const Place& corner) {
        return nearest_.GetDistance(corner.point, place.nearest.triangle) < highest_;
      });
    };
    if (std::ranges::any_of(piece, isNearToAll)) return true;
    const int side = FindLongestSide(piece);
    if (GetSideLength(piece, side) <= tolerance_) return true;
    const Place middle = Measure(GetMiddle(piece, side), piece);
    return middle.nearest.distance < highest_ &&
           CheckHalves(piece, side, middle, [&](const Piece& half) { return IsNearBetween(half); });
  }

  // Whether a straight cut parts near and clear well enough.
  bool IsCrossedStraight(const Piece& piece, bool isOneNear) const {
    const int single = static_cast<int>(
        std::ranges::find_if(piece, [&](const Place& place) { return IsNear(place) == isOneNear; }) -
        piece.begin());
    const Place &a = piece[single], &b = piece[(single + 1) % 3], &c = piece[(single + 2) % 3];
    const Place ab = FindLimit(a, b), ac = FindLimit(a, c);
    const Piece tip{a, ab, ac}, rest[]{{ab, b, c}, {ab, c, ac}};
    return isOneNear ? IsNearBetween(tip) && IsClearBetween(rest[0]) && IsClearBetween(rest[1])
                     : IsClearBetween(tip) && IsNearBetween(rest[0]) && IsNearBetween(rest[1]);
  }

  // The last place that keeps the limit, on the way to the end that doesn't.
  Place FindLimit(const Place& a, const Place& b) const {
    Place far = a, near = b;
    if (IsNear(a)) std::swap(far, near);
    while (true) {
      // Most often only one triangle of the source is in the way.
      Point out = far.point, in = near.point;
      while (cadcam::Distance(out, in) > tolerance_ / 100) {
        const Point middle = (out + in) / 2;
        if (middle == out || middle == in) break;
        (nearest_.GetDistance(middle, near.nearest.triangle) < limit_ ? in : out) = middle;
      }
      const Place place = Measure(out);
      if (!IsNear(place)) return place;
      near = place;
    }
  }

  void HalveLongestSide(const IndexedMesh::Triangle& triangle, EdgeSplits& halves) {
    const int side = FindLongestSide(GetPiece(triangle));
    const uint32_t a = triangle[side], b = triangle[(side + 1) % 3];
    auto& chain = halves(a, b);
    if (chain.empty()) chain = {mesh_.AddPoint((mesh_.points[a] + mesh_.points[b]) / 2)};
  }

  // Needles that only neighbours cut, at a shorter side, would keep their length. Where their pieces are
  // unclear, these would cut the next needle of that length in the same places, without an end.
  void HalveNeedles(EdgeSplits& halves) {
    for (size_t known = 0; known < mesh_.points.size();) {
      known = mesh_.points.size();
      for (size_t i = 0; i < states_.size(); ++i) {
        const auto& [a, b, c] = mesh_.triangles[i];
        if (states_[i] == State::Crossing && (halves.Find(a, b) || halves.Find(b, c) || halves.Find(c, a)) &&
            IsNeedle(GetPiece(mesh_.triangles[i])))
          HalveLongestSide(mesh_.triangles[i], halves);
      }
    }
  }
  bool IsNeedle(const Piece& piece) const {
    const Point cross = (piece[1].point - piece[0].point).Cross(piece[2].point - piece[0].point);
    return cross.Length() < 1e-4 * tolerance_ * GetSideLength(piece, FindLongestSide(piece));
  }

  void Split(const EdgeSplits& splits) {
    const std::vector<uint32_t> origins = SplitEdges(mesh_, splits);
    std::vector<State> states;
    states.reserve(origins.size());
    for (size_t i = 0; i < origins.size(); ++i) {
      const State state = states_[origins[i]];
      const bool isPiece =
          (i > 0 && origins[i - 1] == origins[i]) || (i + 1 < origins.size() && origins[i + 1] == origins[i]);
      states.push_back(isPiece && state != State::Clear && state != State::Near ? State::Unknown : state);
    }
    states_ = std::move(states);
  }

  void CutAtLimit() {
    std::vector<std::pair<uint32_t, uint32_t>> edges;
    for (size_t i = 0; i < states_.size(); ++i) {
      if (states_[i] != State::Crossing) continue;
      for (int k = 0; k < 3; ++k) {
        const auto edge = std::minmax(mesh_.triangles[i][k], mesh_.triangles[i][(k + 1) % 3]);
        if (IsNear(edge.first) != IsNear(edge.second)) edges.push_back(edge);
      }
    }
    std::ranges::sort(edges);
    edges.erase(std::unique(edges.begin(), edges.end()), edges.end());
    const size_t first = mesh_.points.size();
    mesh_.points.resize(first + edges.size());
    misc::krParallelForEach({}, edges, [&](const auto& edge, size_t i) {
      mesh_.points[first + i] = FindLimit(places_[edge.first], places_[edge.second]).point;
    });
    EdgeSplits cuts;
    for (size_t i = 0; i < edges.size(); ++i)
      cuts(edges[i].first, edges[i].second) = {static_cast<uint32_t>(first + i)};
    const std::vector<uint32_t> origins = SplitEdges(mesh_, cuts);
    std::vector<State> states;
    states.reserve(origins.size());
    for (const uint32_t origin : origins) states.push_back(states_[origin]);
    states_ = std::move(states);
  }

  bool DropNearTriangles() {
    size_t kept = 0;
    for (size_t i = 0; i < states_.size(); ++i) {
      const auto& triangle = mesh_.triangles[i];
      // Points that a cut has added keep the limit.
      const auto isNear = [&](uint32_t point) { return point < places_.size() && IsNear(point); };
      if (states_[i] == State::Near ||
          (states_[i] == State::Crossing && std::ranges::any_of(triangle, isNear)))
        continue;
      mesh_.triangles[kept++] = triangle;
    }
    const bool isAnyNear = kept < states_.size();
    mesh_.triangles.resize(kept);
    return isAnyNear;
  }

  IndexedMesh& mesh_;
  std::vector<State> states_;
  std::vector<Place> places_;
  double tolerance_;
  // What stays keeps the lowest distance, and what keeps the highest one stays. Cuts run at the limit.
  double lowest_, limit_, highest_;
  cadcam::krTriangleTree tree_;
  NearestFinder nearest_;
};

}  // namespace

bool RemoveNearParts(IndexedMesh& mesh, const IndexedMesh& source, double distance, double tolerance) {
  return distance > tolerance && NearPartRemover(mesh, source, distance, tolerance).Run();
}

}  // namespace meshtools
