/*
 * Picks the pieces of a body that the blades stand closest to. The body is split at its sharp
 * edges, points on the blades each vote for the nearest piece, and pieces are taken by falling
 * votes until they hold nine tenths of them. Surfaces, samples and counts share one index, so just
 * a list of indices gets sorted.
 */
#include "toolpathstrategies/multiblade/findfloorsurfaces.h"

#include <algorithm>
#include <functional>
#include <map>
#include <numeric>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/pickpoints.h"
#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {
namespace {

// Some thousand triangles from all over the surface.
cadcam::krTMesh<double> ThinOut(const cadcam::krTMesh<double>& surface) {
  cadcam::krTMesh<double>::Points points;
  cadcam::krTMesh<double>::Triangles triangles;
  // An odd step doesn't stay in one column of a regular mesh.
  const size_t count = surface.GetNumberOfTriangles(), step = (count / 5000) | 1;
  // Up to 9999 triangles the step is 1 and all of them stay; 12000 give 2 | 1 = 3, so 4000 stay.
  for (size_t i = 0; i < count; i += step) {
    const auto first = static_cast<uint32_t>(points.size());
    for (uint32_t k = 0; k < 3; ++k) points.push_back(surface.GetTrianglePoint(i, k));
    triangles.emplace_back(first, first + 1, first + 2);
  }
  return {std::move(points), std::move(triangles), surface.GetUnits()};
}

// For how many points of the blades each surface is the nearest one.
std::vector<size_t> CountNearestPoints(const meshtools::krMeshes& surfaces,
                                       const meshtools::krMeshes& blades) {
  std::vector<cadcam::krTMesh<double>> samples;
  for (const auto& surface : surfaces) samples.push_back(ThinOut(*surface));
  // The map points into samples, so these have to be complete by now: another push_back could move
  // them. Keys run from 0, which makes a meshKey an index into counts.
  std::map<int, const cadcam::krTMesh<double>*> byNumber;
  for (const auto& sample : samples) byNumber[static_cast<int>(byNumber.size())] = &sample;
  const distTool::krDistToolMeshPoint distance(byNumber);
  std::vector<size_t> counts(surfaces.size());
  for (const auto& point : meshtools::PickPoints(blades)) ++counts[distance.FindClosest(point).meshKey];
  return counts;
}

}  // namespace

meshtools::krMeshes FindFloorSurfaces(const meshtools::krMeshes& body, const meshtools::krMeshes& blades) {
  const meshtools::krMeshes surfaces = meshtools::SplitMeshesIntoSmoothRegions(body, 40);
  if (surfaces.empty()) return {};
  const std::vector<size_t> counts = CountNearestPoints(surfaces, blades);
  std::vector<size_t> order(surfaces.size());
  std::iota(order.begin(), order.end(), size_t(0));
  std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return counts[i]; });
  // The ends of blades may reach beyond the floor.
  const size_t enough = std::accumulate(counts.begin(), counts.end(), size_t(0)) * 9 / 10;
  meshtools::krMeshes floor;
  // The first surface is taken even if no point voted. Counts of 70, 25 and 5 make enough 90: 70
  // is too little, 95 ends the loop and the third stays out.
  for (size_t i = 0, sum = 0; i < order.size() && (i == 0 || sum < enough); ++i) {
    floor.push_back(surfaces[order[i]]);
    sum += counts[order[i]];
  }
  return floor;
}

}  // namespace RotConfSpace
