// How exactly collisions are found.
#pragma once

#include "mathdef/krunits.h"

namespace cc {

// Lengths that differ by no more than this are the same.
inline constexpr double kSlack = 1e-12;

class krTolerance : public measures::krMeasurable {
 public:
  krTolerance(measures::krUnitsFactory::Units units, double value) : krMeasurable(units), value_(value) {}

  double GetValue() const { return value_; }
  void Scale(measures::krUnitsFactory::Units, const double& factor) override { value_ *= factor; }

 private:
  double value_;
};

}  // namespace cc
