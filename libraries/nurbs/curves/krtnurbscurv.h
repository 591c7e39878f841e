// A NURBS curve as plain data, in the coordinate type of its points.
#pragma once

#include "cadcam/geometry/krtgeometry.h"
#include "nurbs/kit/kitcurve.h"

namespace geoDef {

// Control points have their coordinates multiplied by the weight. The degree is the number of knots, less
// that of control points, less 1.
template <class P>
class krTNURBSCurv {
 public:
  using T = decltype(P::x);

  krTNURBSCurv() = default;  // no curve yet
  // Raises krgeoDefException: 2009 without control points, 2010 without knots, 2068 unless each point has a
  // weight. Nothing else is looked at.
  krTNURBSCurv(const std::vector<T>& weights, const std::vector<P>& points, const std::vector<T>& knots)
      : weights_(weights), points_(points), knots_(knots) {
    if (points.empty()) throw krgeoDefException(2009);
    if (knots.empty()) throw krgeoDefException(2010);
    if (weights.size() != points.size()) throw krgeoDefException(2068);
  }
  // Points of a plane lose their z.
  explicit krTNURBSCurv(const kit::Curve& curve) : knots_(curve.knots.begin(), curve.knots.end()) {
    for (const cadcam::krControlPoint& p : curve.points) {
      weights_.push_back(static_cast<T>(p.weight));
      P& point = points_.emplace_back();
      point.x = static_cast<T>(p.x);
      point.y = static_cast<T>(p.y);
      if constexpr (kIsInSpace) point.z = static_cast<T>(p.z);
    }
  }

  const std::vector<T>& GetWeights() const { return weights_; }
  const std::vector<P>& GetPoints() const { return points_; }
  const std::vector<T>& GetKnots() const { return knots_; }
  kit::Curve GetCurve() const {
    kit::Curve curve{static_cast<int>(knots_.size()) - static_cast<int>(points_.size()) - 1,
                     {},
                     {knots_.begin(), knots_.end()}};
    for (size_t i = 0; i < points_.size(); ++i) {
      const P& p = points_[i];
      double z = 0;
      if constexpr (kIsInSpace) z = p.z;
      curve.points.push_back({p.x, p.y, z, weights_[i]});
    }
    return curve;
  }

 private:
  static constexpr bool kIsInSpace = requires(P p) { p.z; };

  std::vector<T> weights_;
  std::vector<P> points_;
  std::vector<T> knots_;
};

}  // namespace geoDef
