// The progress of work in a known number of steps, as fractions.
#pragma once

#include <cstdint>

class krProgressStep {
 public:
  explicit krProgressStep(uint64_t stepCount) : step_(1 / static_cast<double>(stepCount)) {}

  // Where the next step ends.
  double NextValue() const { return value_ + step_; }
  // Goes there.
  double Advance() { return value_ = NextValue(); }

 private:
  double step_;
  double value_ = 0;
};
