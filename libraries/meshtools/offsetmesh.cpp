#include "meshtools/offsetmesh.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "cadcam/spatial/krtriangletree.h"
#include "misc/krparallelfor.h"
#include "platform/tpengine/dt/krnearestpoints.h"

namespace meshtools {

namespace {

using Point = IndexedMesh::Point;
using Line = std::vector<uint32_t>;

class MeshOffsetter {
 public:
  MeshOffsetter(const IndexedMesh& source, double distance, double tolerance)
      : source_(source),
        distance_(distance),
        tolerance_(tolerance / 2),  // corners take one half, arcs the other
        twins_(FindTwins(source)),
        corners_(twins_.size(), kNoSide),
        arcs_(twins_.size()) {
    for (size_t i = 0; i < source.triangles.size(); ++i) normals_.push_back(source.GetNormal(i));
  }

  IndexedMesh Run() {
    std::vector<Line> fans;
    for (uint32_t corner = 0; corner < corners_.size(); ++corner) {
      if (corners_[corner] == kNoSide) fans.push_back(AddCorners(corner));
    }
    for (size_t i = 0; i < source_.triangles.size(); ++i)
      result_.triangles.push_back({corners_[3 * i], corners_[3 * i + 1], corners_[3 * i + 2]});
    for (uint32_t side = 0; side < twins_.size(); ++side) {
      if (twins_[side] != kNoSide && side < twins_[side]) AddStrip(side);
    }
    for (const Line& fan : fans) AddCap(fan);
    return std::move(result_);
  }

 private:
  struct Arcs {
    Line start, end;  // round both ends of a side, from its triangle to the other
  };

  static uint32_t GetSideBefore(uint32_t side) { return side % 3 == 0 ? side + 2 : side - 1; }
  const Point& GetPlace(uint32_t corner) const {
    return source_.points[source_.triangles[corner / 3][corner % 3]];
  }
  uint32_t AddPoint(uint32_t corner, const Point& way) {
    ways_.push_back(way);
    return result_.AddPoint(GetPlace(corner) + way * distance_);
  }

  // Places the corners that hang together round a point, and returns them in their order. A full round ends
  // with its first corner.
  Line AddCorners(uint32_t first) {
    uint32_t start = first;
    while (twins_[start] != kNoSide) {
      start = GetNextSide(twins_[start]);
      if (start == first) break;
    }
    Line fan{start};
    for (uint32_t side = GetSideBefore(start); twins_[side] != kNoSide; side = GetSideBefore(fan.back())) {
      fan.push_back(twins_[side]);
      if (fan.back() == start) break;
    }
    Point sum;
    for (const uint32_t corner : fan) sum += normals_[corner / 3];
    const Point middle = sum == Point() ? normals_[start / 3] : sum.Normalized();
    double cosine = 1;
    for (const uint32_t corner : fan) cosine = std::min(cosine, middle.Dot(normals_[corner / 3]));
    if (cosine > 0 && std::abs(distance_) * (1 / cosine - 1) <= tolerance_) {
      const uint32_t point = AddPoint(start, middle / cosine);
      for (const uint32_t corner : fan) corners_[corner] = point;
      return {};
    }
    for (size_t i = 0; i < fan.size(); ++i) {
      if (corners_[fan[i]] != kNoSide) continue;
      const Point& normal = normals_[fan[i] / 3];
      const auto isEqual = [&](uint32_t other) {
        return cadcam::Distance(normals_[other / 3], normal) * std::abs(distance_) <= tolerance_ / 10;
      };
      const auto end = fan.begin() + static_cast<std::ptrdiff_t>(i);
      const auto equal = std::find_if(fan.begin(), end, isEqual);
      corners_[fan[i]] = equal == end ? AddPoint(fan[i], normal) : corners_[*equal];
    }
    return fan;
  }

  Line AddArc(uint32_t corner, uint32_t from, uint32_t to, const Point& normal, const Point& across,
              double angle) {
    if (from == to) return {from};
    Line arc{from};
    const int steps = CountArcSteps(std::abs(distance_), std::abs(angle), tolerance_);
    for (int i = 1; i < steps; ++i) {
      const double part = angle * i / steps;
      arc.push_back(AddPoint(corner, normal * std::cos(part) + across * std::sin(part)));
    }
    arc.push_back(to);
    return arc;
  }

  void AddStrip(uint32_t side) {
    const uint32_t next = GetNextSide(side), twin = twins_[side];
    const Point way = (GetPlace(next) - GetPlace(side)).Normalized();
    const Point &normal = normals_[side / 3], &other = normals_[twin / 3];
    double angle = std::atan2(way.Dot(normal.Cross(other)), normal.Dot(other));
    if (angle < 1e-9 - std::numbers::pi) angle = -angle;  // two sheets back to back have an edge outside
    const Point across = way.Cross(normal);
    Arcs& arcs = arcs_[side];
    arcs.start = AddArc(side, corners_[side], corners_[GetNextSide(twin)], normal, across, angle);
    arcs.end = AddArc(next, corners_[next], corners_[twin], normal, across, angle);
    const Line &a = arcs.start, &b = arcs.end;
    for (size_t i = 0, k = 0; i + 1 < a.size() || k + 1 < b.size();) {
      const bool isAtStart =
          k + 1 == b.size() || (i + 1 < a.size() && (i + 1) * (b.size() - 1) <= (k + 1) * (a.size() - 1));
      AddTriangle(b[k], a[i], isAtStart ? a[i + 1] : b[k + 1]);
      ++(isAtStart ? i : k);
    }
  }

  // The part of a sphere between the arcs round a point.
  void AddCap(const Line& fan) {
    if (fan.size() < 4 || fan.front() != fan.back()) return;
    Line rim;
    for (size_t i = 0; i + 1 < fan.size(); ++i) {
      const uint32_t side = GetSideBefore(fan[i]), twin = twins_[side];
      Line arc = side < twin ? arcs_[side].end : arcs_[twin].start;
      if (side > twin) std::reverse(arc.begin(), arc.end());
      rim.insert(rim.end(), arc.begin(), arc.end() - 1);
    }
    if (rim.size() < 3) return;
    Point sum;
    for (const uint32_t point : rim) sum += ways_[point];
    const Point middle = sum.Length() < 1e-9 ? normals_[fan[0] / 3] : sum.Normalized();
    double widest = 0;
    for (const uint32_t point : rim)
      widest = std::max(widest, std::acos(std::clamp(middle.Dot(ways_[point]), -1.0, 1.0)));
    const int rows = CountArcSteps(std::abs(distance_), widest, tolerance_);
    Line inner(rim.size(), AddPoint(fan[0], middle));
    for (int row = 1; row <= rows; ++row) {
      Line outer = rim;
      for (size_t i = 0; row < rows && i < rim.size(); ++i) {
        const Point way = middle + (ways_[rim[i]] - middle) * (static_cast<double>(row) / rows);
        outer[i] = AddPoint(fan[0], way == Point() ? middle : way.Normalized());
      }
      for (size_t i = 0; i < rim.size(); ++i) {
        const size_t next = (i + 1) % rim.size();
        AddTriangle(inner[i], outer[i], outer[next]);
        AddTriangle(inner[i], outer[next], inner[next]);
      }
      inner = std::move(outer);
    }
  }

  void AddTriangle(uint32_t a, uint32_t b, uint32_t c) {
    if (a != b && b != c && c != a) result_.triangles.push_back({a, b, c});
  }

  const IndexedMesh& source_;
  double distance_, tolerance_;
  std::vector<uint32_t> twins_;
  std::vector<Point> normals_;
  Line corners_;  // the moved point of each corner
  std::vector<Arcs> arcs_;
  IndexedMesh result_;
  std::vector<Point> ways_;  // of unit length, from the source to each point of the result
};

class NearPartRemover {
 public:
  NearPartRemover(IndexedMesh& mesh, const IndexedMesh& source, double limit, double tolerance)
      : mesh_(mesh), limit_(limit), states_(mesh.triangles.size(), State::Unknown) {
    // Between corners that keep the limit, an edge of this length comes nearer by the tolerance at most.
    longest_ = std::sqrt(2 * limit * std::min(tolerance, limit / 2));
    std::vector<cadcam::krTriangleCorners> triangles;
    for (const auto& [a, b, c] : source.triangles)
      triangles.push_back({source.points[a], source.points[b], source.points[c]});
    tree_ = cadcam::krTriangleTree(std::move(triangles));
  }

  bool Run() {
    for (;;) {
      misc::krParallelFor({}, 0, static_cast<int32_t>(states_.size()), [&](int32_t i) {
        if (states_[i] == State::Unknown) states_[i] = Classify(mesh_.triangles[i]);
      });
      EdgeSplits halves;
      for (size_t i = 0; i < states_.size(); ++i) {
        if (states_[i] == State::Mixed) HalveLongestSide(mesh_.triangles[i], halves);
      }
      if (halves.IsEmpty()) break;
      Split(halves);
    }
    CutAtLimit();
    size_t kept = 0;
    for (size_t i = 0; i < states_.size(); ++i) {
      if (states_[i] == State::Near) continue;
      if (states_[i] == State::Mixed &&
          std::ranges::any_of(mesh_.triangles[i], [&](uint32_t p) { return isNear_[p]; }))
        continue;
      mesh_.triangles[kept++] = mesh_.triangles[i];
    }
    const bool isAnyNear = kept < states_.size();
    mesh_.triangles.resize(kept);
    return isAnyNear;
  }

 private:
  enum class State : char { Unknown, Clear, Near, Mixed };

  double GetDistance(const Point& p) const {
    double nearest = 1e308;
    tree_.VisitNearest([&](const auto& box) { return box.GetSquaredDistance(p); }, [&] { return nearest; },
                       [&](uint32_t, const cadcam::krTriangleCorners& piece) {
                         nearest = std::min(
                             nearest, cadcam::SquaredDistance(p, cadcam::ClosestPointOnTriangle3d(piece, p)));
                       });
    return std::sqrt(nearest);
  }

  State Classify(const IndexedMesh::Triangle& triangle) const {
    const cadcam::krTriangleCorners corners{mesh_.points[triangle[0]], mesh_.points[triangle[1]],
                                            mesh_.points[triangle[2]]};
    cadcam::kr3dBoundingBox<double> near;
    for (const Point* p : {&corners.p0, &corners.p1, &corners.p2}) near.Extend(*p);
    near.Inflate(limit_, limit_, limit_);
    const bool isAnyNear =
        tree_.Visit([&](const auto& box) { return DoBoxesOverlap(box, near); },
                    [&](uint32_t, const cadcam::krTriangleCorners& piece) {
                      return dt::GetNearestPoints(corners, piece, limit_).distance < limit_;
                    });
    if (!isAnyNear) return State::Clear;
    const Point middle = (corners.p0 + corners.p1 + corners.p2) / 3;
    const double radius =
        std::max({cadcam::Distance(middle, corners.p0), cadcam::Distance(middle, corners.p1),
                  cadcam::Distance(middle, corners.p2)});
    return GetDistance(middle) + radius < limit_ ? State::Near : State::Mixed;
  }

  void HalveLongestSide(const IndexedMesh::Triangle& triangle, EdgeSplits& halves) {
    const auto getLength = [&](int k) {
      return cadcam::Distance(mesh_.points[triangle[k]], mesh_.points[triangle[(k + 1) % 3]]);
    };
    const int k = std::ranges::max({0, 1, 2}, {}, getLength);
    if (getLength(k) <= longest_) return;
    const uint32_t a = triangle[k], b = triangle[(k + 1) % 3];
    auto& chain = halves(a, b);
    if (chain.empty()) chain = {mesh_.AddPoint((mesh_.points[a] + mesh_.points[b]) / 2)};
  }

  // Pieces of triangles whose state is final keep it.
  void Split(const EdgeSplits& splits) {
    const std::vector<uint32_t> origins = SplitEdges(mesh_, splits);
    std::vector<State> states;
    for (const uint32_t origin : origins)
      states.push_back(states_[origin] == State::Mixed ? State::Unknown : states_[origin]);
    states_ = std::move(states);
  }

  void CutAtLimit() {
    isNear_.resize(mesh_.points.size());
    misc::krParallelFor({}, 0, static_cast<int32_t>(isNear_.size()),
                        [&](int32_t i) { isNear_[i] = GetDistance(mesh_.points[i]) < limit_; });
    EdgeSplits cuts;
    for (size_t i = 0; i < states_.size(); ++i) {
      if (states_[i] != State::Mixed) continue;
      const auto triangle = mesh_.triangles[i];
      for (int k = 0; k < 3; ++k) {
        const uint32_t a = triangle[k], b = triangle[(k + 1) % 3];
        if (isNear_[a] == isNear_[b]) continue;
        auto& chain = cuts(a, b);
        if (chain.empty()) chain = {mesh_.AddPoint(FindLimit(isNear_[a] ? b : a, isNear_[a] ? a : b))};
      }
    }
    isNear_.resize(mesh_.points.size());
    const std::vector<uint32_t> origins = SplitEdges(mesh_, cuts);
    std::vector<State> states;
    for (const uint32_t origin : origins) states.push_back(states_[origin]);
    states_ = std::move(states);
  }

  Point FindLimit(uint32_t farPoint, uint32_t nearPoint) const {
    Point far = mesh_.points[farPoint], near = mesh_.points[nearPoint];
    for (int i = 0; i < 30; ++i) {
      const Point middle = (far + near) / 2;
      (GetDistance(middle) < limit_ ? near : far) = middle;
    }
    return far;
  }

  IndexedMesh& mesh_;
  double limit_, longest_;
  std::vector<State> states_;
  std::vector<char> isNear_;
  cadcam::krTriangleTree tree_;
};

}  // namespace

int CountArcSteps(double radius, double angle, double tolerance) {
  const double widest = 2 * std::acos(std::max(0.0, 1 - tolerance / radius));
  return std::max(1, static_cast<int>(std::ceil(angle / widest)));
}

IndexedMesh OffsetMesh(const IndexedMesh& source, double distance, double tolerance) {
  return distance == 0 ? source : MeshOffsetter(source, distance, tolerance).Run();
}

bool RemoveNearParts(IndexedMesh& mesh, const IndexedMesh& source, double limit, double tolerance) {
  return limit > 0 && NearPartRemover(mesh, source, limit, tolerance).Run();
}

}  // namespace meshtools
