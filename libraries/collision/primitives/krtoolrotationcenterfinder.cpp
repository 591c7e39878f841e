#include "collision/primitives/krtoolrotationcenterfinder.h"

namespace cc {

void krToolRotationCenterFinder::Visit(const krCollPiece& piece) {
  if (piece.As<krCollLens>() || (center_ && piece.z > lowestZ_)) return;
  lowestZ_ = piece.z;
  if (piece.As<krCollSphere>() || piece.As<krCollTorus>()) {
    const krCollArc arc = *piece.GetArc();
    center_ = Center{piece.GetFrameHeight() + arc.centreHeight, arc.centreRadius};
  } else {
    center_ = Center{piece.z, piece.GetBottomRadius()};
  }
}

}  // namespace cc
