/*
 * Measures chosen parts of a tool by their common box, and stacks part boxes along z.
 */
#include "cadcam/toolparts/krtool.h"

namespace cadcam {

double krTool::GetPartsLength(int parts) const {
  const Box box = GetBoundingBox(parts);
  return box.IsInitialized() ? box.GetSizeZ() : 0.0;
}

void krTool::PartStack::Add(krToolPart part, const Box& box) {
  // Parts must come in rising order of their bits: with 3 chosen, the arbor (4) and the holder (8)
  // can't matter any more.
  if (parts_ < part || !box.IsInitialized()) return;
  Box raised = box;
  if (all_.IsInitialized()) {
    raised.min.z += all_.max.z;
    raised.max.z += all_.max.z;
  }
  all_.Extend(raised);
  // Parts that aren't chosen still raise those above: after a height of 10, a box from 0 to 5
  // stands at 10 to 15.
  if (parts_ & part) result_.Extend(raised);
}

}  // namespace cadcam
