#include "engine/link/krlinkcollisionutils.h"

#include <algorithm>

#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"

namespace {

cc::krStaticPos GetPosition(const CIntersectionPoint& point) {
  const cadcam::krTPoint3d<double> axis(point.toolAxis);
  return {point.position, axis, cadcam::GetPerpendicular(axis)};
}

// In tolerances of the check. With what links are allowed in any case, it's what the collision control allows
// cuts.
constexpr int kDeepestEnd = 6;

bool IsWayTouching(cc::CollOperation& operation, const CContour& contour, double distance) {
  const auto offsets = cc::krCollOpToolParams::FromOffset(distance);
  const std::vector<CIntersectionPoint>& points = contour.points;
  bool stands = !points.empty();
  for (size_t i = 1; i < points.size(); ++i) {
    if (points[i].position == points[i - 1].position && points[i].toolAxis == points[i - 1].toolAxis)
      continue;
    stands = false;
    if (operation.CheckMove({GetPosition(points[i - 1]), GetPosition(points[i])}, offsets)) return true;
  }
  return stands && operation.CheckPosition(GetPosition(points.front()), offsets);
}

// No cut ends where the tool moves rapidly.
bool IsCutEndTouching(cc::CollOperation& operation, const CContour& contour, double distance) {
  const auto offsets = cc::krCollOpToolParams::FromOffset(distance);
  const auto isTouching = [&](const CIntersectionPoint& end) {
    return !end.markFlag && operation.CheckPosition(GetPosition(end), offsets);
  };
  return isTouching(contour.points.front()) || isTouching(contour.points.back());
}

cc::krCollOpPartsParams ScaleClearances(const cc::krCollOpPartsParams& clearances, double share) {
  const auto scale = [share](const cc::krCollOpPartsParams::Offsets& offsets) {
    return cc::krCollOpPartsParams::Offsets{offsets.lower * share, offsets.upper * share};
  };
  cc::krCollOpPartsParams scaled;
  scaled.holderOffsets = scale(clearances.holderOffsets);
  scaled.arborOffsets = scale(clearances.arborOffsets);
  scaled.shoulderOffsets = scale(clearances.shoulderOffsets);
  scaled.clearance = clearances.clearance * share;
  return scaled;
}

}  // namespace

void krLinkCollisionUtils::AddMeshes(const std::vector<Mesh>& meshes, double distance) {
  std::vector<Mesh> filled;
  std::ranges::copy_if(meshes, std::back_inserter(filled),
                       [](const Mesh& mesh) { return !std::as_const(*mesh).GetTriangles().empty(); });
  if (!filled.empty()) AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, filled), distance);
}

krLinkCollisionUtils::Operations krLinkCollisionUtils::MakeOperations(
    const misc::krAutoPointer<cc::CollOptMesh>& mesh, double distance,
    const cc::krCollOpPartsParams& parts) const {
  cc::CollOperation operation(tool_->GetUnits(), mesh, parts, tolerance_);
  operation.SetTool(tool_);
  operation.HasExtenderFlag(cc::krCollOpToolParams::FromOffset(distance));  // builds the grown tool for all
  return std::vector(krOpenMPParams::GetWorkerCount(), operation);
}

void krLinkCollisionUtils::AddMesh(const misc::krAutoPointer<cc::CollOptMesh>& mesh, double distance) {
  cc::krCollOpPartsParams parts;
  parts.checkArbor = parts.checkHolder = parts.checkCuttingPart = parts.checkShoulder = true;
  Body body{distance, MakeOperations(mesh, distance, parts), {}};
  if (ScaleClearances(clearances_, 1) != cc::krCollOpPartsParams()) {
    for (const double share : {1.0, 0.75, 0.5, 0.25}) {
      cc::krCollOpPartsParams wide = ScaleClearances(clearances_, share);
      wide.checkArbor = wide.checkHolder = wide.checkShoulder = true;
      wide.checkTip = false;
      body.widened.push_back(MakeOperations(mesh, distance - kDeepestEnd * tolerance_, wide));
    }
  }
  bodies_.push_back(std::move(body));
}

bool krLinkCollisionUtils::IsTouching(Body& body, const CContour& contour, double room) const {
  cc::CollOperation& operation = body.operations[misc::GetWorkerNumber()];
  const double distance = body.distance + room;
  if (!IsWayTouching(operation, contour, distance)) return false;
  if (room > 0) return true;
  // No way to a cut is free of what the cut itself touches, and then whatever else is in the way would go
  // unseen.
  for (int i = 0; i <= kDeepestEnd; ++i) {
    const double deeper = distance - i * tolerance_;
    if (!IsCutEndTouching(operation, contour, deeper))
      return i == 0 || IsWayTouching(operation, contour, deeper);
  }
  // Cuts may come nearer than the job's offset where other surfaces begin, and their links with them. Into
  // the part itself neither may.
  double touching = distance, free = -kDeepestEnd * tolerance_;
  if (distance <= 0 || IsCutEndTouching(operation, contour, free)) return true;
  for (int i = 0; i < 6; ++i) {
    const double middle = (touching + free) / 2;
    (IsCutEndTouching(operation, contour, middle) ? touching : free) = middle;
  }
  return IsWayTouching(operation, contour, free);
}

// Of the clearances a way has to keep as much as the cuts at its ends do, in quarters.
bool krLinkCollisionUtils::IsWithinClearances(Body& body, const CContour& contour) const {
  const double distance = body.distance - kDeepestEnd * tolerance_;
  for (Operations& operations : body.widened) {
    cc::CollOperation& operation = operations[misc::GetWorkerNumber()];
    if (!IsWayTouching(operation, contour, distance)) return false;
    if (!IsCutEndTouching(operation, contour, distance)) return true;
  }
  return false;
}

bool krLinkCollisionUtils::IsCollide(const CContour& contour, double room) {
  return std::ranges::any_of(bodies_, [&](Body& body) {
    return IsTouching(body, contour, room) || (room <= 0 && IsWithinClearances(body, contour));
  });
}
