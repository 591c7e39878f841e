/*
 * Lays the primitives of all parts end to end in one list and judges from that list whether the
 * tool ever narrows upwards.
 */
#include "collision/checking/krcolltool.h"

#include <algorithm>
#include <iterator>

namespace cc {

krCollTool::krCollTool(std::array<std::vector<krCollPrimitive>, PartCount> parts, double extenderValue,
                       double radius)
    : extenderValue_(extenderValue), radius_(radius) {
  for (size_t part = 0; part < PartCount; ++part) {
    std::move(parts[part].begin(), parts[part].end(), std::back_inserter(primitives_));
    // The end of one part is the start of the next: parts of 2, 0 and 3 primitives give 0, 2, 2,
    // 5, so an empty part yields an empty span.
    first_[part + 1] = primitives_.size();
  }
}

bool krCollTool::WidensUpwards() const {
  constexpr double kSame = 1e-9;
  return std::ranges::all_of(primitives_, [&](const krCollPrimitive& lower) {
    const krCollPiece& piece = lower.GetPiece();
    if (piece.As<krCollMesh>() || piece.bore || piece.GetTopRadius() < piece.GetMaxRadius() - kSame)
      return false;
    return std::ranges::all_of(primitives_, [&](const krCollPrimitive& upper) {
      // Only pieces that end higher matter, and each must begin at least as wide as the lower one
      // is at its widest.
      return upper.GetTop() <= lower.GetTop() + kSame ||
             upper.GetPiece().GetBottomRadius() >= piece.GetMaxRadius() - kSame;
    });
  });
}

}  // namespace cc
