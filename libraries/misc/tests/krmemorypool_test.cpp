/*
 * Runs a pool of equal-sized nodes through a long random mix of allocations and frees, hands it
 * pointers it must refuse, and uses the list built on such nodes with several element types. Each
 * node is filled with its own mark, which is checked just before the node goes back, so a node
 * that overlaps another shows up as a changed byte.
 */
#include "misc/krmemorypool.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <random>
#include <vector>

#include "misc/krexception.h"

namespace {

TEST(krMemoryPool, NodesNeverOverlapAndEmptyArenasGo) {
  constexpr size_t kSize = 20;
  krMemoryPool pool(kSize, 7);
  struct Node {
    unsigned char* memory;
    unsigned char mark;
  };
  std::vector<Node> nodes;
  std::mt19937 random(1);
  // Moving the last entry into the gap keeps the vector dense, so an index below nodes.size() is a
  // live node.
  const auto release = [&](size_t i) {
    for (size_t byte = 0; byte < kSize; ++byte) ASSERT_EQ(nodes[i].memory[byte], nodes[i].mark);
    pool.Free(nodes[i].memory);
    nodes[i] = nodes.back();
    nodes.pop_back();
  };
  for (int round = 0; round < 20000; ++round) {
    // Phases of 2000 rounds take turns: about 70% allocations in rounds 0 to 1999, about 30% in
    // rounds 2000 to 3999.
    const bool grows = round / 2000 % 2 == 0;
    if (nodes.empty() || random() % 10 < (grows ? 7u : 3u)) {
      nodes.push_back({static_cast<unsigned char*>(pool.Alloc(kSize)), static_cast<unsigned char>(random())});
      std::memset(nodes.back().memory, nodes.back().mark, kSize);
    } else {
      release(random() % nodes.size());
    }
  }
  while (!nodes.empty()) release(nodes.size() - 1);
  EXPECT_EQ(pool.GetArenaCount(), 1u);
}

TEST(krMemoryPool, RefusesWhatIsNoNode) {
  krMemoryPool pool(16, 4), other(16, 4);
  EXPECT_THROW(pool.Alloc(17), misc::krException);
  char* node = static_cast<char*>(pool.Alloc(16));
  // The middle of a node, the address just behind it, and a node of another pool.
  for (void* wrong : {static_cast<void*>(node + 8), static_cast<void*>(node + 16), other.Alloc(16)})
    EXPECT_THROW(pool.Free(wrong), misc::krException);
  pool.Free(nullptr);
  pool.Free(node);
}

TEST(krPooledList, BehavesLikeAList) {
  krPooledList<misc::krstring> list;
  for (int i = 0; i < 2000; ++i) list.push_back(misc::ToString(i));
  // The copy is made first, as declarators are initialised from left to right.
  krPooledList<misc::krstring> copy = list, moved = std::move(list);
  EXPECT_EQ(copy, moved);
  list.assign(3, L"again");
  copy = moved;
  moved.clear();
  EXPECT_EQ(copy.size(), 2000u);
  EXPECT_EQ(list.back().Wide(), L"again");
}

template <class T>
void ExpectValues(T a, T b) {
  const std::vector<T> values{a, b};
  // For int both arguments have the same type, as a pair of iterators would; they must still mean
  // a count and a value.
  EXPECT_EQ(krPooledList<T>(2, a), krPooledList<T>({a, a}));
  EXPECT_EQ(krPooledList<T>(values.begin(), values.end()).back(), b);
}

TEST(krPooledList, TakesValuesOfAnySize) {
  ExpectValues<char>('a', 'b');
  ExpectValues<int>(1, 2);
  ExpectValues<std::array<short, 5>>({1}, {2});
  ExpectValues<double>(1, 2);
}

}  // namespace
