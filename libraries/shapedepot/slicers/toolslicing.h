// How the mesh slicers set up the slicer that leads a tool over a layer.
#pragma once

#include "cadcam/toolparts/krrevolvedtool.h"
#include "cadcam/tools/krtoolfinder.h"
#include "collision/checking/krcollopparams.h"
#include "engine/slicer/krslicer.h"
#include "misc/krupdatehandlermanager.h"
#include "shapedepot/slicers/krmeshslicerbase.h"

// Prepares the slicing engine for the mesh slicers: a check of the whole tool, parameters taken
// from the tool, the walls and a tolerance, and the rays the engine creates from them. Fields that
// GetSlicerParams doesn't set keep their defaults until a caller fills them.
inline cc::krCollOpPartsParams GetWholeTool() {
  cc::krCollOpPartsParams parts;
  parts.checkArbor = parts.checkHolder = parts.checkCuttingPart = parts.checkShoulder = true;
  return parts;
}

inline double GetToolDiameter(const krMeshSlicerBase::Tool& tool) {
  return cadcam::krToolCaster::Cast<cadcam::krRevolvedTool>(*tool).GetToolDiameter();
}

// Without the layer and what asks for collisions.
inline RotConfSpace::krSlicerParams GetSlicerParams(const krMeshSlicerBase::Tool& tool,
                                                    const krMeshSlicerBase::Mesh& walls, double tolerance) {
  RotConfSpace::krSlicerParams params;
  params.toolRadius = GetToolDiameter(tool) / 2;
  params.calcTol = tolerance;
  // The diagonal of the bounding box is at least as long as the distance between any two points of
  // the walls.
  params.partSize = walls->GetBoundingBox().GetDiagonalLength();
  return params;
}

inline std::list<RotConfSpace::krRay> CreateRays(const RotConfSpace::krSlicerParams& params,
                                                 interact::krUpdateHandlerInterface& handler) {
  // The handler stays the caller's: the empty deleter keeps this pointer from destroying it when
  // the function returns.
  const misc::krAutoPointer<interact::krUpdateHandlerInterface> shared(
      &handler, [](interact::krUpdateHandlerInterface*) {});
  interact::krUpdateHandlerManager manager(
      misc::MakeAutoPointer<interact::krUpdateHandlerOperationTree>(shared));
  std::list<RotConfSpace::krRay> rays;
  RotConfSpace::krSlicer(params).CreateRays(rays, manager.GetRootExecutant());
  return rays;
}
