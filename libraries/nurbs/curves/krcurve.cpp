/*
 * Forwards joining to krCurveInt unless both operands are one object.
 */
#include "nurbs/curves/krcurve.h"

const krCurve& krCurve::operator+=(const krCurve& other) {
  if (&other != this) curve_ += other.curve_;
  return *this;
}
