// Takes short ways back out of a cut.
#pragma once

#include "meshtools/slicing/krcutpointfactory.h"

namespace meshtools {

// A cut that turns back sharply and at once forward again is pulled together there: all points around the
// piece that runs back move to its middle, with their mean normal and parameters. The last point of a closed
// cut is followed by the first.
KR_EXPORT void RemoveZigzags(std::vector<CutPoint>& points, bool isClosed);

}  // namespace meshtools
