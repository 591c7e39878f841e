// The solids of a mill, and how deep they reach into surfaces.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/spatial/krbinaryspatialtree.h"
#include "trials/randomjob.h"

namespace trials {

struct Pose {
  Point tip, axis;
};

// A cone's stump about the axis, with a ball rolled round it, or a barrel.
struct Body {
  double low, high, lowRadius, highRadius, round = 0;
  double profile = 0, widest = 0;  // the radius of a barrel's side, and the height of its centre

  struct Value {
    double distance;       // from the surface, negative within
    PlanePoint direction;  // in which it grows
  };
  Value GetValue(double r, double h) const {
    if (profile > 0) return GetValueOfBarrel(r, h);
    const PlanePoint side(highRadius - lowRadius, high - low), p(r - lowRadius, h - low);
    const double length = side.Length(), across = (p.x * side.y - p.y * side.x) / length;
    if (h >= low && h <= high && across <= 0) {
      Value value{across, {side.y / length, -side.x / length}};
      if (low - h > value.distance) value = {low - h, {0, -1}};
      if (h - high > value.distance) value = {h - high, {0, 1}};
      value.distance -= round;
      return value;
    }
    PlanePoint nearest;
    double squared = 1e308;
    const auto look = [&](const PlanePoint& a, const PlanePoint& b) {
      const PlanePoint line = b - a, to = PlanePoint(r, h) - a;
      const PlanePoint way =
          to - line * std::clamp(to.Dot(line) / std::max(line.SquaredLength(), 1e-12), 0.0, 1.0);
      if (way.SquaredLength() < squared) {
        squared = way.SquaredLength();
        nearest = way;
      }
    };
    look({0, low}, {lowRadius, low});
    look({lowRadius, low}, {highRadius, high});
    look({highRadius, high}, {0, high});
    const double distance = std::sqrt(squared);
    return {distance - round, distance > 1e-12 ? nearest / distance : PlanePoint(0, 0)};
  }
  // The ball at its tip touches the side, and the flutes end level.
  Value GetValueOfBarrel(double r, double h) const {
    const PlanePoint center(highRadius - profile, widest), tip(0, round), p(r, h);
    const PlanePoint down = tip - center, way = p - center;
    const bool isAtTip = way.x * down.y - way.y * down.x > 0;
    const PlanePoint out = isAtTip ? p - tip : way;
    const double length = std::max(out.Length(), 1e-12);
    const Value side{length - (isAtTip ? round : profile), out / length};
    return h - high > side.distance ? Value{h - high, {0, 1}} : side;
  }
  double GetDistance(double r, double h) const { return GetValue(r, h).distance; }
  double GetDistance(const Pose& pose, const Point& p) const {
    const Point way = p - pose.tip;
    const double h = way.Dot(pose.axis);
    return GetDistance(std::sqrt(std::max(0.0, way.SquaredLength() - h * h)), h);
  }
};

struct Tool {
  explicit Tool(const Mill& mill) {
    const double slope = std::tan(mill.taper * std::numbers::pi / 180), c = mill.corner;
    const double foot = mill.radius - c;  // the side touches the corner's circle
    cutter = {c, mill.flute - c, foot, foot + (mill.flute - 2 * c) * slope, c};
    if (mill.profile > 0)
      cutter = {c, mill.flute, mill.GetArcRadius(), mill.GetArcRadius(), c, mill.profile, mill.GetWidest()};
    const auto getRadius = [&](double height) {
      // A barrel's shank is as thick as its flutes end.
      if (mill.profile > 0)
        return mill.GetArcRadius() - mill.profile +
               std::sqrt(mill.profile * mill.profile -
                         std::pow(std::min(height, mill.flute) - mill.GetWidest(), 2));
      return foot + (height - c) * slope + c * std::hypot(1.0, slope);
    };
    const double upper = mill.flute - std::max(c, 0.1 * mill.radius);
    upperFlutes = {upper, mill.flute, getRadius(upper), getRadius(mill.flute)};
    shank = {mill.flute, mill.shank, getRadius(mill.flute), getRadius(mill.shank)};
    holder = {mill.shank, mill.shank + mill.holderLength, mill.holderRadius, mill.holderRadius};
  }
  Body cutter{}, shank{}, holder{};
  Body upperFlutes{};  // the cutter is round at its upper end, too, and flutes aren't
};

class Surface {
 public:
  explicit Surface(const std::map<int, const Mesh*>& meshes) {
    for (const auto& [number, mesh] : meshes) {
      for (uint32_t i = 0; i < mesh->GetNumberOfTriangles(); ++i)
        Add({mesh->GetTrianglePoint(i, 0), mesh->GetTrianglePoint(i, 1), mesh->GetTrianglePoint(i, 2)});
    }
    std::vector<uint32_t> items(triangles_.size());
    for (uint32_t i = 0; i < items.size(); ++i) items[i] = i;
    tree_ = {std::move(items), [&](uint32_t i) {
               Box box;
               for (const Point& p : triangles_[i]) box.Extend(p);
               return box;
             }};
  }

  // How deep the deepest place of the surface lies in the body. Less than the given depth doesn't count.
  double GetDepth(const Pose& pose, const Body& body, double deepest) const {
    return GetDepth(pose, body, deepest, 1e308);
  }
  bool IsDeeper(const Pose& pose, const Body& body, double depth) const {
    return GetDepth(pose, body, depth, depth) > depth;
  }

 private:
  using Box = cadcam::kr3dBoundingBox<double>;
  using Triangle = std::array<Point, 3>;

  // Looks no further once a place is deeper than enough.
  double GetDepth(const Pose& pose, const Body& body, double deepest, double enough) const {
    const double reach = std::max(body.lowRadius, body.highRadius) + body.round;
    const auto isWanted = [&](const Box& box) {
      const Point way = (box.min + box.max) * 0.5 - pose.tip;
      const double radius = box.GetDiagonalLength() / 2 - deepest, h = way.Dot(pose.axis);
      if (h < body.low - body.round - radius || h > body.high + body.round + radius) return false;
      return way.SquaredLength() - h * h < (reach + radius) * (reach + radius) &&
             body.GetDistance(std::sqrt(std::max(0.0, way.SquaredLength() - h * h)), h) < radius;
    };
    tree_.Visit(isWanted, [&](uint32_t i) {
      Refine(pose, body, triangles_[i], deepest, enough);
      return deepest > enough;
    });
    return deepest;
  }

  // Across the longest side: the facets of CAD systems may be long and thin.
  static std::array<Triangle, 2> Halve(const Triangle& triangle) {
    size_t longest = 0;
    const auto get = [&](size_t i) { return triangle[(longest + i) % 3]; };
    for (size_t i = 1; i < 3; ++i) {
      if (cadcam::SquaredDistance(triangle[i], triangle[(i + 1) % 3]) >
          cadcam::SquaredDistance(get(0), get(1)))
        longest = i;
    }
    const Point half = (get(0) + get(1)) / 2;
    return {{{get(0), half, get(2)}, {half, get(1), get(2)}}};
  }

  // Long ones have boxes that nearly all of the mill's poses touch.
  void Add(const Triangle& triangle) {
    constexpr double kLongest = 5;
    Box box;
    for (const Point& p : triangle) box.Extend(p);
    if (box.GetDiagonalLength() <= kLongest) {
      triangles_.push_back(triangle);
    } else {
      for (const Triangle& half : Halve(triangle)) Add(half);
    }
  }

  // Mills are convex: from its middle on, no place of the triangle is deeper than the depth's slope says.
  static void Refine(const Pose& pose, const Body& body, const Triangle& triangle, double& deepest,
                     double enough) {
    const auto& [a, b, c] = triangle;
    const Point middle = (a + b + c) / 3, way = middle - pose.tip;
    const double h = way.Dot(pose.axis);
    const Point out = way - pose.axis * h;
    const double r = out.Length();
    const Body::Value value = body.GetValue(r, h);
    const Point slope =
        pose.axis * value.direction.y + (r > 1e-12 ? out * (value.direction.x / r) : Point(0, 0, 0));
    const double depth = -value.distance;
    const double most =
        depth - std::min({slope.Dot(a - middle), slope.Dot(b - middle), slope.Dot(c - middle)});
    if (most <= deepest || deepest > enough) return;
    deepest = std::max(deepest, depth);
    if (most < deepest + 1e-4 || std::max((a - middle).SquaredLength(), (b - middle).SquaredLength()) < 1e-4)
      return;
    for (const Triangle& half : Halve(triangle)) Refine(pose, body, half, deepest, enough);
  }

  std::vector<Triangle> triangles_;
  cadcam::krBinarySpatialTree<uint32_t, Box> tree_;
};

}  // namespace trials
