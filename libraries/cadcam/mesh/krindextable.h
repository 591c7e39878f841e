// An open hash table of 32-bit indices: finds equal elements of an array without copying them.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <initializer_list>
#include <vector>

#include "platform/os/largepages.h"

namespace cadcam {

class krIndexTable {
 public:
  // Grows beyond the expected count as needed.
  explicit krIndexTable(size_t expected = 0)
      : slots_(MakeSlots(std::bit_ceil(std::max<size_t>(512, expected) * 2))) {}

  // Keeps its size.
  void Clear() {
    std::fill(slots_.begin(), slots_.end(), Slot());
    count_ = 0;
  }

  static uint32_t Hash(std::initializer_list<uint64_t> values) {
    uint64_t hash = 0;
    for (const uint64_t value : values) {
      hash = (hash ^ value) * 0x9E3779B97F4A7C15;
      hash ^= hash >> 32;
    }
    return static_cast<uint32_t>(hash);
  }

  // The index in the table for which isEqual(index) holds, or else the new one, which is entered.
  template <class Function>
  uint32_t FindOrInsert(uint32_t hash, uint32_t index, const Function& isEqual) {
    size_t i = hash & (slots_.size() - 1);
    for (; slots_[i].index != kNone; i = (i + 1) & (slots_.size() - 1)) {
      if (slots_[i].hash == hash && isEqual(slots_[i].index)) return slots_[i].index;
    }
    slots_[i] = {hash, index};
    if (++count_ > slots_.size() / 2) Grow();
    return index;
  }

 private:
  static constexpr uint32_t kNone = 0xFFFFFFFF;
  struct Slot {
    uint32_t hash = 0;
    uint32_t index = kNone;
  };

  static std::vector<Slot> MakeSlots(size_t count) {
    std::vector<Slot> slots;
    os::ReserveLarge(slots, count);
    slots.resize(count);
    return slots;
  }

  void Grow() {
    std::vector<Slot> slots = MakeSlots(2 * slots_.size());
    for (const Slot& slot : slots_) {
      if (slot.index == kNone) continue;
      size_t i = slot.hash & (slots.size() - 1);
      while (slots[i].index != kNone) i = (i + 1) & (slots.size() - 1);
      slots[i] = slot;
    }
    slots_.swap(slots);
  }

  std::vector<Slot> slots_;
  size_t count_ = 0;
};

}  // namespace cadcam
