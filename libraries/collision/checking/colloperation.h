// Checks one cutting tool against one collision mesh.
#pragma once

#include <cstdint>
#include <vector>

#include "collision/checking/krmovecolltool.h"
#include "collision/checking/krtoolmanager.h"

namespace cc {

// Each question names the offsets by which the tool is grown for it. Without a tool, krcollControlException
// 6501 is raised; a direction of no length raises 2189. An operation serves one thread: the others take
// copies, which share the mesh and the finished tools.
class KR_EXPORT CollOperation {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Box = cadcam::kr3dBoundingBox<double>;
  using MeshPointer = misc::krAutoPointer<const CollOptMesh>;
  using ToolPointer = krToolManager::ToolPointer;

  // The units are those of the tolerance. No mesh raises "Accessing KR_NULL pointer".
  CollOperation(measures::krUnitsFactory::Units units, const MeshPointer& mesh,
                const krCollOpPartsParams& parts, double tolerance);

  void SetTool(const ToolPointer& tool, bool hasConeExtensions = false);
  void SetToolWithParams(const ToolPointer& tool, const krCollOpPartsParams& parts,
                         bool hasConeExtensions = false);
  const krCollOpPartsParams& GetParams() const { return manager_.GetParams(); }
  // Which parts are checked from now on, and their offsets. Clearance and clipping change with the tool only.
  void SetParams(const krCollOpPartsParams& parts) { manager_.SetParams(parts); }
  double GetTolerance() const { return manager_.GetTolerance(); }
  const MeshPointer& GetMesh() const { return mesh_; }
  const Box& GetMeshBoundingBox() const { return mesh_->GetBoundingBox(); }
  double GetMeshBoxDiagonal() const;
  // The diagonal of the tool's own box.
  double GetExtenderValue(const krCollOpToolParams& offsets);
  // Whether the infinite extender above the tool is checked, too.
  bool HasExtenderFlag(const krCollOpToolParams& offsets);

  bool CheckPosition(const krStaticPos& position, const krCollOpToolParams& offsets);
  bool CheckMove(const krDynamicPos& move, const krCollOpToolParams& offsets);
  // The parts that collide: a mask with the bits of krCollTool::Part.
  uint32_t CheckPositionParts(const krStaticPos& position, const krCollOpToolParams& offsets);
  uint32_t CheckMoveParts(const krDynamicPos& move, const krCollOpToolParams& offsets);
  // How much of the move is free from its start on, 0 to 1.
  double GetCollisionFreeFraction(const krDynamicPos& move, const krCollOpToolParams& offsets);
  // When the tool collides during the move: [start, end, start, end, ...], ascending, each from 0 to 1. The
  // progress may be null.
  std::vector<double> GetCheckInfo(const krDynamicPos& move, const krCollOpToolParams& offsets,
                                   interact::krUpdateHandlerExecutant* progress = nullptr);

  // The motions are described in krmovecolltool.h.
  krMoveResult MoveAlongVector(const krStaticPos& position, const Point& direction, double distance,
                               const krCollOpToolParams& offsets);
  krDrop DropTool3d(const krRay& ray, const krCollOpToolParams& offsets);
  krDrop2d DropTool2d(const cadcam::krTPoint2d<double>& place, const krCollOpToolParams& offsets);
  krDrop GetCheckInfoAlongVector(const krRay& ray, const krCollOpToolParams& offsets);

  // How far the tool must move along a direction until it is free, in lengths of the direction; 0 when it is
  // free already.
  double GetRetractDistanceAlongVector(const krStaticPos& position, const Point& direction,
                                       const krCollOpToolParams& offsets);
  // The same with the last point that held the tool; (0, 0, 0) when it was free.
  double GetWitnessDistance(const krStaticPos& position, const Point& direction,
                            const krCollOpToolParams& offsets, Point& contact);

 private:
  measures::krUnitsFactory::Units units_;
  MeshPointer mesh_;
  krToolManager manager_;
};

}  // namespace cc
