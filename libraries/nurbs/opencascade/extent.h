// Small files can keep the modeller busy for ever: for each level of entities it calls itself, looks through
// all that lies below, and works out again what is referred to twice.
#pragma once

#include <algorithm>
#include <cstddef>

namespace kit::exchange {

// Of an entity with all that it refers to, each time.
struct Extent {
  static constexpr int kMostLevels = 200;

  double levels = 1, size = 1;

  void Add(const Extent& part, bool countsAsOne) {
    levels = std::max(levels, part.levels + 1);
    size += countsAsOne ? 1 : part.size;
  }
  // In real solids the product of both is up to 16 times the number of entities in the file.
  bool IsTooLarge(size_t entitiesInFile) const {
    return levels > kMostLevels || levels * size > 1e6 + 100 * static_cast<double>(entitiesInFile);
  }
};

}  // namespace kit::exchange
