// The base of everything that stands in space: curves, primitive solids and triangle meshes.
//
// Reading an object through const is safe from many threads at once; boxes are returned by value.
#pragma once

#include "mathdef/krboundingbox.h"
#include "misc/krautopointer.h"
#include "misc/krexception.h"

namespace cadcam {

template <class T>
class kr3dObjectVisitor;
template <class T>
class kr3dGeometryVisitor;
template <class T>
class kr3dGeometryConstVisitor;

template <class T>
class KR_EXPORT kr3dObject {
 public:
  // Calls the visitor's operation for a shape, a mesh or a curve; see kr3dobjectvisitor.h.
  virtual void AcceptVisitor(kr3dObjectVisitor<T>& visitor) = 0;
  virtual void AcceptVisitor(kr3dObjectVisitor<T>& visitor) const = 0;
  virtual kr3dBoundingBox<T> GetBoundingBox() const = 0;
  virtual ~kr3dObject() = default;

 protected:
  kr3dObject() = default;
  kr3dObject(const kr3dObject&) = default;
  kr3dObject& operator=(const kr3dObject&) = default;
};

}  // namespace cadcam
