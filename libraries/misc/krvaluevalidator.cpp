/*
 * Checks values against a grid of steps or a list, with tolerances for rounding.
 */
#include "misc/krvaluevalidator.h"

#include <algorithm>
#include <cmath>

#include "misc/krstring.h"

namespace misc {

krValueValidator::~krValueValidator() = default;

bool krSteppingBasedDiscreteValueValidator::IsValid(double value) const {
  if (value < minimum_ - 1e-12 || value > maximum_ + 1e-12) return false;
  const double rest = std::abs(std::fmod(value - minimum_, step_));
  // Rounding can leave almost a whole step: fmod(0.3, 0.1) is just under 0.1, so both ends count.
  // Step 0 gives NaN, which fails both tests.
  return rest <= 1e-5 || std::abs(rest - std::abs(step_)) <= 1e-5;
}

bool krListBasedDiscreteValueValidator::IsValid(double value) const {
  return values_.empty() ||
         std::any_of(values_.begin(), values_.end(), [&](double valid) { return krAreEqual(valid, value); });
}

}  // namespace misc
