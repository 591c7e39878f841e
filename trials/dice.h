/*
 * Draws random numbers that repeat for the same seed.
 */
#pragma once

#include <cmath>
#include <cstdint>
#include <random>

namespace trials {

class Dice {
 public:
  explicit Dice(uint64_t seed) : random_(seed * 0x9E3779B97F4A7C15 + 1) {}
  double Get(double low, double high) {
    // The upper 53 bits give a share from 0 to just below 1, so Pick(1, 8) can return 8 but not 9.
    return low + (high - low) * static_cast<double>(random_() >> 11) * 0x1p-53;
  }
  bool Is(double probability) { return Get(0, 1) < probability; }
  int Pick(int low, int high) { return static_cast<int>(std::floor(Get(low, high + 1))); }

 private:
  std::mt19937_64 random_;
};

}  // namespace trials
