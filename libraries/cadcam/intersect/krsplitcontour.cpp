/*
 * Cuts arcs at the multiples of 90 degrees and rebuilds a contour from the pieces.
 * FindTurningAngles picks the cuts, SplitArc builds the arcs between them, and SplitContour does
 * so for the arcs of a contour while it copies lines and points. Angles are in degrees and may run
 * below 0 or past 360 until a piece is built.
 */
#include "cadcam/intersect/krsplitcontour.h"

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/geometry/krvisitwith.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Arc = kr2dArc<double>;
using Contour = kr2dContour<double>;

// The axis directions between the ends of the arc, in the order of travel.
std::vector<double> FindTurningAngles(const Arc& arc, double tolerance) {
  const double start = arc.GetStartAngle(), end = start + arc.GetSweepAngle();
  const double low = std::min(start, end), high = std::max(start, end);
  std::vector<double> angles;
  for (double angle = -360; angle <= 720; angle += 90) {
    if (!(low < angle - 1e-12 && angle < high - 1e-12)) continue;
    // With radius 1 and an arc from 0 to 100, the cut at 90 leaves 10 degrees to the nearer end, a
    // chord of 2 * sin(5 degrees) = 0.174; a tolerance above that drops the cut.
    const double rest = std::min(high - angle, angle - low);
    const double chord = 2 * arc.GetRadius() * mathdef::FastSin(rest / 2 * mathdef::kDegToRad);
    if (std::abs(chord) > tolerance) angles.push_back(angle);
  }
  if (arc.IsClockwise()) std::reverse(angles.begin(), angles.end());
  return angles;
}

}  // namespace

std::vector<Arc> SplitArc(const Arc& arc, double tolerance) {
  const std::vector<double> angles = FindTurningAngles(arc, tolerance);
  if (angles.empty()) return {arc};
  std::vector<Arc> pieces;
  krTPoint2d<double> from = arc.GetStartPoint();
  double at = arc.GetStartAngle();
  const auto add = [&](double angle, const krTPoint2d<double>& to) {
    // The start angle is normalized in a copy, while at runs on, so that the sweep keeps its size
    // and sign: from 300 over 200 degrees, the last piece starts at 450 and sweeps 500 - 450 = 50.
    double startAngle = at;
    mathdef::NormalizeAngle360(startAngle);
    pieces.emplace_back(arc.GetCenter(), arc.GetRadius(), startAngle, angle - at, from, to, Arc::kPartSlack);
    from = to;
    at = angle;
  };
  for (const double angle : angles) add(angle, arc.GetPointAtAngle(angle));
  // Ends in the arc's own end point, not in a computed one, so that the joint with the next
  // element stays exact.
  add(arc.GetStartAngle() + arc.GetSweepAngle(), arc.GetEndPoint());
  return pieces;
}

Contour SplitContour(const Contour& contour, double tolerance) {
  Contour result;
  const auto copy = [&]<class Element>(const Element& element) {
    result.AddGeometry(misc::MakeAutoPointer<Element>(element));
  };
  for (const Contour::Element& element : contour.GetElements()) {
    VisitWith(*element, krOverloaded{
                            [&](const Arc& arc) {
                              for (const Arc& piece : SplitArc(arc, tolerance)) copy(piece);
                            },
                            [&](const kr2dLine<double>& line) { copy(line); },
                            [&](const kr2dPoint<double>& point) { copy(point); },
                            [](const kr2dGeometry<double>& other) { ThrowNotImplemented(other); },
                        });
  }
  return result;
}

Contour SplitContour(const Contour& contour) {
  return SplitContour(contour, krScaleCalculator<double>::GetScale(contour) * 1e-12);
}

}  // namespace cadcam
