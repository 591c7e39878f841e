// A NURBS curve, as hosts hand it in and get it back: drive curves, containment curves, trim curves.
// Copies share the curve until one of them changes.
#pragma once

#include "nurbs/curves/krcurveint.h"

class KR_EXPORT krCurve {
 public:
  using spaceModel = krCurveSpace;

  // The constructors and operations are those of krCurveInt, with its exceptions.
  krCurve(const std::vector<cadcam::krTPoint3d<double>>& points, const std::vector<double>& weights,
          short degree, const std::vector<double>& knots)
      : curve_(points, weights, degree, knots) {}
  krCurve(const std::vector<cadcam::krControlPoint>& points, short degree, const std::vector<double>& knots)
      : curve_(points, degree, knots) {}
  krCurve(const std::vector<cadcam::krPointUV>& points, const std::vector<double>& weights, short degree,
          const std::vector<double>& knots)
      : curve_(points, weights, degree, knots) {}
  krCurve(const std::vector<cadcam::krUVControlPoint>& points, short degree, const std::vector<double>& knots)
      : curve_(points, degree, knots) {}
  explicit krCurve(const krCurveInt& curve) : curve_(curve) {}
  const krCurveInt& GetInt() const { return curve_; }

  bool EvaluatePoint(double t, cadcam::krTPoint3d<double>& point) const {
    return curve_.EvaluatePoint(t, point);
  }
  bool EvaluateTangent(double t, bool normalise, cadcam::krTPoint3d<double>& tangent) const {
    return curve_.EvaluateTangent(t, normalise, tangent);
  }
  std::vector<cadcam::krControlPoint> GetCurveNet() const { return curve_.GetCurveNet(); }
  std::vector<cadcam::krUVControlPoint> GetCurveUVNet() const { return curve_.GetCurveUVNet(); }
  short GetDegree() const { return curve_.GetDegree(); }
  std::vector<double> GetKnotVector() const { return curve_.GetKnotVector(); }
  spaceModel GetSpaceModel() const { return curve_.GetSpaceModel(); }
  bool IsClosed() const { return curve_.IsClosed(); }
  bool IsPeriodic() const { return curve_.IsPeriodic(); }
  bool IsRational() const { return curve_.IsRational(); }
  double Length() const { return curve_.Length(); }
  void Reverse() { curve_.Reverse(); }
  void Trim(double first, double last) { curve_.Trim(first, last); }

  // Joins the other curve to the end of this one. A curve added to itself stays as it is; a + a is a twice.
  const krCurve& operator+=(const krCurve& other);
  krCurve operator+(const krCurve& other) const { return krCurve(curve_ + other.curve_); }

 private:
  krCurveInt curve_;
};
