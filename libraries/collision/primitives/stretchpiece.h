// Lengthens a piece along the tool axis, so that no gap is left to its neighbour.
#pragma once

#include "collision/primitives/krcollpiece.h"

namespace cc {

// What touches overlaps by so much.
inline constexpr double kPieceOverlap = 1e-6;

// Moves the top up, or the bottom down, by the distance and the overlap. Cylinders grow, cones go on along
// their slope and barrels and cut pieces along their arc. Where that ends, or where it leads beyond the
// widest radius, the piece stays as it is, and a cylinder that bridges the distance is returned.
KR_EXPORT std::optional<krCollPiece> StretchUp(krCollPiece& piece, double distance, double widest);
KR_EXPORT std::optional<krCollPiece> StretchDown(krCollPiece& piece, double distance, double widest);

}  // namespace cc
