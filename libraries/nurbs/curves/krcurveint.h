// One NURBS curve, in space or in the parameter plane of a surface, with the planar geometry that it was made
// from.
//
// Copies share the curve until one of them changes. Reading through const is safe from many threads at once.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dgeometry.h"
#include "mathdef/krboundingbox.h"
#include "nurbs/kit/kitcurve.h"

namespace cadcam {

struct krPointUV {
  double u = 0, v = 0;
  friend bool operator==(const krPointUV&, const krPointUV&) = default;
};

}  // namespace cadcam

// Where a curve lives. The numbers stand in files.
enum class krCurveSpace : int {
  noSpace = 0,      // an empty curve
  nativeSpace = 1,  // like parameterUV; only stored curves have it
  euclidean3d = 2,
  parameterUV = 3
};

class KR_EXPORT krCurveInt {
 public:
  using Geometry = misc::krAutoPointer<const cadcam::kr2dGeometry<double>>;

  krCurveInt() = default;  // an empty curve
  // Knots are kept as given, also unclamped ones: the curve runs from knot [degree] to knot [points.size()].
  // Raises krKRShapeDepotException: 2090 without points, 2091 without knots, 2062 and 2082 for numbers that
  // don't fit together, 2081 for a weight of nearly 0, 2092 for anything else that makes no curve.
  krCurveInt(const std::vector<cadcam::krTPoint3d<double>>& points, const std::vector<double>& weights,
             short degree, const std::vector<double>& knots);
  krCurveInt(const std::vector<cadcam::krPointUV>& points, const std::vector<double>& weights, short degree,
             const std::vector<double>& knots);
  // Control points have their coordinates multiplied by the weight. The planar geometry is what contours of
  // the curve show instead of it; it must not change any more.
  krCurveInt(const std::vector<cadcam::krControlPoint>& points, short degree,
             const std::vector<double>& knots, krCurveSpace space = krCurveSpace::euclidean3d,
             const Geometry& geometry = {});
  krCurveInt(const std::vector<cadcam::krUVControlPoint>& points, short degree,
             const std::vector<double>& knots);
  // A curve that kit::CheckCurve accepts, or else 2092.
  krCurveInt(kit::Curve curve, krCurveSpace space);

  // Null for an empty curve.
  const kit::Curve* GetCurve() const { return curve_.Get(); }
  const Geometry& GetCadCamGeo() const { return geometry_; }
  krCurveSpace GetSpaceModel() const { return space_; }

  // An empty curve raises 2084 here and below. The nets raise 2097 for a curve of another space.
  std::vector<cadcam::krControlPoint> GetCurveNet() const;
  std::vector<cadcam::krUVControlPoint> GetCurveUVNet() const;
  std::vector<double> GetKnotVector() const { return GetChecked().knots; }
  short GetDegree() const { return static_cast<short>(GetChecked().degree); }

  // Parameters beyond an end count as that end; false for one that is no number.
  bool EvaluatePoint(double t, cadcam::krTPoint3d<double>& point) const;
  // The first derivative, or its direction. False also where a direction is asked for and there is none.
  bool EvaluateTangent(double t, bool normalise, cadcam::krTPoint3d<double>& tangent) const;
  double Length() const;
  bool IsClosed() const;
  // Closed, and smooth where the ends meet.
  bool IsPeriodic() const;
  bool IsRational() const;

  // What changes the curve drops the planar geometry.
  void Reverse();
  // Keeps the piece between two parameters. A parameter within a millionth of the domain's length of an end
  // leaves that end as it is. Raises for parameters in the wrong order or without a value, and for a domain
  // that has no room for that margin.
  void Trim(double first, double last);
  // Cuts a loop of a parameter plane back to a box; see kit::CutLoopToBox. Nothing left makes the curve
  // empty.
  void Trim(const cadcam::kr2dBoundingBox<double>& box, double tolerance);
  // Adds a straight piece of this length at both ends; the parameters in between stay. Closed curves don't
  // change.
  void Extend(double distance);
  // Appends another curve of the same space, or raises 2094. Gaps get a straight piece.
  krCurveInt& operator+=(const krCurveInt& other) { return *this = *this + other; }
  krCurveInt operator+(const krCurveInt& other) const { return Join(std::vector{*this, other}); }
  // All curves in their order; a single one stays as it is, unless it is to end where it begins, as rings do.
  static krCurveInt Join(const std::vector<krCurveInt>& curves, bool isRing = false);

 private:
  const kit::Curve& GetChecked() const;
  void SetCurve(kit::Curve curve);

  misc::krAutoPointer<const kit::Curve> curve_;
  krCurveSpace space_ = krCurveSpace::noSpace;
  bool hasNoZ_ = false;  // every z was DBL_MAX; the curve has 0 there
  Geometry geometry_;
};
