/*
 * Cuts a part down to a slot of heights and moves the rest up. Each list is rebuilt piece by
 * piece: straight sides become new cones with interpolated radii, arched ones keep their shape and
 * get a narrower cut, and a lens moves as a whole. The part takes over the new lists at the very
 * end, so a mesh, which raises, leaves it unchanged.
 */
#include "collision/primitives/krcolltoolpart.h"

#include <algorithm>
#include <cmath>

namespace cc {

namespace {

// A cone from 10 to 20 of height 10, clipped to 2..5, gets the radii 12 and 15. The height must
// not be 0; AddClipped has returned before that.
krCollBore ClipCone(const krCollBore& cone, double height, const krCollCut& range) {
  const auto getRadius = [&](double at) { return std::lerp(cone.bottomRadius, cone.topRadius, at / height); };
  return {getRadius(range.lower), getRadius(range.upper)};
}

void AddClipped(const krCollPiece& piece, double shift, double minZ, double maxZ,
                krPrimitiveVector& clipped) {
  RefuseMesh(piece, L"cc::krToolPrimitiveClippingFactory::Visit: not implemented yet");
  krCollPiece result = piece;
  if (piece.As<krCollLens>()) {
    result.z += shift;
    return clipped.Add(result);
  }
  const double height = piece.GetHeight();
  const krCollCut left{std::max(minZ - piece.z, 0.0), std::min(maxZ - piece.z, height)};  // above its bottom
  if (left.upper <= left.lower + kSlack) return;
  result.z = std::max(minZ, piece.z) + shift;
  if (!piece.GetArc()) {
    const krCollBore outer = ClipCone({piece.GetBottomRadius(), piece.GetTopRadius()}, height, left);
    clipped.AddCone(outer.bottomRadius, outer.topRadius, left.upper - left.lower, result.z, piece.origin);
    if (piece.bore) clipped.GetPieces().back().bore = ClipCone(*piece.bore, height, left);
    return;
  }
  if (left.upper - left.lower < height - kSlack) {
    // A cut counts from the bottom of the full shape: of a piece already cut to 3..9, the stretch
    // 1..4 becomes the cut 4..7.
    const double bottom = piece.GetRange().lower;
    if (!piece.cut) result.origin = krCollOrigin::AllSides;
    result.cut = krCollCut{bottom + left.lower, bottom + left.upper};
  }
  if (piece.bore) result.bore = ClipCone(*piece.bore, height, left);
  clipped.Add(result);
}

}  // namespace

void ClipToolPartSlot(krCollToolPart& part, double shift, double minZ, double maxZ) {
  std::vector<krPrimitiveVector> vectors;
  for (const krPrimitiveVector& vector : part.vectors) {
    // With an empty slot no list is kept, and the swap below empties the part.
    if (maxZ - kSlack <= minZ) break;
    krPrimitiveVector clipped(part.tolerance);
    for (const krCollPiece& piece : vector.GetPieces()) AddClipped(piece, shift, minZ, maxZ, clipped);
    if (!clipped.IsEmpty()) vectors.push_back(std::move(clipped));
  }
  part.vectors.swap(vectors);
}

}  // namespace cc
