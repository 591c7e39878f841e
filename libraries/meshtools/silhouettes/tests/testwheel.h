// Generated impellers whose profiles are known formulas.
#pragma once

#include <cmath>
#include <functional>
#include <numbers>

#include "meshtools/krmeshes.h"

namespace meshtools::test {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;  // radius and height

// A mesh over a grid of points. Row by row it looks to the left of the direction in which columns grow. A
// ring's last column is joined to its first.
inline krMeshPointer MakeGrid(uint32_t rows, uint32_t columns, bool isRing,
                              const std::function<Point(uint32_t row, uint32_t column)>& getPoint) {
  std::vector<Point> points;
  for (uint32_t i = 0; i < rows; ++i) {
    for (uint32_t j = 0; j < columns; ++j) points.push_back(getPoint(i, j));
  }
  std::vector<cadcam::krTTriangle<double>> triangles;
  const auto add = [&](uint32_t a, uint32_t b, uint32_t c) {
    triangles.emplace_back(a, b, c, cadcam::GetFaceNormal(points[a], points[b], points[c]));
  };
  for (uint32_t i = 0; i + 1 < rows; ++i) {
    for (uint32_t j = 0; j + 1 < columns + isRing; ++j) {
      const uint32_t a = i * columns + j, b = i * columns + (j + 1) % columns;
      add(a, b, b + columns);
      add(a, b + columns, a + columns);
    }
  }
  return krMeshPointer(
      new cadcam::krTMesh<double>(std::move(points), std::move(triangles), measures::krUnitsFactory::Metric));
}

struct Wheel {
  // Hub and blade tips from the foot (0) to the top (1).
  std::function<PlanePoint(double)> hub = [](double s) {
    const double a = s * std::numbers::pi / 2;
    return PlanePoint(100 - 80 * std::sin(a), 60 - 60 * std::cos(a));
  };
  std::function<PlanePoint(double)> tips = [](double s) {
    const double a = s * std::numbers::pi / 2;
    return PlanePoint(100 - 45 * std::sin(a), 60 - 52 * std::cos(a));
  };
  double bladeStart = 0.02, bladeEnd = 0.95;
  double thickness = 2.4;
  double twist = 1;  // radians on the way from start to end
  // Places a point of the wheel, whose axis is z.
  std::function<Point(const Point&)> place = [](const Point& p) { return p; };

  // From the hub (0) to the tips (1), and beyond.
  PlanePoint GetPlace(double s, double height) const { return hub(s) + (tips(s) - hub(s)) * height; }

  Point GetPoint(const PlanePoint& p, double angle) const {
    return place({p.x * std::cos(angle), p.x * std::sin(angle), p.y});
  }

  krMeshPointer MakeHub(uint32_t rows = 91, uint32_t around = 180) const {
    return MakeGrid(rows, around, true, [&](uint32_t i, uint32_t j) {
      return GetPoint(hub(double(i) / (rows - 1)), 2 * std::numbers::pi * j / around);
    });
  }

  // A closed strip with round edges, open at the hub. The last two rows close its tip.
  krMeshPointer MakeBlade(double angle, uint32_t rows = 15, uint32_t steps = 80) const {
    return MakeGrid(rows + 2, 2 * steps, true, [&](uint32_t i, uint32_t j) {
      // Up on one side and back on the other; steps are dense at the edges.
      const double round = std::numbers::pi * j / steps;
      const double along = (1 - std::cos(round)) / 2;
      const double s = bladeStart + (bladeEnd - bladeStart) * along;
      const double height = std::min(1.0, double(i) / rows);
      const PlanePoint p = GetPlace(s, height);
      const double toEnd = std::min(along, 1 - along) * (bladeEnd - bladeStart) * 100;
      const double inRound = std::max(0.0, 1 - toEnd / (thickness / 2));
      const double side = (j < steps ? 1 : -1) * thickness / 2 * std::sqrt(1 - inRound * inRound);
      return GetPoint(p, angle + twist * along + (i > rows ? 0 : side / p.x));
    });
  }

  krMeshes MakeBlades(int count = 5) const {
    krMeshes blades;
    for (int i = 0; i < count; ++i) blades.push_back(MakeBlade(2 * std::numbers::pi * i / count));
    return blades;
  }
};

}  // namespace meshtools::test
