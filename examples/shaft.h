// The example's part: a stepped shaft with a groove, a taper and a hexagonal collar. It turns about the x
// axis.
#pragma once

#include <cmath>
#include <numbers>

#include "cadcam/toolshape/createextrudedsolidmesh.h"
#include "meshtools/krrevolvedprofilemeshcreator.h"

namespace shaft {

constexpr auto kUnits = measures::krUnitsFactory::Metric;
constexpr double kLength = 160, kStockRadius = 30;

inline misc::krAutoPointer<cadcam::krTMesh<double>> Revolve(const cadcam::kr2dPolyLine<double>& profile) {
  return meshtools::RevolveProfileAroundAxis(profile, {1, 0, 0}, {0, 0, 0}, 0.01, kUnits);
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

inline misc::krAutoPointer<cadcam::krTMesh<double>> MakeStock() {
  return Revolve({{0, kStockRadius}, {kLength, kStockRadius}});
}

}  // namespace shaft
