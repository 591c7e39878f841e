// Visitors of the planar curves: one operation for each class.
//
// Results are left in the visitor's own fields. Where a few lambdas do, VisitWith (krvisitwith.h) is shorter.
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"

namespace cadcam {

template <class T>
class kr2dPolyLine;
template <class T>
class kr2dContour;
template <class T>
class kr2dArc;
template <class T>
class kr2dLine;
template <class T>
class kr2dPoint;

template <class T>
class KR_EXPORT kr2dGeometryConstVisitor {
 public:
  virtual void Visit(const kr2dPolyLine<T>& polyline) = 0;
  virtual void Visit(const kr2dContour<T>& contour) = 0;
  virtual void Visit(const kr2dArc<T>& arc) = 0;
  virtual void Visit(const kr2dLine<T>& line) = 0;
  virtual void Visit(const kr2dPoint<T>& point) = 0;
  virtual ~kr2dGeometryConstVisitor() = default;
};

template <class T>
class KR_EXPORT kr2dGeometryVisitor {
 public:
  virtual void Visit(kr2dPolyLine<T>& polyline) = 0;
  virtual void Visit(kr2dContour<T>& contour) = 0;
  virtual void Visit(kr2dArc<T>& arc) = 0;
  virtual void Visit(kr2dLine<T>& line) = 0;
  virtual void Visit(kr2dPoint<T>& point) = 0;
  virtual ~kr2dGeometryVisitor() = default;
};

}  // namespace cadcam
