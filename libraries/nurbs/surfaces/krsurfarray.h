// An ordered list of NURBS surfaces, as hosts hand it in and get it back. Copies share the list until one of
// them changes.
#pragma once

#include "misc/krsharedvalue.h"
#include "nurbs/surfaces/krsurface.h"
#include "nurbs/surfaces/krsurfarrayint.h"

// How the toolpath engine sees surfaces, curves and straight edges.
class krSurfEnt;
class krCurvEnt;
class krLineEnt;

class KR_EXPORT krSurfArray {
 public:
  krSurfArray() = default;
  explicit krSurfArray(const krSurfArrayInt& surfaces) : surfaces_(surfaces) {}
  const krSurfArrayInt& GetInt() const { return *surfaces_; }
  // For changes that end before the next copy is made.
  krSurfArrayInt& ChangeInt() { return surfaces_.Change(); }

  size_t Size() const { return surfaces_->Size(); }
  // An index beyond the end raises krKRShapeDepotException 2012.
  krSurface GetSurface(size_t index) const { return krSurface(surfaces_->GetAt(index)); }
  void AddSurface(const krSurface& surface) { surfaces_.Change().AddSurface(surface.GetInt()); }

 private:
  misc::krSharedValue<krSurfArrayInt> surfaces_;
};
