/*
 * Finds how far a planar curve's coordinates reach by choosing a rule for its class through
 * VisitWith. Contours call back into GetScale for each element, and the largest result wins.
 */
#include "cadcam/geometry/krscalecalculator.h"

#include "cadcam/geometry/krvisitwith.h"

namespace cadcam {

template <class T>
T krScaleCalculator<T>::GetScale(const kr2dGeometry<T>& geometry) {
  const auto ofPoints = [](const kr2dPolyLine<T>& polyline) {
    T scale = 0;
    for (const krTPoint2d<T>& p : polyline.GetPoints()) scale = std::max(scale, GetLargestCoordinate(p));
    return scale;
  };
  const auto ofElements = [](const kr2dContour<T>& contour) {
    T scale = 0;
    for (const auto& element : contour.GetElements()) scale = std::max(scale, GetScale(*element));
    return scale;
  };
  // Overload resolution prefers the exact class, so the last lambda, which takes the base, gets
  // just the lines and points.
  return VisitWith(geometry, krOverloaded{ofPoints, ofElements,
                                          [](const kr2dArc<T>& arc) {
                                            // A bound that the arc itself may not reach: center
                                            // (3,-4) and radius 2 give 4 + 2 = 6.
                                            return GetLargestCoordinate(arc.GetCenter()) + arc.GetRadius();
                                          },
                                          [](const kr2dGeometry<T>& straight) {
                                            return std::max(GetLargestCoordinate(straight.GetStartPoint()),
                                                            GetLargestCoordinate(straight.GetEndPoint()));
                                          }});
}

// Only double is instantiated here, unlike the polylines, which have float too.
template struct krScaleCalculator<double>;

}  // namespace cadcam
