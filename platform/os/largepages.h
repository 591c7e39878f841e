// Large memory pages for big arrays: filling fresh memory then costs a fraction, above all on virtual
// machines.
#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <vector>

#include "platform/os/krexport.h"

namespace os {

// Wishes for large pages in fresh memory. Does nothing for small blocks or where there are none.
KR_EXPORT void UseLargePages(void* begin, size_t size);

// Another array for the elements of a vector, in large pages from the first touch.
template <class T>
void ReserveExactlyLarge(std::vector<T>& elements, size_t capacity) {
  std::vector<T> larger;
  larger.reserve(capacity);
  UseLargePages(larger.data(), larger.capacity() * sizeof(T));
  larger.insert(larger.end(), std::make_move_iterator(elements.begin()),
                std::make_move_iterator(elements.end()));
  elements.swap(larger);
}

// Room for count elements. A vector that has some already gets twice as much at least, so that it can grow
// in many steps.
template <class T>
void ReserveLarge(std::vector<T>& elements, size_t count) {
  if (count > elements.capacity()) {
    ReserveExactlyLarge(elements, std::max(count, 2 * elements.capacity()));
  }
}

template <class T>
std::vector<T> CopyLarge(const std::vector<T>& elements) {
  std::vector<T> copy;
  ReserveLarge(copy, elements.size());
  copy = elements;
  return copy;
}

}  // namespace os
