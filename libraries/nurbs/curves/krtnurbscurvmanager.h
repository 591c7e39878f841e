// Makes and keeps one NURBS curve for callers that work with plain data.
#pragma once

#include "nurbs/curves/krgeos2nurbs.h"

// Places of a curve with their parameters, and whatever lies between them.
template <class V>
struct krSampledPath {
  using T = decltype(V::x);

  virtual ~krSampledPath() = default;
  virtual V Evaluate(T parameter) const = 0;

  std::vector<V> points;
  std::vector<T> parameters;
};

// V is a 2D or 3D vector of float or double. In the plane, curves in space keep their x and y. Each operation
// that makes a curve replaces the last one, or leaves it alone and raises 2069.
template <class V>
class KR_EXPORT krTNURBSCurvManager {
 public:
  using T = decltype(V::x);
  template <class CS>
  using Convertor = krGeos2Nurbs<T, CS>;

  // Empty at first.
  geoDef::krTNURBSCurv<V> GetNURBSCurve() const { return geoDef::krTNURBSCurv<V>(curve_); }
  void SetNURBSCurve(const geoDef::krTNURBSCurv<V>& curve) { SetCurve({curve.GetCurve()}); }
  // Keeps one copy; without one the curve becomes empty again.
  void BackupCurve() { saved_ = curve_; }
  void RestoreCurve() { curve_ = saved_; }

  // Passes all points at their parameters.
  void Interpolate(const krSampledPath<V>& path, short degree);
  // A cubic that passes all points with these derivatives by the length of the way from point to point.
  void FitFirstDerivatives(const std::vector<V>& points, const std::vector<V>& derivatives);

  template <class CS>
  void CreateCircle(const geoDef::krTCircle<T, CS>& circle) {
    curve_ = *Convertor<CS>::Convert(circle).GetInt().GetCurve();
  }
  template <class CS>
  void CreateArc(const geoDef::krTArcCircle<T, CS>& arc) {
    curve_ = *Convertor<CS>::Convert(arc).GetInt().GetCurve();
  }
  template <class CS>
  void CreateNonRationalArc(const geoDef::krTArcCircle<T, CS>& arc, const T& tolerance) {
    curve_ = *Convertor<CS>::ConvertNonRational(arc, tolerance).GetInt().GetCurve();
  }
  template <class CS>
  void CreateEllipse(const geoDef::krTEllipse<T, CS>& ellipse) {
    curve_ = *Convertor<CS>::Convert(ellipse).GetInt().GetCurve();
  }
  template <class CS>
  void CreateEllipticArc(const geoDef::krTArcEllipse<T, CS>& arc) {
    curve_ = *Convertor<CS>::Convert(arc).GetInt().GetCurve();
  }

 private:
  void SetCurve(const kit::Result<kit::Curve>& curve);

  kit::Curve curve_, saved_;
};

extern template class krTNURBSCurvManager<mathdef::krTVector2<float>>;
extern template class krTNURBSCurvManager<mathdef::krTVector2<double>>;
extern template class krTNURBSCurvManager<mathdef::krTVector3<float>>;
extern template class krTNURBSCurvManager<mathdef::krTVector3<double>>;
