// What the constructors of tools check with.
//
// Conditions say what is right, so that a value that is no number fails.
#pragma once

#include <cmath>

#include "misc/krcadcamexception.h"

namespace cadcam {

// How far dimensions may pass a limit: the first allows for rounding only, the second also for lengths that
// were stored with few decimals.
constexpr double kSlack = 1e-12, kLengthSlack = 1e-6;

inline void Require(bool condition, int code) {
  if (!condition) throw krcadcamException(code);
}
// Infinite values fail too.
inline void RequireAtLeast(double value, double smallest, int code) {
  Require(value >= smallest && std::isfinite(value), code);
}
inline void RequireAbove(double value, double limit, int code) {
  Require(value > limit && std::isfinite(value), code);
}
inline void RequirePositive(double value, int code) {
  RequireAbove(value, kSlack, code);
}

// What the checks raise becomes the cause of the code.
template <class Checks>
void Construct(int code, const Checks& checks) {
  try {
    checks();
  } catch (const misc::krException& cause) {
    throw krcadcamException(code, &cause);
  }
}

}  // namespace cadcam
