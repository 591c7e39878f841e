#include "toolpathstrategies/multiblade/wheel/findfloorsurfaces.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/pickpoints.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;

// Some thousand triangles from all over the surface.
cadcam::krTMesh<double> ThinOut(const cadcam::krTMesh<double>& surface,
                                const std::function<Point(const Point&)>& getPlace) {
  cadcam::krTMesh<double>::Points points;
  cadcam::krTMesh<double>::Triangles triangles;
  // An odd step doesn't stay in one column of a regular mesh.
  const size_t count = surface.GetNumberOfTriangles(), step = (count / 5000) | 1;
  for (size_t i = 0; i < count; i += step) {
    const auto first = static_cast<uint32_t>(points.size());
    for (uint32_t k = 0; k < 3; ++k) points.push_back(getPlace(surface.GetTrianglePoint(i, k)));
    triangles.emplace_back(first, first + 1, first + 2);
  }
  return {std::move(points), std::move(triangles), surface.GetUnits()};
}

// How high the blades' points lie above the surfaces that are nearest to them, summed up for each surface:
// what runs into the body counts little, and so does what lies beside a surface whose rim is nearest.
std::vector<double> WeighSurfaces(const meshtools::krMeshes& surfaces, const meshtools::krMeshes& blades,
                                  const cadcam::krTCylCoordSpace<double>* axis, bool hasFeet) {
  // Turned about the axis into almost one plane: triangles keep an area.
  constexpr double kFlat = 1e-3;
  const auto getPlace = [&](const Point& point) {
    if (!axis) return point;
    const auto place = axis->ToCylindrical(point);
    return Point(place.radius, place.height, kFlat * place.radius * place.angle);
  };
  std::vector<cadcam::krTMesh<double>> samples;
  for (const auto& surface : surfaces) samples.push_back(ThinOut(*surface, getPlace));
  std::map<int, const cadcam::krTMesh<double>*> byNumber;
  for (const auto& sample : samples) byNumber[static_cast<int>(byNumber.size())] = &sample;
  const distTool::krDistToolMeshPoint distance(byNumber);
  std::vector<double> weights(surfaces.size());
  for (const Point& point : meshtools::PickPoints(blades)) {
    const Point place = getPlace(point);
    const auto nearest = distance.FindClosest(place);
    Point normal = nearest.normal;
    // What rises a little on its way round the axis is a wall in that plane, and nearer than the floor.
    if (hasFeet) normal.z *= kFlat;
    weights[nearest.meshKey] += std::abs((place - nearest.closest).Dot(normal.Normalized()));
  }
  return weights;
}

}  // namespace

meshtools::krMeshes FindFloorSurfaces(const meshtools::krMeshes& surfaces, const meshtools::krMeshes& blades,
                                      const cadcam::krTCylCoordSpace<double>* axis, bool hasFeet) {
  if (surfaces.empty()) return {};
  const std::vector<double> weights = WeighSurfaces(surfaces, blades, axis, axis && hasFeet);
  std::vector<size_t> order(surfaces.size());
  std::iota(order.begin(), order.end(), size_t(0));
  std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return weights[i]; });
  // The ends of blades may reach beyond the floor.
  const double enough = 0.9 * std::accumulate(weights.begin(), weights.end(), 0.0);
  meshtools::krMeshes floor;
  double sum = 0;
  for (size_t i = 0; i < order.size() && (i == 0 || sum < enough); ++i) {
    floor.push_back(surfaces[order[i]]);
    sum += weights[order[i]];
  }
  return floor;
}

}  // namespace RotConfSpace
