// The example's parts, which turn about the x axis: a stepped shaft with a groove, a taper and a hexagonal
// collar, and a smooth one with two bosses.
#pragma once

#include <cmath>
#include <numbers>

#include "cadcam/toolshape/createextrudedsolidmesh.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"

namespace shaft {

constexpr auto kUnits = measures::krUnitsFactory::Metric;
constexpr double kLength = 160, kStockRadius = 30;

inline misc::krAutoPointer<cadcam::krTMesh<double>> Revolve(const cadcam::kr2dPolyLine<double>& profile,
                                                            double tolerance = 0.01) {
  return meshtools::RevolveProfileAroundAxis(profile, {1, 0, 0}, {0, 0, 0}, tolerance, kUnits);
}

// Two closed bodies, of which the collar encloses a piece of the shaft.
inline misc::krAutoPointer<cadcam::krTMesh<double>> MakePart() {
  const auto part =
      Revolve({{0, 20}, {30, 20}, {30, 14}, {55, 14}, {55, 24}, {70, 24}, {110, 16}, {kLength, 16}});
  cadcam::kr2dPolyLine<double> hexagon;
  for (int corner = 0; corner <= 6; ++corner) {
    const double angle = corner % 6 * std::numbers::pi / 3;
    hexagon.AddPoint(26 * std::cos(angle), 26 * std::sin(angle));
  }
  const cadcam::krExtrudedSolidDefinition collar(
      {.contours = {cadcam::kr2dContour<double>(hexagon)}, .planeOffset = 125}, {0, 0, 15}, kUnits);
  part->Append(*cadcam::CreateExtrudedSolidMesh(collar, 0, 0.01, 2));
  return part;
}

// Bars are cut off a little longer than the part.
inline misc::krAutoPointer<cadcam::krTMesh<double>> MakeStock() {
  constexpr double kMore = 3;
  return Revolve({{-kMore, kStockRadius}, {kLength + kMore, kStockRadius}});
}

// A boss on a shaft, from one x, radius and angle in degrees to another, in steps of 2 degrees.
inline void AddBoss(cadcam::krTMesh<double>& mesh, const cadcam::krTPoint3d<double>& from,
                    const cadcam::krTPoint3d<double>& to) {
  const int steps = static_cast<int>(std::lround((to.z - from.z) / 2));
  std::vector<cadcam::krTPoint3d<double>> points;
  for (int i = 0; i <= steps; ++i) {
    const double angle = (from.z + 2 * i) * std::numbers::pi / 180;
    for (const double radius : {from.y, to.y}) {
      for (const double x : {from.x, to.x})
        points.emplace_back(x, radius * std::cos(angle), radius * std::sin(angle));
    }
  }
  std::vector<cadcam::krTTriangle<double>> triangles;
  const auto addQuad = [&](uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    triangles.emplace_back(a, c, b);
    triangles.emplace_back(a, d, c);
  };
  for (uint32_t i = 0; i < static_cast<uint32_t>(steps); ++i) {
    const uint32_t p = 4 * i, q = p + 4;
    addQuad(p, q, q + 1, p + 1);          // inside
    addQuad(p + 2, p + 3, q + 3, q + 2);  // outside
    addQuad(p, p + 2, q + 2, q);          // at the lower x
    addQuad(p + 1, q + 1, q + 3, p + 3);
  }
  const uint32_t last = 4 * static_cast<uint32_t>(steps);
  addQuad(0, 1, 3, 2);
  addQuad(last, last + 2, last + 3, last + 1);
  mesh.Append({std::move(points), std::move(triangles), mesh.GetUnits()});
}

// The shaft has a radius of 20 and the bosses one of 25, like their stock. They stand at 0 and 120 degrees.
inline misc::krAutoPointer<cadcam::krTMesh<double>> MakeBossedPart(double turned = 0) {
  const auto part = Revolve({{0, 20}, {80, 20}}, 0.003);
  for (const double center : {0.0, 120.0})
    AddBoss(*part, {30, 19, center + turned - 20}, {50, 25, center + turned + 20});
  return part;
}

inline misc::krAutoPointer<cadcam::krTMesh<double>> MakeBossedStock() {
  return Revolve({{0, 25}, {80, 25}}, 0.003);
}

}  // namespace shaft
