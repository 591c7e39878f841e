// Sorts large arrays with all threads of the parallel loop.
#pragma once

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace misc {

// The order must tell all elements apart: many equal ones would be left to one thread.
template <class T, class Less>
void ParallelSort(std::span<T> elements, const Less& isLess) {
  const size_t threads = krOpenMPParams::GetWorkerCount(), size = elements.size();
  if (threads == 1 || size < 10000) return std::sort(elements.begin(), elements.end(), isLess);

  // Each bucket takes what lies between two elements of a sorted sample.
  const size_t buckets = std::min<size_t>(4 * threads, 256), blocks = buckets;
  std::vector<T> sample;
  for (size_t i = 0; i < 32 * buckets; ++i) sample.push_back(elements[i * size / (32 * buckets)]);
  std::sort(sample.begin(), sample.end(), isLess);
  std::vector<T> limits;
  for (size_t i = 1; i < buckets; ++i) limits.push_back(sample[32 * i]);
  const auto findBucket = [&](const T& element) -> size_t {
    return std::upper_bound(limits.begin(), limits.end(), element, isLess) - limits.begin();
  };
  const auto forEach = [](size_t count, const auto& work) {
    krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(count),
                  [&](int32_t i) { work(static_cast<size_t>(i)); });
  };

  // How many elements each block has for each bucket, then where the first of them goes.
  std::vector<std::vector<size_t>> positions(blocks, std::vector<size_t>(buckets));
  std::vector<uint8_t> bucketOf;
  os::ReserveLarge(bucketOf, size);
  bucketOf.resize(size);
  forEach(blocks, [&](size_t block) {
    for (size_t i = block * size / blocks; i < (block + 1) * size / blocks; ++i) {
      bucketOf[i] = static_cast<uint8_t>(findBucket(elements[i]));
      ++positions[block][bucketOf[i]];
    }
  });
  std::vector<size_t> begins;
  size_t next = 0;
  for (size_t bucket = 0; bucket < buckets; ++bucket) {
    begins.push_back(next);
    for (auto& ofBlock : positions) {
      const size_t count = std::exchange(ofBlock[bucket], next);
      next += count;
    }
  }
  begins.push_back(size);

  std::vector<T> sorted;
  os::ReserveLarge(sorted, size);
  sorted.resize(size);
  forEach(blocks, [&](size_t block) {
    for (size_t i = block * size / blocks; i < (block + 1) * size / blocks; ++i) {
      sorted[positions[block][bucketOf[i]]++] = elements[i];
    }
  });
  forEach(buckets, [&](size_t bucket) {
    const auto begin = sorted.begin() + begins[bucket], end = sorted.begin() + begins[bucket + 1];
    std::sort(begin, end, isLess);
    std::copy(begin, end, elements.begin() + begins[bucket]);
  });
}

}  // namespace misc
