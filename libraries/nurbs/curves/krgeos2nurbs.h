// Analytic curves and lists of points as NURBS curves.
#pragma once

#include "nurbs/curves/krcurve.h"
#include "nurbs/curves/krtnurbscurv.h"

// CS is geoDef::krTAbstractCoordSystem2d<T> or geoDef::krTAbstractCoordSystem3d<T>. What lies in a plane
// becomes a curve in the parameter plane of a surface, the rest a curve in space. Radii that aren't positive
// and arcs without a sweep raise 2069.
template <class T, class CS>
class KR_EXPORT krGeos2Nurbs {
 public:
  using Vector = typename CS::Vector;

  // Runs from 0 to 1.
  static krCurve Convert(const geoDef::krTSegment<T, CS>& segment);
  static krCurve Convert(const geoDef::krTCircle<T, CS>& circle);
  static krCurve Convert(const geoDef::krTArcCircle<T, CS>& arc);
  static krCurve Convert(const geoDef::krTEllipse<T, CS>& ellipse);
  static krCurve Convert(const geoDef::krTArcEllipse<T, CS>& arc);
  // Straight pieces, each 10 long in the parameter. Fewer than two points raise.
  static krCurve Convert(const std::vector<Vector>& points);
  // An arc with equal weights, at most the tolerance off.
  static krCurve ConvertNonRational(const geoDef::krTArcCircle<T, CS>& arc, const T& tolerance);

  // The same curves as plain data, from whatever Convert takes.
  template <class Geometry>
  static geoDef::krTNURBSCurv<Vector> ToNURBSCurve(const Geometry& geometry) {
    return geoDef::krTNURBSCurv<Vector>(*Convert(geometry).GetInt().GetCurve());
  }
  static geoDef::krTNURBSCurv<Vector> ToNonRationalNURBSCurve(const geoDef::krTArcCircle<T, CS>& arc,
                                                              const T& tolerance) {
    return geoDef::krTNURBSCurv<Vector>(*ConvertNonRational(arc, tolerance).GetInt().GetCurve());
  }
};

extern template class KR_EXPORT krGeos2Nurbs<float, geoDef::krTAbstractCoordSystem2d<float>>;
extern template class KR_EXPORT krGeos2Nurbs<float, geoDef::krTAbstractCoordSystem3d<float>>;
extern template class KR_EXPORT krGeos2Nurbs<double, geoDef::krTAbstractCoordSystem2d<double>>;
extern template class KR_EXPORT krGeos2Nurbs<double, geoDef::krTAbstractCoordSystem3d<double>>;
