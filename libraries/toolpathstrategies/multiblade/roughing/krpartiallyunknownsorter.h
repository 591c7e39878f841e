// Sorts items of which not all can be compared with each other.
#pragma once

#include <cstddef>
#include <functional>
#include <vector>

namespace RotConfSpace {

enum class krKnownOrder { Unknown, Before, After };

class krPartiallyUnknownSorter {
 public:
  // Where the first item belongs, seen from the second.
  using Compare = std::function<krKnownOrder(size_t, size_t)>;

  // The numbers 0 to count - 1 in their order. Also puts items into order that only others between them
  // relate. Groups that nothing relates follow each other as they came.
  static std::vector<size_t> Sort(size_t count, const Compare& compare);
};

}  // namespace RotConfSpace
