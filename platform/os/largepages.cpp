#include "platform/os/largepages.h"

#include <sys/mman.h>

#include <cstdint>

namespace os {

void UseLargePages(void* begin, size_t size) {
  constexpr uintptr_t kPage = 4096, kLargePage = 2 << 20;
  if (size < 2 * kLargePage) return;
  // Whole mappings, down to their first page: realloc can't move one whose parts differ.
  const uintptr_t first = reinterpret_cast<uintptr_t>(begin) / kPage * kPage;
  const uintptr_t end = reinterpret_cast<uintptr_t>(begin) + size;
  madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}

}  // namespace os
