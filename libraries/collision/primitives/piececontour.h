// Pieces as half-profiles: x is the distance from the tool axis, y the height above the tip.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "collision/primitives/krcollpiece.h"

namespace cc {

// The side of a piece, from the bottom to the top: one line or one arc. Of a lens it is the lower cap, of a
// ball or torus the whole outer half circle. A piece with a bore raises.
KR_EXPORT cadcam::kr2dContour<double> GetContour(const krCollPiece& piece);

}  // namespace cc
