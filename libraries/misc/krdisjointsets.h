// Joins sets, each of which is known by its first member.
#pragma once

#include <algorithm>
#include <numeric>
#include <vector>

namespace misc {

class krDisjointSets {
 public:
  explicit krDisjointSets(size_t size) : parents_(size) {
    std::iota(parents_.begin(), parents_.end(), size_t(0));
  }

  size_t Find(size_t i) {
    while (parents_[i] != i) i = parents_[i] = parents_[parents_[i]];
    return i;
  }
  void Join(size_t i, size_t j) {
    const auto [first, second] = std::minmax({Find(i), Find(j)});
    parents_[second] = first;
  }

 private:
  std::vector<size_t> parents_;
};

}  // namespace misc
