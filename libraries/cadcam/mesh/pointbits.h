// Points compared and hashed by the bits of their coordinates.
#pragma once

#include <bit>

#include "cadcam/mesh/krindextable.h"
#include "mathdef/krtpoint.h"

namespace cadcam {

// Equal for equal numbers. Not-a-numbers with the same bits are equal too, lest many of them slow the search.
inline uint64_t GetBits(double value) {
  return value == 0 ? 0 : std::bit_cast<uint64_t>(value);
}

template <class T>
bool HaveEqualBits(const krTPoint3d<T>& a, const krTPoint3d<T>& b) {
  return GetBits(a.x) == GetBits(b.x) && GetBits(a.y) == GetBits(b.y) && GetBits(a.z) == GetBits(b.z);
}

template <class T>
uint32_t HashPoint(const krTPoint3d<T>& p) {
  return krIndexTable::Hash({GetBits(p.x), GetBits(p.y), GetBits(p.z)});
}

}  // namespace cadcam
