// The type codes of toolpath records in binary files.
#pragma once

#include <bit>
#include <cstdint>

namespace cadcam {

enum class krMoveCode : int32_t { FiveAxis = 1, ThreeAxis = 2, SixAxis = 3, MarkedFiveAxis = 4 };
enum class krSectionCode : int32_t { Contour = 0, Link = 1 };
enum class krSectionFitCode : int32_t { PolyLine = 0, Helix = 1 };

// Markers of this type are not stored.
constexpr uint32_t kUnstoredMarker = 4;

// Markers find their move by its value. Not-a-numbers match too, or one of them would make a file unreadable.
inline bool IsSameMoveKey(double a, double b) {
  return a == b || std::bit_cast<uint64_t>(a) == std::bit_cast<uint64_t>(b);
}

}  // namespace cadcam
