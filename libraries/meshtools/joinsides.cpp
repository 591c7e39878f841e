#include "meshtools/joinsides.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

namespace meshtools {

namespace {

// The sides that no loop has yet.
class FreeSides {
 public:
  explicit FreeSides(const std::vector<DirectedSide>& sides)
      : sides_(sides), order_(sides.size()), isUsed_(sides.size()) {
    std::iota(order_.begin(), order_.end(), 0);
    std::ranges::stable_sort(order_, {}, [&](uint32_t side) { return sides_[side].from; });
  }

  bool IsUsed(uint32_t side) const { return isUsed_[side]; }
  void Use(uint32_t side) { isUsed_[side] = true; }

  // None where the way ends.
  uint32_t FindNext(uint32_t side, const std::function<double(uint32_t, uint32_t)>& turn) const {
    const auto from = [&](uint32_t other) { return sides_[other].from; };
    uint32_t next = kNone;
    for (const uint32_t other : std::ranges::equal_range(order_, sides_[side].to, {}, from)) {
      if (isUsed_[other]) continue;
      if (next == kNone || (turn && turn(side, other) < turn(side, next))) next = other;
    }
    return next;
  }

 private:
  const std::vector<DirectedSide>& sides_;
  std::vector<uint32_t> order_;  // by the points from which they lead
  std::vector<bool> isUsed_;
};

}  // namespace

std::vector<std::vector<uint32_t>> JoinSidesToLoops(const std::vector<DirectedSide>& sides,
                                                    const std::function<double(uint32_t, uint32_t)>& turn) {
  FreeSides free(sides);
  std::vector<std::vector<uint32_t>> loops;
  std::vector<uint32_t> way;
  std::unordered_map<uint32_t, size_t> places;  // of the points on the way
  for (uint32_t first = 0; first < sides.size(); ++first) {
    if (free.IsUsed(first)) continue;
    way.clear();
    places.clear();
    // Wherever the way comes back to one of its points, it leaves a loop behind.
    for (uint32_t side = first; side != kNone; side = way.empty() ? kNone : free.FindNext(way.back(), turn)) {
      free.Use(side);
      places.emplace(sides[side].from, way.size());
      way.push_back(side);
      const auto place = places.find(sides[side].to);
      if (place == places.end()) continue;
      const auto start = way.begin() + static_cast<std::ptrdiff_t>(place->second);
      loops.emplace_back(start, way.end());
      for (auto i = start; i != way.end(); ++i) places.erase(sides[*i].from);
      way.erase(start, way.end());
    }
  }
  return loops;
}

}  // namespace meshtools
