#include "engine/link/krlinkcollisionutils.h"

#include <algorithm>

#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"

namespace {

cc::krStaticPos GetPosition(const CIntersectionPoint& point) {
  const cadcam::krTPoint3d<double> axis(point.toolAxis);
  return {point.position, axis, cadcam::GetPerpendicular(axis)};
}

}  // namespace

void krLinkCollisionUtils::AddMeshes(const std::vector<Mesh>& meshes, double distance) {
  std::vector<Mesh> filled;
  std::ranges::copy_if(meshes, std::back_inserter(filled),
                       [](const Mesh& mesh) { return !std::as_const(*mesh).GetTriangles().empty(); });
  if (filled.empty()) return;
  AddBody(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, filled), filled.front()->GetUnits(), distance);
}

void krLinkCollisionUtils::AddBody(const misc::krAutoPointer<cc::CollOptMesh>& mesh,
                                   measures::krUnitsFactory::Units units, double distance) {
  cc::krCollOpPartsParams parts;
  parts.checkArbor = parts.checkHolder = parts.checkCuttingPart = parts.checkShoulder = true;
  cc::CollOperation operation(units, mesh, parts, tolerance_);
  operation.SetTool(tool_);
  operation.HasExtenderFlag(cc::krCollOpToolParams::FromOffset(distance));  // builds the grown tool for all
  bodies_.push_back({std::vector(krOpenMPParams::GetWorkerCount(), operation), distance});
}

bool krLinkCollisionUtils::IsCollide(const CContour& contour, double clearance) {
  const std::vector<CIntersectionPoint>& points = contour.points;
  for (size_t i = 1; i < points.size(); ++i) {
    if (points[i].position == points[i - 1].position && points[i].toolAxis == points[i - 1].toolAxis)
      continue;
    const cc::krDynamicPos move(GetPosition(points[i - 1]), GetPosition(points[i]));
    for (Body& body : bodies_) {
      const auto offsets = cc::krCollOpToolParams::FromOffset(body.distance + clearance);
      if (body.operations[misc::GetWorkerNumber()].CheckMove(move, offsets)) return true;
    }
  }
  return false;
}
