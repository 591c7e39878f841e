#include "cadcam/spatial/crossline.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cadcam/spatial/sideofline.h"

namespace cadcam {

namespace {

using Point = krTPoint3d<double>;
using PlanarPoint = krTPoint2d<double>;

// As seen along a line: the same corner lies at the same place for all triangles that share it.
class View {
 public:
  View(const Point& point, const Point& direction) : direction_(direction), start_(direction.Dot(point)) {
    // Exact for lines along the axes.
    const Point size(std::abs(direction.x), std::abs(direction.y), std::abs(direction.z));
    const Point aside = size.x <= size.y && size.x <= size.z ? Point(1, 0, 0)
                        : size.y <= size.z                   ? Point(0, 1, 0)
                                                             : Point(0, 0, 1);
    right_ = direction.Cross(aside).Normalized();
    up_ = direction.Cross(right_);
    line_ = Project(point);
  }

  bool MayCross(const krTriangleTree::Box& box) const {
    const Point half = (box.max - box.min) * 0.5;
    const PlanarPoint middle = Project((box.min + box.max) * 0.5);
    return std::abs(middle.x - line_.x) <= GetReach(half, right_) &&
           std::abs(middle.y - line_.y) <= GetReach(half, up_);
  }

  std::optional<krLineCrossing> Cross(const krTriangleCorners& triangle) const {
    const PlanarPoint a = Project(triangle.p0), b = Project(triangle.p1), c = Project(triangle.p2);
    const int side = GetSide(a, b);
    if (side == 0 || side != GetSide(b, c) || side != GetSide(c, a)) return {};
    const Point normal = (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0);
    const double heights[] = {direction_.Dot(triangle.p0), direction_.Dot(triangle.p1),
                              direction_.Dot(triangle.p2)};
    const auto [lowest, highest] = std::minmax_element(std::begin(heights), std::end(heights));
    // Along a triangle rounding would lead anywhere.
    const Point onLine = right_ * line_.x + up_ * line_.y;
    const double slope = normal.Dot(direction_), height = normal.Dot(triangle.p0 - onLine) / slope;
    const double within = std::isfinite(height) ? std::clamp(height, *lowest, *highest) : *lowest;
    return krLineCrossing{within - start_, side};
  }

 private:
  static constexpr double kRounding = 1e-9;  // more than boxes at coordinates of metres are rounded by

  PlanarPoint Project(const Point& p) const { return {right_.Dot(p), up_.Dot(p)}; }
  static double GetReach(const Point& half, const Point& along) {
    return std::abs(along.x) * half.x + std::abs(along.y) * half.y + std::abs(along.z) * half.z + kRounding;
  }
  // As if the line stood a bit to the right, and a far smaller bit up: so it meets no edge and no corner.
  int GetSide(const PlanarPoint& a, const PlanarPoint& b) const {
    if (const int side = GetSideOfLine(a, b, line_)) return side;
    if (a.y != b.y) return a.y > b.y ? 1 : -1;
    return (b.x > a.x) - (b.x < a.x);
  }

  Point direction_, right_, up_;
  double start_;
  PlanarPoint line_;
};

}  // namespace

std::vector<krLineCrossing> CrossLine(const krTriangleTree& surfaces, const Point& point,
                                      const Point& direction) {
  const View view(point, direction);
  // Large triangles come in several pieces, whose own corners are rounded.
  std::vector<uint32_t> numbers;
  surfaces.Visit([&](const krTriangleTree::Box& box) { return view.MayCross(box); },
                 [&](uint32_t number, const krTriangleCorners&) {
                   numbers.push_back(number);
                   return false;
                 });
  std::ranges::sort(numbers);
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  std::vector<krLineCrossing> crossings;
  for (const uint32_t number : numbers) {
    if (const auto crossing = view.Cross(surfaces.GetTriangles()[number])) crossings.push_back(*crossing);
  }
  std::ranges::sort(crossings, {}, &krLineCrossing::distance);
  return crossings;
}

bool IsInside(const krTriangleTree& surfaces, const Point& point) {
  if (surfaces.GetBoundingBox().GetSquaredDistance(point) > 0) return false;
  // A closed surface is left as often ahead of the point as behind it.
  for (const Point& direction : {Point(0, 0, 1), Point(1, 0, 0), Point(0, 1, 0)}) {
    int ahead = 0, behind = 0;
    for (const auto& [distance, side] : CrossLine(surfaces, point, direction)) {
      (distance > 0 ? ahead : behind) += side;
    }
    if (ahead == 0 || ahead + behind != 0) return false;
  }
  return true;
}

}  // namespace cadcam
