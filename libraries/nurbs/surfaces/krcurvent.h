// A curve and a straight edge, as the toolpath engine gets them.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "nurbs/curves/krcurveint.h"
#include "nurbs/kit/kitpolyline.h"

class KR_EXPORT krCurvEnt {
 public:
  // An empty curve raises krKRShapeDepotException 2070.
  explicit krCurvEnt(const krCurveInt& curve);
  const krCurveInt& GetCurve() const { return curve_; }

  // Of the curve that was given: what Extend adds lies beyond them.
  double GetStartParameter() const { return range_.low; }
  double GetEndParameter() const { return range_.high; }
  // The point, then the derivatives up to the order. An order above 3 raises 2043, a parameter that is no
  // number 2075.
  std::vector<cadcam::krTPoint3d<double>> Evaluate(unsigned order, double t,
                                                   kit::Side side = kit::Side::Right) const;

  // A polyline within the tolerance, with the curve's parameter at each point. No point equals the one before
  // it. A tolerance that isn't positive raises 2071.
  std::vector<kit::PolylinePoint> GetPolyline(double tolerance) const;
  // The planar geometry that the curve was made from; else lines and arcs within the tolerance of the curve,
  // seen from above. Empty for a curve that looks like a point from there.
  misc::krAutoPointer<cadcam::kr2dContour<double>> GetContourData(double tolerance) const;
  // Whether that contour exists and crosses or touches itself nowhere.
  bool IsSimple(double tolerance) const;
  // The parameters between corners.
  std::vector<kit::Interval> GetG1Segments() const;

  // Turns the curve about an axis through the point, by an angle in degrees.
  void Rotate(const cadcam::krTPoint3d<double>& axis, const cadcam::krTPoint3d<double>& point, double angle);
  // See krCurveInt.
  void Extend(double distance) { curve_.Extend(distance); }
  // For keys of cached results.
  misc::krstring GetHashKey() const;

 private:
  krCurveInt curve_;
  kit::Interval range_;
};

class krLineEnt {
 public:
  krLineEnt(const cadcam::krTPoint3d<double>& start, const cadcam::krTPoint3d<double>& end)
      : start_(start), end_(end) {}
  const cadcam::krTPoint3d<double>& GetStart() const { return start_; }
  const cadcam::krTPoint3d<double>& GetEnd() const { return end_; }

 private:
  cadcam::krTPoint3d<double> start_, end_;
};
