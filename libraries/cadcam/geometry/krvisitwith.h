// A visitor made of lambdas, for planar curves.
//
//   const double height = VisitWith(geometry, krOverloaded{
//       [](const kr2dArc<double>& arc) { return arc.GetRadius(); },
//       [](const kr2dGeometry<double>&) { return 0.0; }});
//
// The lambda for the geometry's own class is preferred to the one for all curves.
#pragma once

#include <optional>
#include <type_traits>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kroverloaded.h"

namespace cadcam {

namespace detail_ {

template <class T, class Function, class Result>
class FunctionVisitor final : public kr2dGeometryConstVisitor<T> {
 public:
  explicit FunctionVisitor(Function& function) : function_(function) {}
  void Visit(const kr2dPolyLine<T>& polyline) override { result = function_(polyline); }
  void Visit(const kr2dContour<T>& contour) override { result = function_(contour); }
  void Visit(const kr2dArc<T>& arc) override { result = function_(arc); }
  void Visit(const kr2dLine<T>& line) override { result = function_(line); }
  void Visit(const kr2dPoint<T>& point) override { result = function_(point); }

  std::optional<Result> result;

 private:
  Function& function_;
};

}  // namespace detail_

// Calls the function with the geometry as its own class and returns the answer, whose type all lambdas share.
// A class of a host's own, which calls none of a visitor's operations, raises "Not implemented".
template <class T, class Function>
auto VisitWith(const kr2dGeometry<T>& geometry, Function&& function) {
  using Result = std::invoke_result_t<Function&, const kr2dLine<T>&>;
  if constexpr (std::is_void_v<Result>) {
    VisitWith(geometry, [&](const auto& own) { return function(own), true; });
  } else {
    detail_::FunctionVisitor<T, std::remove_reference_t<Function>, Result> visitor(function);
    geometry.AcceptVisitor(visitor);
    if (!visitor.result) throw misc::krException(0, L"Not implemented");
    return *std::move(visitor.result);
  }
}

}  // namespace cadcam
