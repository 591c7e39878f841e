/*
 * Builds the same tool several times with different parts switched on, all with one offset: whole,
 * as cutting part and, where it is wider, as shank. What stands above the cutting part is only a
 * view into the whole tool's primitives, so the whole tool has to be kept as long. The methods
 * then retract or test these pieces against the part one by one.
 */
#include "engine/slicer/krsplittool.h"

#include <cmath>

#include "cadcam/tools/krtypedrevolvedtool.h"

namespace RotConfSpace {
namespace {

// Else it does no other than the flutes, and belongs to them.
bool HasShankOfItsOwn(const cadcam::krTool& tool) {
  if (const auto* mill = dynamic_cast<const cadcam::krTypedRevolvedTool*>(&tool))
    return mill->HasShoulderExtension();
  const auto shank = tool.GetBoundingBox(cadcam::NonCuttingPart);
  return shank.IsInitialized() &&
         std::abs(shank.max.x - tool.GetBoundingBox(cadcam::CuttingPart).max.x) > 1e-6;
}

}  // namespace

krSplitTool::krSplitTool(const MeshPointer& part, const cc::krToolManager::ToolPointer& tool,
                         const cc::krCollOpPartsParams& clearances, double offset, double tolerance)
    : part_(part) {
  cc::krCollOpPartsParams parts = clearances;
  parts.checkExtender = true;
  parts.extenderLength =
      2 * tool->GetPartsLength(cadcam::AllParts) + part->GetBoundingBox().GetDiagonalLength();
  cc::krToolManager manager(tolerance);
  manager.SetTool(tool, parts, tool->GetUnits(), false);
  // Each call overwrites the flags in parts, which reach the manager with SetParams; the extender
  // stays switched on throughout.
  const auto getTool = [&](bool hasFlutes, bool hasShank, bool hasHolder) {
    parts.checkCuttingPart = parts.checkTip = hasFlutes;
    parts.checkShoulder = hasShank;
    parts.checkArbor = parts.checkHolder = hasHolder;
    manager.SetParams(parts);
    return manager.GetCollTool(cc::krCollOpToolParams::FromOffset(offset));
  };
  wholeTool_ = getTool(true, true, true);
  // The extender goes on as flutes or shank end.
  const bool isShankWider =
      HasShankOfItsOwn(*tool) || parts.shoulderOffsets != cc::krCollOpPartsParams::Offsets();
  cuttingPart_ = getTool(true, !isShankWider, false);
  const size_t flutes = wholeTool_->GetPrimitives(cc::krCollTool::CuttingPart).size(),
               shank = wholeTool_->GetPrimitives(cc::krCollTool::Shoulder).size();
  if (isShankWider && shank > 0) shank_ = getTool(false, true, false);
  // Flutes come first among the primitives, then the shank. With 3 and 2 of them the rest starts
  // at 3 if the shank is wider, else at 5, since the shank then belongs to the cutting part.
  rest_ = wholeTool_->GetPrimitives().subspan(isShankWider ? flutes : flutes + shank);
}

double krSplitTool::GetRadiusOfRest() const {
  double widest = 0;
  for (const cc::krCollPrimitive& primitive : rest_)
    widest = std::max(widest, primitive.GetPiece().GetMaxRadius());
  return widest;
}

}  // namespace RotConfSpace
