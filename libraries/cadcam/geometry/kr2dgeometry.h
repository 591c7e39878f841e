// The planar curves: point, line, arc, polyline, and the contour that chains them.
//
// Every curve has a direction of travel, from its start point to its end point. Reading a curve through const
// is safe from many threads at once. Boxes are computed at each call: loops fetch them once.
#pragma once

#include "mathdef/krboundingbox.h"
#include "misc/krautopointer.h"
#include "misc/krexception.h"

namespace cadcam {

template <class T>
class kr2dGeometryVisitor;
template <class T>
class kr2dGeometryConstVisitor;

template <class T>
class KR_EXPORT kr2dGeometry {
 public:
  using Coordinate = T;
  using Point = krTPoint2d<T>;
  using Box = kr2dBoundingBox<T>;

  // Calls the visitor's operation for the geometry's own class; see kr2dgeometryvisitor.h.
  virtual void AcceptVisitor(kr2dGeometryVisitor<T>& visitor) = 0;
  virtual void AcceptVisitor(kr2dGeometryConstVisitor<T>& visitor) const = 0;
  virtual Box GetBoundingBox() const = 0;
  virtual Point GetStartPoint() const = 0;
  virtual Point GetEndPoint() const = 0;
  // Whether the geometry can be used. Only contours look at the tolerance: the largest gap between elements.
  virtual bool IsValid(T tolerance) const = 0;
  virtual T GetLength() const = 0;
  // Turns the direction of travel around. A point raises "Not implemented".
  virtual void Reverse() { throw misc::krException(0, L"Not implemented"); }
  virtual ~kr2dGeometry() = default;

 protected:
  kr2dGeometry() = default;
  kr2dGeometry(const kr2dGeometry&) = default;
  kr2dGeometry& operator=(const kr2dGeometry&) = default;
};

}  // namespace cadcam
