#include "engine/slicer/krsplittool.h"

namespace RotConfSpace {

krSplitTool::krSplitTool(const MeshPointer& part, const cc::krToolManager::ToolPointer& tool,
                         const cc::krCollOpPartsParams& clearances, double offset, double tolerance)
    : part_(part) {
  using Tool = cc::krCollTool;
  cc::krCollOpPartsParams parts = clearances;
  parts.checkCuttingPart = parts.checkExtender = true;
  parts.extenderLength =
      2 * tool->GetPartsLength(cadcam::AllParts) + part->GetBoundingBox().GetDiagonalLength();
  cc::krToolManager manager(tolerance);
  manager.SetTool(tool, parts, tool->GetUnits(), false);
  const auto getTool = [&](bool hasShank, bool hasHolder) {
    parts.checkShoulder = hasShank;
    parts.checkArbor = parts.checkHolder = hasHolder;
    manager.SetParams(parts);
    return manager.GetCollTool(cc::krCollOpToolParams::FromOffset(offset));
  };
  wholeTool_ = getTool(true, true);
  // With the extender the flutes go on as they end. A shank that does no other belongs to them.
  cuttingPart_ = getTool(false, false);
  const auto shank = wholeTool_->GetPrimitives(Tool::Shoulder);
  size_t below = wholeTool_->GetPrimitives(Tool::CuttingPart).size();
  if (!shank.empty() &&
      shank.front().GetPiece().GetBottomRadius() <=
          cuttingPart_->GetPrimitives(Tool::Extender).front().GetPiece().GetTopRadius() + tolerance) {
    cuttingPart_ = getTool(true, false);
    below += shank.size();
  }
  rest_ = wholeTool_->GetPrimitives().subspan(below);
}

}  // namespace RotConfSpace
