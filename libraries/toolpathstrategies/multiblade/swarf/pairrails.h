// Leads the rails of a blade beside it.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"
#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

// The rails run along the foot and the top of the blade, or round it. Where the tool's axis goes beside them,
// at the same part of the way along both, above the fillets.
std::vector<krRailPair> PairRails(const krSwarfFlank& flank, const std::vector<krSwarfFlank::Point>& lower,
                                  std::vector<krSwarfFlank::Point> upper);

// For tools that only lean as the blade does: these lines join the rails, too, and lie along the blade's side
// above the fillets.
RotConfSpace::krBladeRulings FindRulings(const krSwarfFlank& flank,
                                         const std::vector<krSwarfFlank::Point>& lower,
                                         std::vector<krSwarfFlank::Point> upper);
