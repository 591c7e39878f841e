// A point as a planar geometry of no length; reversing it raises "Not implemented".
#pragma once

#include "cadcam/geometry/kr2dgeometryvisitor.h"
#include "cadcam/geometry/krstraightgeometry.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr2dPoint : public krPointBase<kr2dGeometry<T>> {
 public:
  using krPointBase<kr2dGeometry<T>>::krPointBase;
  void AcceptVisitor(kr2dGeometryVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr2dGeometryConstVisitor<T>& visitor) const override { visitor.Visit(*this); }
};

}  // namespace cadcam
