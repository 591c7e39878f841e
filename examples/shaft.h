// The example's part: a stepped shaft with a groove, a taper and a hexagonal collar. It turns about the x
// axis.
#pragma once

#include "cadcam/mesh/krmeshfactory.h"
#include "cadcam/toolshape/createextrudedsolidmesh.h"

namespace shaft {

constexpr auto kUnits = measures::krUnitsFactory::Metric;
constexpr double kLength = 160, kStockRadius = 30;

inline cadcam::krTMesh<double> Revolve(const cadcam::kr2dPolyLine<double>& profile) {
  return cadcam::krMeshFactory::CreateRevolvedMesh(kUnits, profile, 0.01, cadcam::krRevolutionAxis::X);
}

// Two closed bodies, of which the collar encloses a piece of the shaft.
inline cadcam::krTMesh<double> MakePart() {
  cadcam::krTMesh<double> part = Revolve({{0, 20},
                                          {30, 20},
                                          {30, 14},
                                          {55, 14},
                                          {55, 24},
                                          {70, 24},
                                          {110, 16},
                                          {125, 16},
                                          {140, 16},
                                          {kLength, 16}});
  cadcam::kr2dPolyLine<double> hexagon;
  for (int corner = 0; corner <= 6; ++corner) {
    const double angle = corner % 6 * std::numbers::pi / 3;
    hexagon.AddPoint(26 * std::cos(angle), 26 * std::sin(angle));
  }
  const cadcam::krExtrudedSolidDefinition collar(
      {.contours = {cadcam::kr2dContour<double>(hexagon)}, .planeOffset = 125}, {0, 0, 15}, kUnits);
  part.Append(*cadcam::CreateExtrudedSolidMesh(collar, 0, 0.01, 2));
  return part;
}

inline cadcam::krTMesh<double> MakeStock() {
  return Revolve({{0, kStockRadius}, {kLength, kStockRadius}});
}

}  // namespace shaft
