/*
 * Works out a wire's box and scaling from its diameter and length alone, and answers requests for
 * a holder or an arbor by throwing.
 */
#include "cadcam/tools/krwiretool.h"

namespace cadcam {

const krHolderDefinition& krWireTool::GetHolder() const {
  throw misc::krException(0, L"WireTool has no holder!");
}
const krArborDefinition& krWireTool::GetArbor() const {
  throw misc::krException(0, L"WireTool has no arbor!");
}

krTool::Box krWireTool::GetBoundingBox(int parts) const {
  // The parts are a set of bits; without the cutting bit the box is empty.
  if (!(parts & CuttingPart)) return {};
  return {{-diameter_ / 2, -diameter_ / 2, 0}, {diameter_ / 2, diameter_ / 2, length_}};
}

void krWireTool::Scale(Units, const double& factor) {
  diameter_ *= factor;
  length_ *= factor;
}

}  // namespace cadcam
