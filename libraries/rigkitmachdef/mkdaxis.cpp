/*
 * Turns an axis value into a matrix and hands it down to what the axis carries. SetValue and
 * SetCoordinateSystem both end in SetTransformation with the result of CalculateValueMatrix, which
 * the rotational and the translational axis each supply. Once a simulation node is attached, the
 * getters read from it and new limits go to it as well as to the fields, while the calls that
 * would move the axis here assert.
 */
#include "rigkitmachdef/mkdaxis.h"

namespace rigkit {

mkdAxis::mkdAxis(const misc::krstring& name, const Point& direction, Units units)
    : mkdCoordinateTransform(name, units),
      direction_(direction.Normalized()),
      initialDirection_(direction_) {}

mkdAxis::mkdAxis(const mkdAxis& other)
    : mkdCoordinateTransform(other),
      direction_(other.GetAxis().Normalized()),
      initialDirection_(other.initialDirection_),
      value_(other.value_),
      minValue_(other.minValue_),
      maxValue_(other.maxValue_),
      initialValue_(other.initialValue_),
      validator_(other.validator_),
      showSlider_(other.showSlider_) {}

void mkdAxis::SetCoordinateSystem(const Matrix& matrix) {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdAxis::SetCoordinateSystem");
  // Starts from the initial direction, not from the last result, so that repeated calls do not add
  // up their turns.
  direction_ = Point(initialDirection_).Transform(matrix, true);
  // Skips the version of mkdCoordinateTransform, which would first propagate with the old
  // transformation. The matrix must be stored before SetTransformation, which multiplies by it.
  mkdKinematicObject::SetCoordinateSystem(matrix);
  SetTransformation(CalculateValueMatrix());
}

const mkdKinematicObject::Point& mkdAxis::GetAxis() const {
  return HasMotrexHandle() ? GetNode().GetAxis() : direction_;
}

void mkdAxis::SetInitialDirection(const Point& direction) {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdAxis::SetInitialDirection");
  initialDirection_ = direction;
}

double mkdAxis::GetValue() const {
  return HasMotrexHandle() ? GetNode().GetValue() : value_;
}
double mkdAxis::GetMinValue() const {
  return HasMotrexHandle() ? GetNode().GetMinValue() : minValue_;
}
double mkdAxis::GetMaxValue() const {
  return HasMotrexHandle() ? GetNode().GetMaxValue() : maxValue_;
}
double mkdAxis::GetInitialValue() const {
  return HasMotrexHandle() ? GetNode().GetInitialValue() : initialValue_;
}

krAxisValueStatus mkdAxis::SetValue(double value) {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdAxis::SetValue");
  value_ = value;
  SetTransformation(CalculateValueMatrix());
  // The validator outranks the limits, which have a tolerance of 1e-6: with a maximum of 1000, the
  // value 1000.0000005 is Valid and 1000.00001 is AboveMaximum.
  if (validator_ && !validator_->IsValid(value)) return krAxisValueStatus::Invalid;
  if (value < minValue_ - 1e-6) return krAxisValueStatus::BelowMinimum;
  if (value > maxValue_ + 1e-6) return krAxisValueStatus::AboveMaximum;
  return krAxisValueStatus::Valid;
}

void mkdAxis::SetMinValue(double value) {
  if (HasMotrexHandle()) GetNode().SetMinValue(static_cast<float>(value));
  minValue_ = value;
}
void mkdAxis::SetMaxValue(double value) {
  if (HasMotrexHandle()) GetNode().SetMaxValue(static_cast<float>(value));
  maxValue_ = value;
}
void mkdAxis::SetInitialValue(double value) {
  if (HasMotrexHandle()) GetNode().SetInitialValue(static_cast<float>(value));
  initialValue_ = value;
}

// Moves what a turned axis carries. On others all stays, also where a host has placed it.
void mkdRotationalAxis::Scale(Units, const double& factor) {
  const Matrix before = HasMotrexHandle() ? Matrix() : CalculateValueMatrix();
  SetRotationPoint(GetRotationPoint() * static_cast<float>(factor));
  // A turn of 180 degrees about z through (10, 0, 0) shifts by (20, 0, 0); a factor of 2 makes
  // that (40, 0, 0), so it is propagated again. At 0 degrees both matrices are the identity and
  // nothing moves.
  if (HasMotrexHandle() || CalculateValueMatrix() == before) return;
  try {
    SetTransformation(CalculateValueMatrix());
  } catch (const misc::krException&) {
    // The simulation itself moves what it has taken over.
  }
}

const mkdKinematicObject::Point& mkdRotationalAxis::GetRotationPoint() const {
  return HasMotrexHandle() ? CastMotrexHandle<motrex::krRotationAxisNode>().GetRotationPoint()
                           : rotationPoint_;
}

void mkdRotationalAxis::SetRotationPoint(const Point& point) {
  if (HasMotrexHandle()) CastMotrexHandle<motrex::krRotationAxisNode>().SetRotationPoint(point);
  rotationPoint_ = point;
}

mkdKinematicObject::Matrix mkdRotationalAxis::CalculateValueMatrix() const {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdRotationalAxis::CalculateValueMatrix");
  Matrix matrix;
  // Takes the initial direction because Propagate multiplies by the coordinate system afterwards;
  // with the turned direction it would count twice.
  matrix.SetRotationAroundAxis(GetInitialDirection(), rotationPoint_, static_cast<float>(GetValue()));
  return matrix;
}

void mkdTranslationalAxis::Scale(Units, const double& factor) {
  SetMaxValue(GetMaxValue() * factor);
  SetMinValue(GetMinValue() * factor);
  SetInitialValue(GetInitialValue() * factor);
}

mkdKinematicObject::Matrix mkdTranslationalAxis::CalculateValueMatrix() const {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdTranslationalAxis::CalculateValueMatrix");
  Matrix matrix;
  // The length of the direction counts: after SetInitialDirection with (0, 0, 2), a value of 5
  // moves by 10.
  matrix.SetTranslation(GetInitialDirection() * static_cast<float>(GetValue()));
  return matrix;
}

}  // namespace rigkit
