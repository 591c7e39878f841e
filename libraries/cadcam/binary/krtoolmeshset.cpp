/*
 * Puts a typed extruded tool into the set as a newly converted generic one, and other tools as
 * they are.
 */
#include "cadcam/binary/krtoolmeshset.h"

#include "cadcam/turningtools/krtypedextrudedtool.h"

namespace cadcam {

void krToolMeshSet::SetTool(const misc::krAutoPointer<krTool>& tool) {
  if (!tool) return;
  const auto* typed = dynamic_cast<const krTypedExtrudedTool*>(tool.Get());
  tools[0] = typed ? krTypedExtrudedToolConverter::ToGenericExtrudedTool(*typed, tolerance) : tool;
}

}  // namespace cadcam
