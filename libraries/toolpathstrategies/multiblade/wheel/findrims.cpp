/*
 * Collects the triangles of a hub whose highest corner lies between two heights above the profile
 * into one mesh, which takes its units from the first hub mesh.
 */
#include "toolpathstrategies/multiblade/wheel/findrims.h"

#include <algorithm>
#include <utility>

#include "cadcam/mesh/krtrianglecollector.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

meshtools::krMeshes FindRims(const meshtools::krMeshes& hub, const cadcam::krTCylCoordSpace<double>& space,
                             const krContour& contour, double lowest, double highest) {
  cadcam::krTriangleCollector<double> triangles(0);
  for (const auto& mesh : hub) {
    const auto& points = std::as_const(*mesh).GetPoints();
    std::vector<double> heights(points.size());
    misc::krParallelForEach(
        {}, heights, [&](double& height, size_t i) { height = contour.GetSignedDistance(space, points[i]); });
    for (const auto& triangle : std::as_const(*mesh).GetTriangles()) {
      const auto [a, b, c] = triangle.vertices;
      // The highest corner decides: between 1 and 5, corners at 0, 0 and 3 are kept and so join
      // the rim to the hub, while 3, 4 and 6 are left out.
      const double height = std::max({heights[a], heights[b], heights[c]});
      if (height > lowest && height < highest) triangles.AddTriangle(points[a], points[b], points[c]);
    }
  }
  if (triangles.GetTriangles()->empty()) return {};
  auto rims = misc::MakeAutoPointer<cadcam::krTMesh<double>>(hub.front()->GetUnits());
  rims->Assign(triangles);
  return {rims};
}

}  // namespace RotConfSpace
