// How exactly collisions are found.
#pragma once

#include <algorithm>

#include "mathdef/krunits.h"

namespace cc {

class krTolerance : public measures::krMeasurable {
 public:
  krTolerance(measures::krUnitsFactory::Units units, double value) : krMeasurable(units), value_(value) {}

  double GetValue() const { return value_; }
  void Scale(measures::krUnitsFactory::Units, const double& factor) override { value_ *= factor; }

 private:
  double value_;
};

// The tolerances of the finer and finer steps of a search.
class krCollAccuracy {
 public:
  explicit krCollAccuracy(const krTolerance& tolerance)
      : refinement_(std::min(tolerance.GetValue() / 4,
                             tolerance.GetUnits() == measures::krUnitsFactory::Metric ? 0.0025 : 0.0001)),
        current_(refinement_) {}

  // A quarter of the level before; level 0 is a quarter of the tolerance, but never coarse.
  double GetLevel(int level) const { return refinement_ / static_cast<double>(uint64_t{1} << (2 * level)); }
  double GetCurrent() const { return current_; }
  // Makes the current tolerance finer; a scale of 1 or less changes nothing.
  void SetScale(double scale) {
    if (scale > 1) current_ = refinement_ / scale;
  }

 private:
  double refinement_, current_;
};

}  // namespace cc
