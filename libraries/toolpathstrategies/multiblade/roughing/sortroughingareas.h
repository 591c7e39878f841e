// The order in which the channels of a layer are cleared.
#pragma once

#include <map>

#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

// Round the part, from the given angle on, which may change with t. Only channels that lie side by side can
// be compared. Takes out empty areas; without angles the others keep their order.
void SortRoughingAreas(krRoughingAreas& areas, const std::map<double, double>& startAngles);

}  // namespace RotConfSpace
