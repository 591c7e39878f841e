#include "collision/primitives/krtoolrotationcenterfinder.h"

namespace cc {

void krToolRotationCenterFinder::Visit(const krCollPiece& piece) {
  if (piece.As<krCollLens>() || (center_ && piece.z > lowestZ_)) return;
  lowestZ_ = piece.z;
  const krCollArc arc = piece.GetArc().value_or(krCollArc{});
  const bool isRound = piece.As<krCollSphere>() || piece.As<krCollTorus>();
  // About the centre of a flat arc, high above the piece, the tool would swing instead of tip.
  if (isRound && arc.centreHeight <= piece.GetRange().upper + 1e-6) {
    center_ = Center{piece.GetFrameHeight() + arc.centreHeight, arc.centreRadius};
  } else {
    center_ = Center{piece.z, piece.GetBottomRadius()};
  }
}

}  // namespace cc
