// Fixed parts of a machine's kinematics: transforms, mounts for tools and heads, and spindles.
#pragma once

#include "rigkitmachdef/mkdkinematicobject.h"

namespace rigkit {

// What it carries gets its coordinate system times its transformation, the identity except for axes.
class KR_EXPORT mkdCoordinateTransform : public mkdObjectOf<mkdCoordinateTransform, mkdKinematicObject> {
 public:
  using mkdObjectOf::mkdObjectOf;

  // Scales the base matrix.
  void Scale(Units units, const double& factor) override;
  void SetCoordinateSystem(const Matrix& matrix) override;

  // The coordinate system of what the object carries.
  const Matrix& GetPropagatedMatrix() const;
  // The matrix of the definition file. Simulation and post-processors go by it, but it moves nothing here.
  const Matrix& GetBaseMatrix() const { return baseMatrix_; }
  void SetBaseMatrix(const Matrix& matrix) { baseMatrix_ = matrix; }

 protected:
  void SetTransformation(const Matrix& transformation);

 private:
  void Propagate();

  Matrix transformation_, baseMatrix_, propagatedMatrix_;
};

// Where a magazine's objects can be mounted.
class KR_EXPORT mkdMountAdapter : public mkdObjectOf<mkdMountAdapter, mkdCoordinateTransform> {
 public:
  using mkdObjectOf::mkdObjectOf;
};

// A spindle, which turns either a workpiece or a tool holder.
class KR_EXPORT mkdRevolvingSet : public mkdObjectOf<mkdRevolvingSet, mkdCoordinateTransform> {
 public:
  mkdRevolvingSet(const misc::krstring& name, bool isWorkpieceSpindle, Units units)
      : mkdObjectOf(name, units), isWorkpieceSpindle_(isWorkpieceSpindle) {}

  bool IsWorkpieceSpindle() const { return isWorkpieceSpindle_; }
  bool IsHolderSpindle() const { return !isWorkpieceSpindle_; }
  void SetWorkpieceSpindle(bool isWorkpieceSpindle) { isWorkpieceSpindle_ = isWorkpieceSpindle; }
  void SetHolderSpindle(bool isHolderSpindle) { isWorkpieceSpindle_ = !isHolderSpindle; }
  // A workpiece spindle that is oriented the other way, or a tool spindle that turns the other way.
  bool IsReversed() const { return isReversed_; }
  void SetReversed(bool isReversed) { isReversed_ = isReversed; }

 private:
  bool isWorkpieceSpindle_, isReversed_ = false;
};

}  // namespace rigkit
