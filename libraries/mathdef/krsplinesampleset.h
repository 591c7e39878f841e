// Interpolates 3D vectors over a closed parameter range [0, 2] in which 2 meets 0 again, as the directions
// around a blade: linearly in the parameter, or smoothly along the length of a polyline.
#pragma once

#include <map>
#include <utility>
#include <vector>

#include "mathdef/krexactspline.h"
#include "mathdef/krlinearspline.h"
#include "mathdef/krpolynomial.h"

namespace mathdef {

// One polynomial for each coordinate, over the length from t0 on.
struct KR_EXPORT krSplineSegment {
  double t0 = 0;
  krPolynomial<double> x, y, z;

  cadcam::krTPoint3d<double> Evaluate(double length) const;
  cadcam::krTPoint3d<double> FirstDerivative(double length) const;
  cadcam::krTPoint3d<double> SecondDerivative(double length) const;
};

class KR_EXPORT krSplineSampleSet {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using PointMap = std::map<double, Point>;

  // The vectors to interpolate, and the polyline whose length smoothing goes by. Samples with a parameter
  // that is there already are ignored.
  void AddValue(double parameter, const Point& value) { values_.emplace(parameter, value); }
  void AddGeometry(double parameter, const Point& point) { geometry_.emplace(parameter, point); }
  const PointMap& GetValues() const { return values_; }
  const PointMap& GetGeometry() const { return geometry_; }

  // Smooths by a periodic spline through all vectors, or by straight pieces in the middle of both halves of
  // the range with blends between them. Equal geometry points make the periodic spline fail.
  void Smooth(bool blend);
  Point Evaluate(double parameter) const;

  // Linear between the points, constant beyond the first and the last one; zero for an empty map.
  static Point InterpolateClamped(const PointMap& points, double parameter);

 private:
  double GetLength() const;
  double GetLengthBelowEnd(double parameter) const;
  void BuildExactSpline();
  void BuildBlendSegments();
  Point EvaluateLinear(double parameter) const;
  Point EvaluateSmoothed(double parameter) const;

  PointMap values_, geometry_;
  krLinearSpline<double, double> arcLength_;  // empty until smoothing
  krExactSpline<double, Point> spline_;
  std::map<double, krSplineSegment> segments_;  // by their t0
};

class KR_EXPORT krParametricVectorInterpolation {
 public:
  enum Method { NoSmoothing = 0, ExactSpline = 1 };
  using Samples = std::vector<std::pair<double, cadcam::krTPoint3d<double>>>;

  // The vector at each parameter. Methods other than the two raise.
  static std::vector<cadcam::krTPoint3d<double>> MultiBladeVectorInterpolation(
      const Samples& geometry, const Samples& values, const std::vector<double>& parameters, Method method);
};

}  // namespace mathdef
