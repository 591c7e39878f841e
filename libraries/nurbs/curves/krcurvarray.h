// An ordered list of NURBS curves, as hosts hand it in and get it back. Copies share the list until one of
// them changes.
#pragma once

#include "misc/krsharedvalue.h"
#include "nurbs/curves/krcurvarrayint.h"
#include "nurbs/curves/krcurve.h"

class KR_EXPORT krCurvArray {
 public:
  krCurvArray() = default;
  explicit krCurvArray(const krCurvArrayInt& curves) : curves_(curves) {}
  const krCurvArrayInt& GetInt() const { return *curves_; }
  // For changes that end before the next copy is made.
  krCurvArrayInt& ChangeInt() { return curves_.Change(); }

  size_t Size() const { return curves_->Size(); }
  // An index beyond the end raises krKRShapeDepotException 2012 here and below.
  krCurve GetCurve(size_t index) const { return krCurve(curves_->GetAt(index)); }
  krCurve operator[](size_t index) const { return GetCurve(index); }
  void SetCurve(const krCurve& curve, size_t index) { curves_.Change().SetCurve(curve.GetInt(), index); }
  void AddCurve(const krCurve& curve) { curves_.Change().AddCurve(curve.GetInt()); }
  // An array added to itself is there twice.
  void AddCurves(const krCurvArray& other) { curves_.Change().Append(*krCurvArray(other).curves_); }

 private:
  misc::krSharedValue<krCurvArrayInt> curves_;
};

struct KR_EXPORT krCurveArrayUtils {
  // See krCurvArrayInt::ConcatenateCurves.
  static void ConcatenateCurves(krCurvArray& curves, double tolerance);
};
