/*
 * Writes one byte per 4096 from several threads, in blocks of 256 KiB; ranges below 1 MiB are left
 * alone.
 */
#include "misc/threads/krlargearray.h"

#include <algorithm>
#include <cstdint>

#include "misc/threads/krparallelfor.h"

namespace misc {

void FetchPages(void* begin, size_t size) {
  constexpr size_t kPage = 4096, kBlock = 1 << 18;
  if (size < 4 * kBlock) return;
  // Volatile keeps the writes from being optimised away.
  auto* const bytes = static_cast<volatile std::byte*>(begin);
  krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>((size + kBlock - 1) / kBlock), [&](int32_t block) {
    const size_t end = std::min((block + size_t{1}) * kBlock, size);
    for (size_t i = block * kBlock; i < end; i += kPage) bytes[i] = std::byte{0};
  });
}

}  // namespace misc
