// Makes a result layer of the lines along which a surface of revolution cuts a mesh.
#pragma once

#include "meshtools/slicing/krrotaryslicenotoolparams.h"

namespace meshtools {

struct KR_EXPORT krRotarySliceNoToolResultConverter {
  using Layer = krRotarySliceNoToolResult::Layer;
  using Cut = krRotarySliceNoToolResult::Cut;

  // The cuts stand in the order of the lines. The layer's own value isn't set.
  static Layer Convert(const cadcam::kr2dPolyLine<double>& profile,
                       const cadcam::krTCylCoordSpace<double>& space, const std::vector<CutLine>& lines);
  // Finds both anew. Cuts of type Closed and Deg360 raise.
  static void DetermineCutParentsAndPartners(std::vector<Cut>& cuts);
};

}  // namespace meshtools
