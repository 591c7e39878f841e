/*
 * Compares ParallelSort with std::sort on the same numbers, in random, ascending and descending
 * order and with only three different values.
 */
#include "misc/threads/krparallelsort.h"

#include <gtest/gtest.h>

#include <random>

namespace {

TEST(ParallelSort, EqualsTheSerialOne) {
  std::mt19937 random(1);
  const std::function<uint32_t(uint32_t)> orders[] = {
      [&](uint32_t) { return random(); }, [&](uint32_t) { return random() % 3; },
      [](uint32_t i) { return i; }, [](uint32_t i) { return 1000000 - i; }};
  // 9999 is the largest size left to one thread. 300001 is odd, so the blocks, a multiple of 4,
  // can't all be equally long.
  for (const size_t size : {0u, 1u, 9999u, 10000u, 300001u}) {
    for (const auto& order : orders) {
      std::vector<uint32_t> values(size);
      for (uint32_t i = 0; i < size; ++i) values[i] = order(i);
      std::vector<uint32_t> expected = values;
      std::sort(expected.begin(), expected.end());
      misc::ParallelSort(std::span(values), std::less<>());
      EXPECT_EQ(values, expected) << size;
    }
  }
}

}  // namespace
