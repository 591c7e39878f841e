#pragma once

#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

class kr5axParams;

namespace RotConfSpace {

// Gives each channel its cuts for the directions in which the job cuts. They come along the walls from the
// trailing to the leading edge.
//
// Where tools lean the same way in both directions nothing changes yet and true is returned: the way back is
// the reverse of the finished cuts. Tilt lines make them lean so; layers for rails have none yet.
bool DoSetRoughingDirections(const kr5axParams& params, bool isForRails, krRoughingAreas& areas);

}  // namespace RotConfSpace
