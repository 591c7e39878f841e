// Visitors that handle some classes of planar curves and send the others to one stored function.
#pragma once

#include <boost/function.hpp>
#include <utility>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

// The default function when none is given.
template <class T>
[[noreturn]] void ThrowNotImplemented(const kr2dGeometry<T>&) {
  throw misc::krException(0, L"Not implemented");
}

template <class T>
class KR_EXPORT kr2dGeometryConstVisitorParam : public kr2dGeometryConstVisitor<T> {
 public:
  using Function = boost::function<void(const kr2dGeometry<T>&)>;

  // An empty function raises "call to empty boost::function" when it is needed.
  explicit kr2dGeometryConstVisitorParam(Function function = &ThrowNotImplemented<T>)
      : function_(std::move(function)) {}
  void Visit(const kr2dPolyLine<T>& polyline) override { DefaultFunction(polyline); }
  void Visit(const kr2dContour<T>& contour) override { DefaultFunction(contour); }
  void Visit(const kr2dArc<T>& arc) override { DefaultFunction(arc); }
  void Visit(const kr2dLine<T>& line) override { DefaultFunction(line); }
  void Visit(const kr2dPoint<T>& point) override { DefaultFunction(point); }
  virtual void DefaultFunction(const kr2dGeometry<T>& geometry) { function_(geometry); }

 private:
  Function function_;
};

template <class T>
class KR_EXPORT kr2dGeometryVisitorParam : public kr2dGeometryVisitor<T> {
 public:
  using Function = boost::function<void(kr2dGeometry<T>&)>;

  explicit kr2dGeometryVisitorParam(Function function = &ThrowNotImplemented<T>)
      : function_(std::move(function)) {}
  void Visit(kr2dPolyLine<T>& polyline) override { DefaultFunction(polyline); }
  void Visit(kr2dContour<T>& contour) override { DefaultFunction(contour); }
  void Visit(kr2dArc<T>& arc) override { DefaultFunction(arc); }
  void Visit(kr2dLine<T>& line) override { DefaultFunction(line); }
  void Visit(kr2dPoint<T>& point) override { DefaultFunction(point); }
  virtual void DefaultFunction(kr2dGeometry<T>& geometry) { function_(geometry); }

 private:
  Function function_;
};

// Tells lines and arcs apart: one of the two is set after a visit. Other curves raise "Not implemented".
template <class T>
class KR_EXPORT kr2dArcOrLineConstVisitor : public kr2dGeometryConstVisitorParam<T> {
 public:
  using kr2dGeometryConstVisitorParam<T>::Visit;
  void Visit(const kr2dArc<T>& visited) override { arc = &visited, line = nullptr; }
  void Visit(const kr2dLine<T>& visited) override { line = &visited, arc = nullptr; }

  const kr2dLine<T>* line = nullptr;
  const kr2dArc<T>* arc = nullptr;
};

template <class T>
class KR_EXPORT kr2dArcOrLineVisitor : public kr2dGeometryVisitorParam<T> {
 public:
  using kr2dGeometryVisitorParam<T>::Visit;
  void Visit(kr2dArc<T>& visited) override { arc = &visited, line = nullptr; }
  void Visit(kr2dLine<T>& visited) override { line = &visited, arc = nullptr; }

  kr2dLine<T>* line = nullptr;
  kr2dArc<T>* arc = nullptr;
};

}  // namespace cadcam
