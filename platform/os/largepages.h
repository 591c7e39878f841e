// Large memory pages for big arrays: filling fresh memory then costs a fraction, above all on virtual
// machines.
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "misc/krexport.h"

namespace os {

// Wishes for large pages in fresh memory. Does nothing for small blocks or where there are none.
KR_EXPORT void UseLargePages(void* begin, size_t size);

// Room for count elements. A vector that has some already gets twice as much at least, so that it can grow
// in many steps.
template <class T>
void ReserveLarge(std::vector<T>& elements, size_t count) {
  if (count <= elements.capacity()) return;
  elements.reserve(std::max(count, 2 * elements.capacity()));
  UseLargePages(elements.data(), elements.capacity() * sizeof(T));
}

}  // namespace os
