#pragma once

#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

class kr5axParams;

namespace RotConfSpace {

// Gives each channel its cuts for the directions in which the job cuts. They come along the walls from the
// trailing to the leading edge.
//
// Where tools lean the same way in both directions nothing changes yet and true is returned: the way back is
// the reverse of the finished cuts. The rail mode is that of the layer.
bool DoSetRoughingDirections(const kr5axParams& params, int railMode, krRoughingAreas& areas);

}  // namespace RotConfSpace
