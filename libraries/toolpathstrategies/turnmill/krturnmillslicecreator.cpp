#include "toolpathstrategies/turnmill/krturnmillslicecreator.h"

#include <algorithm>
#include <cmath>

#include "engine/job/c5axistool.h"
#include "engine/slicer/krplanelayerdefinition.h"
#include "engine/slicer/krslicer.h"
#include "engine/slicer/krstraightrayprobe.h"
#include "engine/slicer/raystopolylines.h"
#include "mathdef/krangles.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/cutmeshaboveplane.h"

using Point = cadcam::krTPoint3d<double>;

namespace {

// All but the cutting part belongs to the check against the part only.
cc::krCollOpPartsParams GetCheckedParts(bool isPart, double extenderLength) {
  cc::krCollOpPartsParams parts;
  parts.checkArbor = parts.checkHolder = parts.checkShoulder = isPart;
  parts.checkCuttingPart = parts.checkExtender = true;
  parts.extenderLength = extenderLength;
  return parts;
}

}  // namespace

// The highest places of a body of revolution lie in the plane of the axis, those that the tool's own plane
// meets beside it. What lies beyond both is never the first to be touched.
krTurnMillSliceCreator::Mesh krTurnMillSliceCreator::TrimToReachOfTool(const Point& across,
                                                                       const Point& out) const {
  const double tolerance = settings_.cutTolerance, offset = -settings_.axisOffset;
  const double from = std::min(offset, 0.0) - tolerance, to = std::max(offset, 0.0) + tolerance;
  const auto getHeight = [&](const Point& normal) { return normal.Dot(settings_.axisBasePoint); };
  Mesh mesh = meshtools::CutMeshAbovePlane(*mesh_, -across, getHeight(-across) - to, 0.1 * tolerance, false);
  mesh = meshtools::CutMeshAbovePlane(*mesh, across, getHeight(across) + from, 0.1 * tolerance, false);
  return meshtools::CutMeshAbovePlane(*mesh, out, getHeight(out), tolerance, false);
}

TurnMillPolylines krTurnMillSliceCreator::CreateToolCenterTopPolyline(
    double offset, const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress) {
  const cadcam::krTCylCoordSpace<double> space(settings_.axisBasePoint, settings_.axisDirection);
  const Point &axis = space.GetRotationAxis(), &zero = space.GetZeroDegreeVector(),
              &across = space.Get90DegreeVector();
  const double tilt = settings_.tiltingAngle * mathdef::kDegToRad;
  const Point along = axis * std::cos(tilt) + zero * std::sin(tilt);
  Point out = zero * std::cos(tilt) - axis * std::sin(tilt);

  RotConfSpace::krSlicerParams params;
  layer_ = params.layer = misc::MakeAutoPointer<RotConfSpace::krPlaneLayerDefinition>(
      mesh_->GetBoundingBox(), settings_.axisBasePoint - settings_.axisOffset * across, across, along, out);
  const Mesh mesh = settings_.slicesWholeMeshes ? mesh_ : TrimToReachOfTool(across, out);
  if (std::as_const(*mesh).GetTriangles().empty()) return {};
  params.partSize = mesh->GetBoundingBox().GetDiagonalLength();

  const auto collisionMesh = misc::MakeAutoPointer<cc::CollOptMesh>(progress.Get(), std::vector{mesh});
  cc::CollOperation operation(settings_.units, collisionMesh, GetCheckedParts(isPart_, params.partSize),
                              settings_.cutTolerance);
  operation.SetTool(settings_.tool->GetTool());
  params.rayProbe = misc::MakeAutoPointer<RotConfSpace::krStraightRayProbe>(
      params.layer, operation, cc::krCollOpToolParams::FromOffset(offset));
  if (isPart_) {
    splitTool_.emplace(collisionMesh, settings_.tool->GetTool(), cc::krCollOpPartsParams(), offset,
                       settings_.cutTolerance);
  }
  params.toolRadius = settings_.tool->GetDiameter() * 0.5;
  params.calcTol = settings_.cutTolerance;
  params.vMin = 0;

  std::list<RotConfSpace::krRay> rays;
  RotConfSpace::krSlicer(params).CreateRays(rays, progress);
  return RotConfSpace::RaysToPolylines(rays);
}

cc::krStaticPos krTurnMillSliceCreator::GetPosition(double u, double v) const {
  const cadcam::krFrame3d frame = layer_->GetFrame(u, v);
  return {frame.GetOrigin(), frame.GetMainAxis(), frame.GetReferenceAxis()};
}

std::vector<krTurnMillSliceCreator::Reach> krTurnMillSliceCreator::FindReaches(double from, double to,
                                                                               double distance,
                                                                               double radius) const {
  std::vector<cc::krStaticPos> places;
  std::vector<Reach> reaches;
  bool isBlocked = false;
  for (double u = from; splitTool_ && u <= to; u += distance) {
    places.push_back(GetPosition(u, radius));
    reaches.push_back({u, 0, splitTool_->GetWayOutOfRest(places.back()).distance});
    isBlocked |= reaches.back().rest > settings_.cutTolerance;
  }
  if (!isBlocked) return {};
  for (size_t i = 0; i < places.size(); ++i) {
    const double wayOut = splitTool_->GetWayOut(places[i]);
    if (wayOut > 0) reaches[i].cuttingPart = radius + wayOut;
    reaches[i].rest += radius;
  }
  return reaches;
}
