// Large arrays that all threads fill.
#pragma once

#include <cstddef>
#include <vector>

#include "platform/os/krexport.h"
#include "platform/os/largepages.h"

namespace misc {

// Has all threads touch fresh memory. The system clears its pages then, which often takes longer than to fill
// them.
KR_EXPORT void FetchPages(void* begin, size_t size);

template <class T>
std::vector<T> MakeLargeArray(size_t count) {
  std::vector<T> elements;
  os::ReserveLarge(elements, count);
  FetchPages(elements.data(), count * sizeof(T));
  elements.resize(count);
  return elements;
}

}  // namespace misc
