// Points in space joined by straight segments.
#pragma once

#include "cadcam/geometry/kr3dline.h"
#include "cadcam/geometry/krstraightgeometry.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr3dPolyLine : public krPolyLineBase<kr3dGeometry<T>, kr3dLine<T>> {
 public:
  using Base = krPolyLineBase<kr3dGeometry<T>, kr3dLine<T>>;
  using Point = krTPoint3d<T>;
  using Iterator = typename std::vector<Point>::const_iterator;
  using Base::Base;

  using kr3dGeometry<T>::AcceptVisitor;
  void AcceptVisitor(kr3dGeometryVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr3dGeometryConstVisitor<T>& visitor) const override { visitor.Visit(*this); }

  // Unlike in the plane, a closed source doesn't close this polyline, and an empty one is no error.
  void AppendPoints(const kr3dPolyLine& source);
  // Starts a closed polyline at another of its points. An open one and the end position raise.
  void SetBegin(Iterator position);
};

}  // namespace cadcam
