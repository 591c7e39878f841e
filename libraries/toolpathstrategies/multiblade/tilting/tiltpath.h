// The path of the tool's direction along a cut, through the maps of its positions.
//
// Closed cuts end with the direction that they begin with.
#pragma once

#include <optional>

#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// One direction for all positions. False, and nothing changed, when there is none.
bool TiltSingleDirection(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos);
// Narrows the maps down to one angle to the rotator's axis. False when there is none.
bool TiltCommonPolar(krCut& cut, krPositionTiltInfos& infos);
// Narrows the maps down to what the targets near each position span. The window is as long as a stretch of
// the cut.
void TiltWindowBand(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos, bool isClosed,
                    double window);

// The slowest turn, in radians a length, with which a path through all reduced maps exists; they keep what
// such a path can reach. Without one, the cut is to be split where the tool would have to turn too fast:
// nothing is returned, and that position is marked.
std::optional<double> FindSlopeBound(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos,
                                     bool isClosed);

// Gives the positions their directions, with as few bends as the maps allow.
void SmoothTiltPath(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos, bool isClosed,
                    double slopeBound, krTiltSmoothing smoothing);

}  // namespace RotConfSpace
