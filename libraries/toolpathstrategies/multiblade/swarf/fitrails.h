// Chooses how a tool leans along a blade that it cuts with its side.
#pragma once

#include <functional>

#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"
#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

// Whether a tool that stands about there meets more than the blade's side.
using krBlockedTest = std::function<bool(const cc::krStaticPos&)>;

// How a tool leans along the blade: wherever it fits best and nothing is in the way, hardly more than the
// rails' pairs do, wherever its flutes fit while a short tool keeps its holder off the blade, as the
// blade's sides do above its fillets, or from there on wherever it fits best.
enum class krSwarfLean { Freely, Little, OffHolder, AsBlade, FreelyFromBlade };

inline bool MayLeanFar(krSwarfLean lean) {
  return lean != krSwarfLean::Little && lean != krSwarfLean::AsBlade;
}

// How far a tool leans along its way, in radians. Beside a blade whose lines lie askew to the way it may lean
// as they do, stand upright to the way, or anything between. Where there is no way, or no line, it's 0.
double MeasureLean(const cc::krStaticPos::Point& axis, const cc::krStaticPos::Point& line,
                   const cc::krStaticPos::Point& way);

// The flank fits a twisted blade best a little askew, however the rails were paired. So the upper end runs
// ahead or behind along its rail, and far beyond the blade's lines only where the tool then lies clearly
// closer. The test gets tools that are let down as far as fillets and the floor allow. A tool that
// leans little, or as the blade does, needs none.
std::vector<krRailPair> FitRails(const krSwarfFlank& flank, const std::vector<krRailPair>& rails,
                                 const krBullNoseDropper& floor, krSwarfLean lean,
                                 const krBlockedTest& isBlocked, const RotConfSpace::krBladeRulings& rulings);
