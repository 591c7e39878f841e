// Names edges in tables.
#pragma once

#include <algorithm>
#include <cstdint>

namespace cadcam {

// The same from either end.
inline uint64_t GetEdgeKey(uint32_t a, uint32_t b) {
  return uint64_t{std::min(a, b)} << 32 | std::max(a, b);
}

}  // namespace cadcam
