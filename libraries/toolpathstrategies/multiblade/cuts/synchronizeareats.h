// Gives the cuts of an area positions side by side.
#pragma once

#include <set>

#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

// Each cut gets a position at every t between its ends where another cut of the area has one. Takes out what
// is empty. Gives all t.
std::set<double> SynchronizeAreaTs(krDirRoughingArea& area);

}  // namespace RotConfSpace
