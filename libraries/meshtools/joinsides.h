// The one way along open sides of triangles to loops.
#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <vector>

namespace meshtools {

inline constexpr uint32_t kNone = 0xFFFFFFFF;  // in place of a number

struct DirectedSide {
  uint32_t from, to;  // points
  friend auto operator<=>(const DirectedSide&, const DirectedSide&) = default;
};

// The numbers of the sides on each loop, in their order. As many sides must lead to each point as away from
// it. No loop passes a point twice. Where several sides lead on, the way takes the one with the smallest
// turn(side, next), or the first one.
std::vector<std::vector<uint32_t>> JoinSidesToLoops(
    const std::vector<DirectedSide>& sides, const std::function<double(uint32_t, uint32_t)>& turn = {});

}  // namespace meshtools
