// How a blade leans: the straight lines between its foot and its top.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"
#include "toolpathstrategies/multiblade/swarf/railcurves.h"

// The lines that join the rails beside the flanks, which are given without their fillets. The radius is that
// of the tool. Below a shroud, blades have two fillets, which may meet. Where the flanks still have rests of
// the fillets at their foot, lines may begin above those.
RotConfSpace::krBladeRulings FindRulings(const meshtools::krMeshes& flanks, krBladeRail lower,
                                         krBladeRail upper, double radius, bool isBelowShroud,
                                         bool leavesOutFillets = false);
