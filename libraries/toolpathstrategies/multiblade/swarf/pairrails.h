// Leads the rails of a blade beside it.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/swarf/fitrails.h"

// The rails run along the foot and the top of the blade, or round it. Where the tool's axis goes beside them,
// at the same part of the way along both, above the fillets and what else the tool doesn't reach on the
// floor. The feet of wide fillets are longer than the blade. So for tools that lean as the blade does, or
// from there on, the lower rail follows the blade's sides down to the hub instead, unless the blade leans
// over so far that they aren't found there.
std::vector<krRailPair> PairRails(const krSwarfFlank& flank, const std::vector<krSwarfFlank::Point>& lower,
                                  std::vector<krSwarfFlank::Point> upper, const krBullNoseDropper& floor,
                                  krSwarfLean lean);
