#include "toolpathstrategies/rotary/cylindricalmesh.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/measure/krinfinitelines.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace rotary {
namespace {

using cadcam::krTMesh;
using Point = cadcam::krTPoint3d<double>;
using Triangle = std::array<Point, 3>;

// Three or four corners, counter-clockwise seen from outside.
struct Polygon {
  std::array<Point, 4> corners;
  int count;

  const Point& operator[](int i) const { return corners[i % count]; }
  // The same polygon, begun at another corner.
  Polygon StartAt(int first) const {
    Polygon result = *this;
    for (int i = 0; i < count; ++i) result.corners[i] = (*this)[first + i];
    return result;
  }
};

class Subdivider {
 public:
  explicit Subdivider(const SubdivideSettings& settings)
      : settings_(settings), axis_(settings.axisVector.Normalized()), space_(settings.axisStart, axis_) {}

  void Add(const Triangle& triangle, std::vector<Triangle>& result) {
    const auto& [a, b, c] = triangle;
    if (cadcam::krIntersection::LineIntersectsTriangle(settings_.axisStart, axis_, a, b, c)) {
      result.push_back(triangle);
      return;
    }
    open_.push_back({{a, b, c}, 3});
    while (!open_.empty()) {
      const Polygon polygon = open_.back();
      open_.pop_back();
      if (!IsNearAxis(polygon) || !Split(polygon)) Emit(polygon, result);
    }
  }

 private:
  bool IsNearAxis(const Polygon& polygon) const {
    const double length = settings_.axisVector.Length();
    return std::any_of(polygon.corners.begin(), polygon.corners.begin() + polygon.count, [&](const Point& p) {
      const double position = std::clamp(axis_.Dot(p - settings_.axisStart), 0.0, length);
      return Distance(p, settings_.axisStart + axis_ * position) < settings_.radius;
    });
  }

  // The middle of the arc between two points.
  Point GetMiddle(const Point& p, const Point& q) const {
    const auto a = space_.ToCylindrical(p), b = space_.ToCylindrical(q);
    const double turn = mathdef::NormalizeAngleSigned(b.angle - a.angle);
    return space_.ToCartesian({(a.radius + b.radius) / 2, (a.height + b.height) / 2, a.angle + turn / 2});
  }

  double GetTolerance(const Polygon& polygon) const {
    const Point normal = cadcam::GetFaceNormal(polygon[0], polygon[1], polygon[2]);
    const double length = normal.Length();
    const double across = length > 0 ? std::abs(normal.Dot(axis_)) / length : 0;
    return std::max(settings_.minimumTolerance, 0.1 * settings_.maximumDeviation * across);
  }

  // Whether a triangle in cylindrical coordinates is hardly more than a line. Beside a straight side,
  // triangles get ever thinner, and would be split without end.
  bool IsSliver(const Polygon& polygon, double thickness) const {
    if (polygon.count != 3) return false;
    std::array<Point, 3> flat;
    const auto first = space_.ToCylindrical(polygon[0]);
    for (int i = 0; i < 3; ++i) {
      const auto p = space_.ToCylindrical(polygon[i]);
      flat[i] = {p.radius, p.height, first.radius * mathdef::NormalizeAngleSigned(p.angle - first.angle)};
    }
    const double longest =
        std::max({Distance(flat[0], flat[1]), Distance(flat[1], flat[2]), Distance(flat[2], flat[0])});
    return cadcam::GetFaceNormal(flat[0], flat[1], flat[2]).Length() <= thickness * longest;
  }

  // False if all sides are good.
  bool Split(const Polygon& polygon) {
    const double tolerance = GetTolerance(polygon);
    std::array<bool, 4> marked{};
    int count = 0, first = -1, lastFree = -1;
    bool hasStraightSide = false;
    for (int i = 0; i < polygon.count; ++i) {
      const Point &a = polygon[i], &b = polygon[i + 1];
      const double deviation = Distance((a + b) * 0.5, GetMiddle(a, b));
      marked[i] = tolerance < deviation && deviation < settings_.maximumDeviation;
      count += marked[i];
      hasStraightSide |= deviation >= settings_.maximumDeviation;
      if (marked[i] && first < 0) first = i;
      if (!marked[i]) lastFree = i;
    }
    if (count == 0 || (hasStraightSide && IsSliver(polygon, tolerance))) return false;
    if (polygon.count == 3) {
      SplitTriangle(polygon.StartAt(count == 2 ? lastFree + 1 : first), count);
    } else {
      const bool halves = count == 1 || (count == 2 && marked[(first + 2) % 4]);
      SplitQuad(polygon.StartAt(count < 3 ? first : 0), halves);
    }
    return true;
  }

  void Push(const Point& a, const Point& b, const Point& c) { open_.push_back({{a, b, c}, 3}); }
  void Push(const Point& a, const Point& b, const Point& c, const Point& d) {
    open_.push_back({{a, b, c, d}, 4});
  }

  // The first sides are split.
  void SplitTriangle(const Polygon& q, int sides) {
    const Point m01 = GetMiddle(q[0], q[1]);
    if (sides == 1) {
      Push(q[0], m01, q[2]);
      Push(q[2], m01, q[1]);
      return;
    }
    const Point m12 = GetMiddle(q[1], q[2]);
    Push(q[1], m12, m01);
    if (sides == 2) return Push(q[0], m01, m12, q[2]);
    const Point m20 = GetMiddle(q[2], q[0]);
    Push(q[0], m01, m20);
    Push(q[2], m20, m12);
    Push(m01, m12, m20);
  }

  // In halves through the first side and the one opposite, or in quarters.
  void SplitQuad(const Polygon& q, bool halves) {
    const Point m01 = GetMiddle(q[0], q[1]), m23 = GetMiddle(q[2], q[3]);
    if (halves) {
      Push(q[0], m01, m23, q[3]);
      Push(q[2], m23, m01, q[1]);
      return;
    }
    const Point m12 = GetMiddle(q[1], q[2]), m30 = GetMiddle(q[3], q[0]), center = GetMiddle(m01, m23);
    Push(q[0], m01, center, m30);
    Push(q[1], m12, center, m01);
    Push(q[2], m23, center, m12);
    Push(q[3], m30, center, m23);
  }

  // Quads are cut along the shorter diagonal.
  static void Emit(const Polygon& q, std::vector<Triangle>& result) {
    if (q.count == 3) {
      result.push_back({q[0], q[1], q[2]});
    } else if (SquaredDistance(q[1], q[3]) > SquaredDistance(q[0], q[2])) {
      result.push_back({q[0], q[2], q[3]});
      result.push_back({q[2], q[0], q[1]});
    } else {
      result.push_back({q[0], q[1], q[3]});
      result.push_back({q[3], q[1], q[2]});
    }
  }

  const SubdivideSettings& settings_;
  const Point axis_;
  const cadcam::krTCylCoordSpace<double> space_;
  std::vector<Polygon> open_;
};

}  // namespace

krTMesh<double> SelectTrianglesOutsideCone(const krTMesh<double>& mesh,
                                           const cadcam::krTCylCoordSpace<double>& space,
                                           const kr::Rotary::ConeLayerDefinition::Cone& cone) {
  std::vector<bool> isOutside;
  for (const Point& p : mesh.GetPoints()) {
    const auto [radius, height, angle] = space.ToCylindrical(p);
    isOutside.push_back(radius > cone.GetRadiusAt(height));
  }
  krTMesh<double> selected = mesh;
  selected.ChangeTriangles([&](auto& triangles) {
    std::erase_if(triangles, [&](const cadcam::krTTriangle<double>& triangle) {
      return std::ranges::none_of(triangle.vertices, [&](uint32_t vertex) { return isOutside.at(vertex); });
    });
  });
  return selected;
}

krTMesh<double> SubdivideCylindricalSurface(const krTMesh<double>& mesh, const SubdivideSettings& settings) {
  constexpr size_t kBlock = 4096;
  const size_t count = mesh.GetNumberOfTriangles();
  std::vector<std::vector<Triangle>> blocks((count + kBlock - 1) / kBlock);
  misc::krParallelFor({}, 0, static_cast<int32_t>(blocks.size()), [&](int32_t block) {
    Subdivider subdivider(settings);
    const size_t begin = block * kBlock, end = std::min(begin + kBlock, count);
    for (size_t i = begin; i < end; ++i) {
      subdivider.Add({mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2)},
                     blocks[block]);
    }
  });
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (const std::vector<Triangle>& block : blocks) {
    for (const auto& [a, b, c] : block) {
      const auto first = static_cast<uint32_t>(points.size());
      points.insert(points.end(), {a, b, c});
      triangles.emplace_back(first, first + 1, first + 2, cadcam::GetFaceNormal(a, b, c));
    }
  }
  return krTMesh<double>(std::move(points), std::move(triangles), mesh.GetUnits());
}

}  // namespace rotary
