// Slices as binary data, with all that their cuts and positions hold.
#pragma once

#include "misc/streams/krbinstream.h"
#include "toolpathstrategies/multiblade/cuts/krslice.h"

namespace RotConfSpace {

void WriteSlice(const krSlice& slice, misc::krBinOutputStream& stream);
// Side tilt reports and the helical slice are empty then. Raises when the data end early.
std::shared_ptr<krSlice> ReadSlice(misc::krBinInputStream& stream);

}  // namespace RotConfSpace
