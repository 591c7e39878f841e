// Distances from one polyline, measured against every segment. For many queries to a long polyline in space
// kr3dDistCalcPolyLineOpt is faster.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/measure/krminsquareddistance.h"

namespace cadcam {

template <class PolyLine>
class KR_EXPORT krDistCalcPolyLine {
 public:
  using Point = typename PolyLine::Point;

  struct Result {
    double distance;
    Point closest;
    double t;  // 0 at the start of the segment, 1 at its end
    size_t segment;
  };

  // The polyline must outlive the calculator.
  explicit krDistCalcPolyLine(const PolyLine& polyLine) : polyLine_(&polyLine) {}
  const PolyLine& GetPolyLine() const { return *polyLine_; }

  // Of equally near segments the first. A polyline without segments raises "Dereference of bad pointer".
  Result FindClosest(const Point& p) const;
  // Without segments these are 1e308.
  double GetPointDistance(const Point& p) const;
  // To the segment from a to b.
  double GetDistance(const Point& a, const Point& b) const;

 private:
  const PolyLine* polyLine_;
};

using kr2dDistCalcPolyLine = krDistCalcPolyLine<kr2dPolyLine<double>>;
using kr3dDistCalcPolyLine = krDistCalcPolyLine<kr3dPolyLine<double>>;

extern template class KR_EXPORT krDistCalcPolyLine<kr2dPolyLine<double>>;
extern template class KR_EXPORT krDistCalcPolyLine<kr3dPolyLine<double>>;

}  // namespace cadcam
