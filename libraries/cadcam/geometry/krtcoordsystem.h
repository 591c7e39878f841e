// Placements of analytic curves: an origin and up to three axes, which are stored as given.
#pragma once

#include <initializer_list>

#include "mathdef/krtvector.h"
#include "misc/krexception.h"

namespace geoDef {

template <class V>
class krTCoordSystem {
 public:
  using Vector = V;

  explicit krTCoordSystem(const Vector& origin, std::initializer_list<Vector> axes = {}) : origin_(origin) {
    for (const Vector& axis : axes) axes_[axisCount_++] = axis;
  }

  const Vector& GetOrigin() const { return origin_; }
  void SetOrigin(const Vector& origin) { origin_ = origin; }
  int GetAxisCount() const { return axisCount_; }
  // Axis 0, 1 or 2; zero where the system has none.
  const Vector& GetAxis(int i) const { return axes_[i]; }

  // Coordinates along axes that the system doesn't have are ignored.
  Vector LocalToWorld(const Vector& local) const {
    const Vector inPlane = origin_ + local.x * axes_[0] + local.y * axes_[1];
    if constexpr (requires { local.z; }) {
      return inPlane + local.z * axes_[2];
    } else {
      return inPlane;
    }
  }

 private:
  Vector origin_, axes_[3];
  int axisCount_ = 0;
};

template <class T>
using krTAbstractCoordSystem2d = krTCoordSystem<mathdef::krTVector2<T>>;
template <class T>
using krTAbstractCoordSystem3d = krTCoordSystem<mathdef::krTVector3<T>>;

template <class T>
class krTijkCoordSystem3d : public krTAbstractCoordSystem3d<T> {
 public:
  using Vector = mathdef::krTVector3<T>;
  krTijkCoordSystem3d(const Vector& origin, const Vector& i, const Vector& j, const Vector& k)
      : krTAbstractCoordSystem3d<T>(origin, {i, j, k}) {}
};

template <class T>
class krTijCoordSystem3d : public krTAbstractCoordSystem3d<T> {
 public:
  using Vector = mathdef::krTVector3<T>;
  krTijCoordSystem3d(const Vector& origin, const Vector& i, const Vector& j)
      : krTAbstractCoordSystem3d<T>(origin, {i, j}) {}
};

template <class T>
class krTiCoordSystem2d : public krTAbstractCoordSystem2d<T> {
 public:
  using Vector = mathdef::krTVector2<T>;
  krTiCoordSystem2d(const Vector& origin, const Vector& i) : krTAbstractCoordSystem2d<T>(origin, {i}) {}
};

// The origin and the first two axes, zero where the system has none; a planar system lies at z = 0. A strict
// call raises for any other number of axes than two.
template <class V>
auto GetijCoordSystem3d(const krTCoordSystem<V>& system, bool strict) {
  if (strict && system.GetAxisCount() != 2) throw misc::krException(0, L"Invalid System of Coordinates");
  using T = decltype(V::x);
  const auto lift = [](const V& v) {
    if constexpr (requires { v.z; }) {
      return v;
    } else {
      return mathdef::krTVector3<T>(v.x, v.y, 0);
    }
  };
  return krTijCoordSystem3d<T>(lift(system.GetOrigin()), lift(system.GetAxis(0)), lift(system.GetAxis(1)));
}
// All three axes; of two axes the third is their cross product. Systems with fewer raise.
template <class T>
krTijkCoordSystem3d<T> GetijkCoordSystem3d(const krTAbstractCoordSystem3d<T>& system) {
  const auto &i = system.GetAxis(0), &j = system.GetAxis(1);
  switch (system.GetAxisCount()) {
    case 0:
      throw misc::krException(0, L"Unable to get Helix coordinates from an krTCoordSystem3d");
    case 1:
      throw misc::krException(0, L"Unable to get Helix coordinates from an krTiCoordSystem3d");
    case 2:
      return {system.GetOrigin(), i, j, i.Cross(j)};
    default:
      return {system.GetOrigin(), i, j, system.GetAxis(2)};
  }
}

}  // namespace geoDef
