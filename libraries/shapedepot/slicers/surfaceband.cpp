/*
 * Tells whether a whole line stays within a distance of a set of triangles, and not just its ends.
 * A tree of boxes leaves out triangles that are too far away, and for the others the near part of
 * the line becomes a stretch between 0 and 1. Contains sorts these stretches and looks for a gap,
 * so several triangles can cover the line together.
 */
#include "shapedepot/slicers/surfaceband.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/spatial/visitneartriangles.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTriangleCorners;
using Box = cadcam::kr3dBoundingBox<double>;

// A stretch of a line, as parts of the way from its start to its end.
struct Stretch {
  double start = 0, end = 1;

  bool IsEmpty() const { return !(start <= end); }
  // Leaves where value + part * growth is 0 at most.
  void CutAtZero(double value, double growth) {
    // With value -2 and growth 4 the end moves to 0.5. The start is never below 0 here, so an end
    // of -1 makes the stretch empty.
    if (growth > 0)
      end = std::min(end, -value / growth);
    else if (growth < 0)
      start = std::max(start, -value / growth);
    else if (value > 0)
      end = -1;
  }
  // Leaves where the point from + part * way lies within the radius.
  void CutAtRadius(const Point& from, const Point& way, double radius) {
    // The ends solve a * part * part + 2 * b * part + c = 0. From (-2, 0, 0) with the way (4, 0,
    // 0) and radius 1, a is 16, b is -8 and c is 3, which leaves 0.25 to 0.75.
    const double a = way.SquaredLength(), b = from.Dot(way), c = from.SquaredLength() - radius * radius;
    if (a == 0) {
      if (c > 0) end = -1;
      return;
    }
    const double root = b * b - a * c;
    if (root < 0) {
      end = -1;
      return;
    }
    start = std::max(start, (-b - std::sqrt(root)) / a);
    end = std::min(end, (-b + std::sqrt(root)) / a);
  }
};

// Where a line lies within the distance of a triangle: one stretch, as all such places together are convex.
Stretch FindNearStretch(const Point& from, const Point& way, const Triangle& triangle, double distance) {
  // Starts inside out, so the first stretch added sets both ends, and without one it counts as
  // empty.
  Stretch near{2, -1};
  const auto add = [&](const Stretch& stretch) {
    if (stretch.IsEmpty()) return;
    near.start = std::min(near.start, stretch.start);
    near.end = std::max(near.end, stretch.end);
  };
  const Point corners[] = {triangle.p0, triangle.p1, triangle.p2};
  const Point cross = cadcam::GetFaceNormal(corners[0], corners[1], corners[2]);
  const double area = cross.Length();
  // A triangle without area has no normal, but its edges and corners still count below.
  if (area > 0) {
    const Point normal = cross / area;
    const double height = normal.Dot(from - corners[0]), growth = normal.Dot(way);
    Stretch above;
    above.CutAtZero(height - distance, growth);
    above.CutAtZero(-height - distance, -growth);
    if (above.IsEmpty()) return near;  // not even near its plane
    for (int i = 0; i < 3 && !above.IsEmpty(); ++i) {
      // Points out of the triangle within its plane, so the cut leaves what lies over or under the
      // face.
      const Point out = (corners[(i + 1) % 3] - corners[i]).Cross(normal);
      above.CutAtZero(out.Dot(from - corners[i]), out.Dot(way));
    }
    add(above);
    if (near.start <= 0 && near.end >= 1) return near;
  }
  for (int i = 0; i < 3; ++i) {
    const Point& corner = corners[i];
    Stretch atCorner;
    atCorner.CutAtRadius(from - corner, way, distance);
    add(atCorner);
    const Point edge = corners[(i + 1) % 3] - corner;
    const double length = edge.SquaredLength();
    // The corner has already covered an edge without length, which would make the divisions below
    // fail.
    if (length == 0) continue;
    const double place = (from - corner).Dot(edge) / length, growth = way.Dot(edge) / length;
    Stretch alongEdge;
    alongEdge.CutAtZero(-place, -growth);
    alongEdge.CutAtZero(place - 1, growth);
    alongEdge.CutAtRadius(from - corner - edge * place, way - edge * growth, distance);
    add(alongEdge);
  }
  return near;
}

// Whether a line comes into a box.
bool Meets(const Point& from, const Point& way, const Box& box, double distance) {
  // The box grows by the distance on each side. Its corners then reach a little too far, which
  // costs a closer look but loses no triangle.
  Stretch inside;
  for (int axis = 0; axis < 3; ++axis) {
    inside.CutAtZero(box.min[axis] - distance - from[axis], -way[axis]);
    inside.CutAtZero(from[axis] - box.max[axis] - distance, way[axis]);
  }
  return !inside.IsEmpty();
}

}  // namespace

SurfaceBand::SurfaceBand(std::vector<Triangle> triangles, double distance)
    : triangles_(std::move(triangles)), distance_(distance) {
  std::vector<uint32_t> numbers(triangles_.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  tree_ = {std::move(numbers), [&](uint32_t i) { return dt::GetTriangleBox(triangles_[i]); }};
}

bool SurfaceBand::Contains(const Point& start, const Point& end) const {
  const Point way = end - start;
  std::vector<std::pair<double, double>> stretches;
  const bool isNearOne = tree_.Visit([&](const Box& box) { return Meets(start, way, box, distance_); },
                                     [&](uint32_t i) {
                                       const Stretch near =
                                           FindNearStretch(start, way, triangles_[i], distance_);
                                       if (!near.IsEmpty()) stretches.emplace_back(near.start, near.end);
                                       return near.start <= 0 && near.end >= 1;
                                     });
  if (isNearOne) return true;
  std::ranges::sort(stretches);
  double covered = 0;
  for (const auto& [from, to] : stretches) {
    // Stretches from 0 to 0.4 and from 0.5 to 1 leave a gap, as 0.5 is above 0.4. The 1e-9 is a
    // part of the line's length and forgives rounding where stretches meet. Without stretches
    // covered stays 0, and the answer is false.
    if (from > covered + 1e-9) return false;
    covered = std::max(covered, to);
  }
  return covered >= 1 - 1e-9;
}
