// A straight segment in space; it may have no length.
#pragma once

#include "cadcam/geometry/kr3dobjectvisitor.h"
#include "cadcam/geometry/krstraightgeometry.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr3dLine : public krLineBase<kr3dGeometry<T>> {
 public:
  using krLineBase<kr3dGeometry<T>>::krLineBase;
  using kr3dGeometry<T>::AcceptVisitor;
  void AcceptVisitor(kr3dGeometryVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr3dGeometryConstVisitor<T>& visitor) const override { visitor.Visit(*this); }
};

}  // namespace cadcam
