/*
 * Derives unit directions and shifted points from the contact and centre points that a tool
 * position holds, all through one helper that keeps a zero vector zero, so that a shift along a
 * missing axis or contact line moves nothing.
 */
#include "toolpathstrategies/multiblade/swarf/krswarftoolposition.h"

namespace {

using Point = krSwarfToolPosition::Point;

Point NormalizeOrZero(const Point& way) {
  return way == Point() ? way : way.Normalized();
}

}  // namespace

Point krSwarfToolPosition::CalcNormContacLineDir() const {
  return NormalizeOrZero(CalcContactLine());
}

Point krSwarfToolPosition::CalcNormToolAxis() const {
  return NormalizeOrZero(CalcToolAxis());
}

Point krSwarfToolPosition::CalcSnappedToolAxisIfCAxPos() const {
  constexpr double kCosineOf2Degrees = 0.9993908270200957;
  const Point axis = CalcNormToolAxis();
  // An axis that points down, or a zero one, fails the comparison and comes back as it is.
  return CAxPos_ && axis.z > kCosineOf2Degrees ? Point(0, 0, 1) : axis;
}

Point krSwarfToolPosition::CalcNormMoveDirection(bool lower, bool upper) const {
  Point sum;
  // Both ends count as unit vectors, so the farther centre doesn't outweigh the other; opposite
  // ones cancel out.
  if (lower) sum += NormalizeOrZero(LowerCenterPoint_ - GetLower());
  if (upper) sum += NormalizeOrZero(UpperCenterPoint_ - GetUpper());
  return NormalizeOrZero(sum);
}

Point krSwarfToolPosition::CalcShiftedLowerCenterPoint(double distance) const {
  return LowerCenterPoint_ + distance * CalcNormToolAxis();
}

Point krSwarfToolPosition::CalcShiftedUpperCenterPoint(double distance) const {
  return UpperCenterPoint_ + distance * CalcNormToolAxis();
}

Point krSwarfToolPosition::CalcShiftedLowerContactPoint(double distance) const {
  return GetLower() + distance * CalcNormContacLineDir();
}

Point krSwarfToolPosition::CalcShiftedUpperContactPoint(double distance) const {
  return GetUpper() + distance * CalcNormContacLineDir();
}

void krSwarfToolPosition::ShiftCenterPoints(double distance) {
  // Taken before either centre moves, so both get the same shift.
  const Point shift = distance * CalcNormToolAxis();
  LowerCenterPoint_ += shift;
  UpperCenterPoint_ += shift;
}
