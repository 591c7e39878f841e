// Points of the plane joined by straight segments.
#pragma once

#include "cadcam/geometry/kr2dgeometryvisitor.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/krstraightgeometry.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr2dPolyLine : public krPolyLineBase<kr2dGeometry<T>, kr2dLine<T>> {
 public:
  using Base = krPolyLineBase<kr2dGeometry<T>, kr2dLine<T>>;
  using Point = krTPoint2d<T>;
  using Iterator = typename std::vector<Point>::const_iterator;
  using Base::Base;

  void AcceptVisitor(kr2dGeometryVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr2dGeometryConstVisitor<T>& visitor) const override { visitor.Visit(*this); }

  using Base::AddPoint;
  void AddPoint(T x, T y) { Base::AddPoint(Point(x, y)); }
  // Appends the source's points; a closed source with two points or more closes this polyline too.
  // An empty source raises 2190.
  void AppendPoints(const kr2dPolyLine& source);
  // The end position raises.
  void RemovePoint(Iterator position);
  // Starts a closed polyline at another of its points. An open one and the end position raise.
  void SetBegin(Iterator position);
  // Turns all points about the origin, counter-clockwise, by an angle in degrees.
  void Rotate(T degrees);

  // Positive when the closed polyline runs counter-clockwise; 0 below two points. An open one raises 2192.
  T SignedArea() const;
  T Area() const { return std::abs(SignedArea()); }
};

}  // namespace cadcam
