// The base of the curves in space: point, line and polyline. They have a direction of travel.
#pragma once

#include "cadcam/geometry/kr3dobjectvisitor.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr3dGeometry : public kr3dObject<T> {
 public:
  using Coordinate = T;
  using Point = krTPoint3d<T>;
  using Box = kr3dBoundingBox<T>;

  void AcceptVisitor(kr3dObjectVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr3dObjectVisitor<T>& visitor) const override { visitor.Visit(*this); }
  // Calls the visitor's operation for the curve's own class.
  virtual void AcceptVisitor(kr3dGeometryVisitor<T>& visitor) = 0;
  virtual void AcceptVisitor(kr3dGeometryConstVisitor<T>& visitor) const = 0;
  virtual Point GetStartPoint() const = 0;
  virtual Point GetEndPoint() const = 0;
  virtual bool IsValid(T tolerance) const = 0;
  virtual T GetLength() const = 0;
  // Turns the direction of travel around. A point raises "Not implemented".
  virtual void Reverse() { throw misc::krException(0, L"Not implemented"); }
};

}  // namespace cadcam
