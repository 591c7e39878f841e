// A straight segment of the plane; it may have no length.
#pragma once

#include "cadcam/geometry/kr2dgeometryvisitor.h"
#include "cadcam/geometry/krstraightgeometry.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr2dLine : public krLineBase<kr2dGeometry<T>> {
 public:
  using krLineBase<kr2dGeometry<T>>::krLineBase;
  void AcceptVisitor(kr2dGeometryVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr2dGeometryConstVisitor<T>& visitor) const override { visitor.Visit(*this); }
};

}  // namespace cadcam
