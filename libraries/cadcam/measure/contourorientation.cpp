/*
 * Finds which way a closed curve runs from the sign of its enclosed area, and reverses it on
 * demand. Contours are walked element by element, adding up triangles and the pieces between arcs
 * and their chords. Polylines to be oriented use their own signed area instead. Positive area
 * means counter-clockwise.
 */
#include "cadcam/measure/contourorientation.h"

#include <optional>

#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/measure/krplanarmeasures.h"

namespace cadcam::kr2dContourUtils {
namespace {

template <class Curve>
void RequireClosed(const Curve& curve) {
  if (!curve.IsClosed()) throw misc::krException(0, L"Can't orient open contour.");
}

// Measures the area on the left of curves from their first point: far from the origin, thin ones would lose
// theirs to rounding.
class AreaCollector {
 public:
  using Point = krTPoint2d<double>;

  void Add(const kr2dGeometry<double>& curve) {
    const auto addChord = [&](const kr2dGeometry<double>& chord) {
      GoTo(chord.GetStartPoint());
      GoTo(chord.GetEndPoint());
    };
    VisitWith(curve, krOverloaded{[&](const kr2dContour<double>& contour) {
                                    for (const auto& element : contour.GetElements()) Add(*element);
                                  },
                                  [&](const kr2dPolyLine<double>& polyline) {
                                    for (const Point& p : polyline.GetPoints()) GoTo(p);
                                  },
                                  [&](const kr2dArc<double>& arc) {
                                    addChord(arc);
                                    // The chord leaves out the area between itself and the arc. On
                                    // a full circle the chord has no length, so the whole area
                                    // comes from here.
                                    area_ += GetSegmentArea(arc);
                                  },
                                  addChord});
  }
  // An open run raises.
  double GetArea() const {
    // The comparison is exact, so the ends must be equal to the last bit. Without any point the
    // area is 0.
    if (first_ && *first_ != last_) throw krcadcamException(2192);
    return area_;
  }

 private:
  void GoTo(const Point& p) {
    if (!first_) first_ = last_ = p;
    // Adds the triangle of the first, the previous and the new point, so the previous one must be
    // replaced afterwards. For the unit square from (0, 0), the steps to (1, 1) and (0, 1) add 0.5
    // each.
    area_ += (last_ - *first_).Cross(p - *first_) / 2;
    last_ = p;
  }

  std::optional<Point> first_;
  Point last_;
  double area_ = 0;
};

}  // namespace

bool IsClockwise(const kr2dGeometry<double>& closed) {
  AreaCollector collector;
  collector.Add(closed);
  return collector.GetArea() < 0;
}

void Orient(kr2dContour<double>& contour, bool clockwise) {
  RequireClosed(contour);
  if (IsClockwise(contour) != clockwise) contour.Reverse();
}
void Orient(kr2dPolyLine<double>& polyline, bool clockwise) {
  RequireClosed(polyline);
  // An area of 0 counts as counter-clockwise, so asking for clockwise reverses such a curve on
  // every call.
  if ((polyline.SignedArea() < 0) != clockwise) polyline.Reverse();
}

}  // namespace cadcam::kr2dContourUtils
