/*
 * Binds one collision mesh to a tool manager and answers each collision question along the same
 * path: the manager yields the tool for the given offsets, and a free function of cc checks it
 * against the mesh. Some of these functions take just the tool's primitives, others the whole
 * tool. The tool must be set before the first question, and the offsets are handed in anew with
 * each one.
 */
#include "collision/checking/colloperation.h"

#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krretracttool.h"

namespace cc {

CollOperation::CollOperation(measures::krUnitsFactory::Units units, const MeshPointer& mesh,
                             const krCollOpPartsParams& parts, double tolerance)
    : units_(units), mesh_(mesh), manager_(tolerance) {
  // Called for its check alone, with the result dropped: a null mesh ends the construction here,
  // so the methods below can dereference mesh_ without asking.
  mesh.GetChecked();
  // The manager starts with the tolerance alone, so the parts must follow before GetParams() is of
  // use to SetTool().
  manager_.SetParams(parts);
}

void CollOperation::SetTool(const ToolPointer& tool, bool hasConeExtensions) {
  // GetParams() returns a reference into the manager, so a copy is passed; the manager then never
  // reads its own state while it sets the tool.
  SetToolWithParams(tool, krCollOpPartsParams(GetParams()), hasConeExtensions);
}

void CollOperation::SetToolWithParams(const ToolPointer& tool, const krCollOpPartsParams& parts,
                                      bool hasConeExtensions) {
  manager_.SetTool(tool, parts, units_, hasConeExtensions);
}

double CollOperation::GetMeshBoxDiagonal() const {
  // This box leaves out the triangles that were too thin to be taken over, so its diagonal can be
  // shorter than that of GetMeshBoundingBox().
  const Box box = mesh_->GetTriangleBox();
  // When no triangle was kept the box is empty and has no diagonal to measure. A box of 30 by 40
  // by 0 gives 50.
  return box.IsInitialized() ? box.GetDiagonalLength() : 0;
}

double CollOperation::GetExtenderValue(const krCollOpToolParams& offsets) {
  return manager_.GetCollTool(offsets)->GetExtenderValue();
}

bool CollOperation::HasExtenderFlag(const krCollOpToolParams& offsets) {
  return manager_.GetCollTool(offsets)->HasExtender();
}

bool CollOperation::CheckPosition(const krStaticPos& position, const krCollOpToolParams& offsets) {
  return cc::CheckPosition(*mesh_, manager_.GetCollTool(offsets)->GetPrimitives(), position);
}

bool CollOperation::CheckMove(const krDynamicPos& move, const krCollOpToolParams& offsets) {
  return cc::CheckMove(*mesh_, manager_.GetCollTool(offsets)->GetPrimitives(), move);
}

uint32_t CollOperation::CheckPositionParts(const krStaticPos& position, const krCollOpToolParams& offsets) {
  return cc::CheckPositionParts(*mesh_, *manager_.GetCollTool(offsets), position);
}

uint32_t CollOperation::CheckMoveParts(const krDynamicPos& move, const krCollOpToolParams& offsets) {
  return cc::CheckMoveParts(*mesh_, *manager_.GetCollTool(offsets), move);
}

double CollOperation::GetCollisionFreeFraction(const krDynamicPos& move, const krCollOpToolParams& offsets) {
  return cc::GetCollisionFreeFraction(*mesh_, manager_.GetCollTool(offsets)->GetPrimitives(), move);
}

std::vector<double> CollOperation::GetCheckInfo(const krDynamicPos& move, const krCollOpToolParams& offsets,
                                                interact::krUpdateHandlerExecutant* progress) {
  return cc::GetCheckInfo(*mesh_, manager_.GetCollTool(offsets)->GetPrimitives(), move, progress);
}

krMoveResult CollOperation::MoveAlongVector(const krStaticPos& position, const Point& direction,
                                            double distance, const krCollOpToolParams& offsets) {
  return cc::MoveAlongVector(*mesh_, *manager_.GetCollTool(offsets), position, direction, distance);
}

krDrop CollOperation::DropTool3d(const krRay& ray, const krCollOpToolParams& offsets) {
  return cc::DropTool3d(*mesh_, *manager_.GetCollTool(offsets), ray);
}

krDrop2d CollOperation::DropTool2d(const cadcam::krTPoint2d<double>& place,
                                   const krCollOpToolParams& offsets) {
  return cc::DropTool2d(*mesh_, *manager_.GetCollTool(offsets), place);
}

krDrop CollOperation::GetCheckInfoAlongVector(const krRay& ray, const krCollOpToolParams& offsets) {
  return cc::GetCheckInfoAlongVector(*mesh_, *manager_.GetCollTool(offsets), ray);
}

double CollOperation::GetRetractDistanceAlongVector(const krStaticPos& position, const Point& direction,
                                                    const krCollOpToolParams& offsets) {
  Point contact;
  // The contact is found along with the distance and dropped here.
  return GetWitnessDistance(position, direction, offsets, contact);
}

double CollOperation::GetWitnessDistance(const krStaticPos& position, const Point& direction,
                                         const krCollOpToolParams& offsets, Point& contact) {
  const krRetraction retraction =
      Retract(*mesh_, manager_.GetCollTool(offsets)->GetPrimitives(), position, direction);
  // Written even when the tool is free, so a caller can't keep an earlier point in the same
  // variable.
  contact = retraction.contact;
  return retraction.distance;
}

}  // namespace cc
