// Lays the flank of a tool against a blade.
#pragma once

#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

// How far both ends of the tool's axis have to go outwards, so that the flank cuts nothing and leaves as
// little as it can where it has flutes. The ends lie beside the foot and the top of the blade, and the tool
// stands on their line. Ends that keep their direction move alike.
struct krSwarfShift {
  double lower = 0, upper = 0;
};
krSwarfShift LayFlank(const krSwarfFlank& flank, const cc::krStaticPos& tool, const krRailPair& ends);
