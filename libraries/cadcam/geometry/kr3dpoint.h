// A point as an object in space; it also serves as a direction.
#pragma once

#include "cadcam/geometry/kr3dobjectvisitor.h"
#include "cadcam/geometry/krstraightgeometry.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr3dPoint : public krPointBase<kr3dGeometry<T>> {
 public:
  using krPointBase<kr3dGeometry<T>>::krPointBase;
  using kr3dGeometry<T>::AcceptVisitor;
  void AcceptVisitor(kr3dGeometryVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr3dGeometryConstVisitor<T>& visitor) const override { visitor.Visit(*this); }
};

}  // namespace cadcam
