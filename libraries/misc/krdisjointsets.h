// Joins sets, each of which is known by its first member.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <vector>

namespace misc {

class krDisjointSets {
 public:
  explicit krDisjointSets(size_t size) : parents_(size) { std::iota(parents_.begin(), parents_.end(), 0); }
  // Each member leads to an earlier one of its set, the first one to itself.
  explicit krDisjointSets(std::vector<uint32_t> parents) : parents_(std::move(parents)) {}

  uint32_t Find(uint32_t i) {
    while (parents_[i] != i) i = parents_[i] = parents_[parents_[i]];
    return i;
  }
  void Join(uint32_t i, uint32_t j) {
    const auto [first, second] = std::minmax({Find(i), Find(j)});
    parents_[second] = first;
  }

 private:
  std::vector<uint32_t> parents_;
};

}  // namespace misc
