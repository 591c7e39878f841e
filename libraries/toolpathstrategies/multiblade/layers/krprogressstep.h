// The progress of work in a known number of steps, as fractions.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

class krProgressStep {
 public:
  explicit krProgressStep(uint64_t stepCount) : step_(1 / static_cast<double>(stepCount)) {}

  double GetValue() const { return std::min<double>(1, value_); }
  // Where the next step ends. Work that takes more steps than it was thought to stays at its end.
  double NextValue() const { return std::min(1.0, value_ + step_); }
  // Goes there. Layers that are made side by side share the steps.
  double Advance() { return std::min(1.0, value_ += step_); }

 private:
  double step_;
  std::atomic<double> value_ = 0;
};
