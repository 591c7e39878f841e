// Visitors of the objects in space.
//
// An object visitor tells shapes, meshes and curves apart; a shape or curve visitor then tells its own class.
#pragma once

#include <utility>

#include "cadcam/geometry/kr3dobject.h"

namespace cadcam {

template <class T>
class kr3dShape;
template <class T>
class krTMesh;
template <class T>
class kr3dGeometry;

// A visitor that only reads overrides the const operations; the others come there by themselves.
template <class T>
class KR_EXPORT kr3dObjectVisitor {
 public:
  virtual void Visit(const kr3dShape<T>& shape) = 0;
  virtual void Visit(kr3dShape<T>& shape) { Visit(std::as_const(shape)); }
  virtual void Visit(const krTMesh<T>& mesh) = 0;
  virtual void Visit(krTMesh<T>& mesh) { Visit(std::as_const(mesh)); }
  virtual void Visit(const kr3dGeometry<T>& geometry) = 0;
  virtual void Visit(kr3dGeometry<T>& geometry) { Visit(std::as_const(geometry)); }
  virtual ~kr3dObjectVisitor() = default;
};

template <class T>
class krBox;
template <class T>
class krCylinder;
template <class T>
class krCone;
template <class T>
class krClosedTorus;
template <class T>
class krTruncatedCone;
template <class T>
class krSphere;

template <class T>
class KR_EXPORT kr3dShapeVisitor {
 public:
  virtual void Visit(const krBox<T>& box) = 0;
  virtual void Visit(const krCylinder<T>& cylinder) = 0;
  virtual void Visit(const krCone<T>& cone) = 0;
  virtual void Visit(const krClosedTorus<T>& torus) = 0;
  virtual void Visit(const krTruncatedCone<T>& cone) = 0;
  virtual void Visit(const krSphere<T>& sphere) = 0;
  virtual ~kr3dShapeVisitor() = default;
};

template <class T>
class kr3dPolyLine;
template <class T>
class kr3dLine;
template <class T>
class kr3dPoint;

template <class T>
class KR_EXPORT kr3dGeometryConstVisitor {
 public:
  virtual void Visit(const kr3dPolyLine<T>& polyline) = 0;
  virtual void Visit(const kr3dLine<T>& line) = 0;
  virtual void Visit(const kr3dPoint<T>& point) = 0;
  virtual ~kr3dGeometryConstVisitor() = default;
};

template <class T>
class KR_EXPORT kr3dGeometryVisitor {
 public:
  virtual void Visit(kr3dPolyLine<T>& polyline) = 0;
  virtual void Visit(kr3dLine<T>& line) = 0;
  virtual void Visit(kr3dPoint<T>& point) = 0;
  virtual ~kr3dGeometryVisitor() = default;
};

}  // namespace cadcam
