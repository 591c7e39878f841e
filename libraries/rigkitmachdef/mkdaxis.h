// The axes that move a machine.
#pragma once

#include "misc/krvaluevalidator.h"
#include "rigkitmachdef/mkdcoordinatetransform.h"

namespace rigkit {

// What SetValue says of the value. It is applied all the same.
enum class krAxisValueStatus : int { BelowMinimum = 0, AboveMaximum = 1, Invalid = 2, Valid = 100 };

// Values are degrees or lengths. The limits are not binding.
class KR_EXPORT mkdAxis : public mkdCoordinateTransform {
 public:
  using ValueValidator = misc::krAutoPointer<const misc::krValueValidator>;

  void SetCoordinateSystem(const Matrix& matrix) override;

  // The direction in the machine's frame as the axis stands now.
  const Point& GetAxis() const;
  // The direction in the axis's own coordinate system. A new one is used as it is, without being made a unit
  // vector, from the next movement on.
  const Point& GetInitialDirection() const { return initialDirection_; }
  void SetInitialDirection(const Point& direction);

  double GetValue() const;
  double GetMinValue() const;
  double GetMaxValue() const;
  double GetInitialValue() const;
  krAxisValueStatus SetValue(double value);
  void SetMinValue(double value);
  void SetMaxValue(double value);
  void SetInitialValue(double value);
  // What the current value does to all that the axis carries, in the axis's own coordinate system.
  virtual Matrix CalculateValueMatrix() const = 0;

  // Empty when the axis can stop everywhere.
  const ValueValidator& GetValueValidator() const { return validator_; }
  bool HasValueValidator() const { return validator_.IsSet(); }
  void SetValueValidator(const ValueValidator& validator) { validator_ = validator; }
  // Whether hosts offer a slider for the axis.
  bool GetShowSlider() const { return showSlider_; }
  void SetShowSlider(bool showSlider) { showSlider_ = showSlider; }

 protected:
  // Raises 2189 for a direction without length.
  mkdAxis(const misc::krstring& name, const Point& direction, Units units);
  mkdAxis(const mkdAxis& other);

 private:
  motrex::krAxisNode GetNode() const { return CastMotrexHandle<motrex::krAxisNode>(); }

  Point direction_, initialDirection_;
  double value_ = 0, minValue_ = -1000, maxValue_ = 1000, initialValue_ = 0;
  ValueValidator validator_;
  bool showSlider_ = true;
};

// A positive value turns counter-clockwise when one looks against the direction.
class KR_EXPORT mkdRotationalAxis : public mkdObjectOf<mkdRotationalAxis, mkdAxis> {
 public:
  mkdRotationalAxis(const misc::krstring& name, const Point& direction, const Point& rotationPoint,
                    Units units)
      : mkdObjectOf(name, direction, units), rotationPoint_(rotationPoint) {}
  mkdRotationalAxis(const mkdRotationalAxis& other)
      : mkdObjectOf(other), rotationPoint_(other.GetRotationPoint()) {}

  // Scales the rotation point, and moves what stands turned round it.
  void Scale(Units units, const double& factor) override;

  // A point of the axis's line, in its own coordinate system.
  const Point& GetRotationPoint() const;
  void SetRotationPoint(const Point& point);
  Matrix CalculateValueMatrix() const override;

 private:
  Point rotationPoint_;
};

class KR_EXPORT mkdTranslationalAxis : public mkdObjectOf<mkdTranslationalAxis, mkdAxis> {
 public:
  mkdTranslationalAxis(const misc::krstring& name, const Point& direction, Units units)
      : mkdObjectOf(name, direction, units) {}

  // Scales the limits and the initial value, but not the current one.
  void Scale(Units units, const double& factor) override;
  Matrix CalculateValueMatrix() const override;
};

}  // namespace rigkit
