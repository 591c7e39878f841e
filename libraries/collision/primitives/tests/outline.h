// What a list of pieces looks like: its radii at a height above the tool tip.
#pragma once

#include <algorithm>

#include "collision/primitives/krcollprimitive.h"
#include "collision/primitives/krprimitivevector.h"

namespace cc {

struct Outline {
  explicit Outline(const std::vector<krCollPiece>& pieces) : primitives(pieces.begin(), pieces.end()) {}
  explicit Outline(const krPrimitiveVector& vector) : Outline(vector.GetPieces()) {}

  // 0 where there is nothing.
  double GetRadius(double z) const {
    double radius = 0;
    for (const krCollPrimitive& primitive : primitives) {
      radius = std::max(radius, primitive.GetElement().RadiusInHoehe(z));
    }
    return radius;
  }
  // Of the bore, by the pieces' records.
  double GetBoreRadius(double z) const {
    for (const krCollPrimitive& primitive : primitives) {
      const krCollPiece& piece = primitive.GetPiece();
      if (!piece.bore || z < piece.z || z > piece.GetTop()) continue;
      return std::lerp(piece.bore->bottomRadius, piece.bore->topRadius, (z - piece.z) / piece.GetHeight());
    }
    return 0;
  }

  std::vector<krCollPrimitive> primitives;
};

}  // namespace cc
