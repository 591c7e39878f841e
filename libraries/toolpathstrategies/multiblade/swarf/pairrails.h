// Leads the rails of a blade beside it.
#pragma once

#include <functional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"
#include "toolpathstrategies/multiblade/swarf/fitrails.h"

// The rails run along the foot and the top of the blade, or round it. Where the tool's axis goes beside them,
// at the same part of the way along both, above the fillets and what else the tool doesn't reach on the
// lowest surface that it stands on. The feet of wide fillets are longer than the blade. So for tools that
// lean as the blade does, or from there on, the lower rail follows the blade's sides down to the hub instead,
// unless the blade leans over so far that they aren't found there.
std::vector<krRailPair> PairRails(const krSwarfFlank& flank, const std::vector<krSwarfFlank::Point>& lower,
                                  std::vector<krSwarfFlank::Point> upper, const krBullNoseDropper& lowest,
                                  krSwarfLean lean);

struct krBladeRail {
  // How far along the part a point lies.
  using GetT = std::function<double(const krSwarfFlank::Point&)>;
  std::vector<krSwarfFlank::Point> points;
  GetT getT;
};
// The lines that join the rails beside the flanks, which are given without their fillets. The radius is that
// of the tool. Below a shroud, blades have two fillets, which may meet. Where the flanks still have rests of
// the fillets at their foot, lines may begin above those.
RotConfSpace::krBladeRulings FindRulings(const meshtools::krMeshes& flanks, krBladeRail lower,
                                         krBladeRail upper, double radius, bool isBelowShroud,
                                         bool leavesOutFillets = false);
