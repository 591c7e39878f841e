// Whole solids that are checked against each other: objects, groups of them, and the checker.
//
// Shapes never change; where an object stands does. A checker and its objects serve one thread at a time.
#pragma once

#include <optional>
#include <vector>

#include "collision/checking/krshape.h"
#include "misc/krstring.h"

// Each code has one fixed text.
class KR_EXPORT krSolidAdaptersException : public misc::krExceptionOf<krSolidAdaptersException> {
 public:
  explicit krSolidAdaptersException(unsigned int code, const misc::krException* earlier = nullptr);
};

namespace solid {
class krCollSolidObject;
}

namespace collision {

class KR_EXPORT krCollObject {
 public:
  using Matrix = cadcam::krMatrix<double, 4, 4>;
  using Box = cadcam::kr3dBoundingBox<double>;
  using Pointer = misc::krAutoPointer<krCollObject>;

  virtual ~krCollObject() = default;
  virtual Pointer Clone() const = 0;
  virtual Box GetBoundingBox() const = 0;  // empty for an empty group
  virtual void CollectObjects(std::vector<const solid::krCollSolidObject*>& objects) const = 0;
  virtual bool Contains(const krCollObject& other) const { return this == &other; }

  // The placement in the world.
  const Matrix& GetMatrix() const { return matrix_; }
  virtual void SetMatrix(const Matrix& matrix) { matrix_ = matrix; }

  misc::krstring name;
  uint32_t filterBits = 0;  // for the ignore masks of checkers

 private:
  Matrix matrix_;
};

// Shares its members with others.
class KR_EXPORT krCollGroup : public krCollObject {
 public:
  Pointer Clone() const override { return misc::MakeAutoPointer<krCollGroup>(*this); }
  Box GetBoundingBox() const override;
  void CollectObjects(std::vector<const solid::krCollSolidObject*>& objects) const override;
  bool Contains(const krCollObject& other) const override;
  // Puts all members at the same place.
  void SetMatrix(const Matrix& matrix) override;

  // An object that is in the group already, also within another one, raises; so does the group itself.
  void Add(const Pointer& object);
  void Remove(const Pointer& object);
  const std::vector<Pointer>& GetMembers() const { return members_; }

 private:
  std::vector<Pointer> members_;
};

}  // namespace collision

namespace solid {

class KR_EXPORT krCollSolidObject : public collision::krCollObject {
 public:
  // The local matrix places the shape in the object.
  explicit krCollSolidObject(const dt::krShape& shape, const Matrix& localMatrix = {})
      : shape_(shape), localMatrix_(localMatrix) {}

  Pointer Clone() const override { return misc::MakeAutoPointer<krCollSolidObject>(*this); }
  Box GetBoundingBox() const override { return shape_.GetBoundingBox(GetPlacement()); }
  void CollectObjects(std::vector<const krCollSolidObject*>& objects) const override {
    objects.push_back(this);
  }
  const dt::krShape& GetShape() const { return shape_; }
  const Matrix& GetLocalMatrix() const { return localMatrix_; }
  Matrix GetPlacement() const { return GetMatrix() * localMatrix_; }

 private:
  dt::krShape shape_;
  Matrix localMatrix_;
};

// Two objects or groups against each other; what is within one of them is never compared.
class KR_EXPORT krCollSolidChecker {
 public:
  using Pointer = collision::krCollObject::Pointer;
  using Point = dt::Point;

  // The clearances run from the largest to the smallest. They count double: 1 keeps the objects 2 apart.
  krCollSolidChecker(const Pointer& first, const Pointer& second, const std::vector<double>& clearances);

  // Whether the objects come closer than a clearance allows. The level is the last such clearance then.
  bool Test();
  int GetLevel() const { return level_; }
  bool IsAtLastLevel() const { return level_ + 1 == static_cast<int>(clearances_.size()); }
  // The distance with its points; about 3e38 and the points as they were when there is nothing to compare.
  double GetClosestPair(Point& first, Point& second) const;

  // Test leaves out objects that have one of these filter bits.
  uint32_t firstIgnoreMask = 0, secondIgnoreMask = 0;

 private:
  Pointer first_, second_;
  std::vector<double> clearances_;
  int level_ = 0;
};

}  // namespace solid
