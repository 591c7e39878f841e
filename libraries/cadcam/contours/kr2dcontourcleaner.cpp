/*
 * Changes contours of lines and arcs in place. SnapEndPoints goes over the elements twice, first
 * redrawing lines and then arcs, and each pass builds a new list in which later elements see the
 * ends already changed. The two functions that draw flat arcs as lines look at one element at a
 * time and keep its end points, so neighbours need no change.
 */
#include "cadcam/contours/kr2dcontourcleaner.h"

#include <optional>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/measure/krgeometryutils.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dContourCleaner {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using Element = kr2dContour<double>::Element;
using Elements = std::vector<Element>;
using krGeometryUtils::FindArc;

// The angle in degrees under which a chord is seen from the center; none for one longer than the diameter.
std::optional<double> GetChordAngle(double chord, double radius) {
  if (chord > 2 * radius) return std::nullopt;
  // Radius 10 and chord 10 give 2 * asin(0.5) = 60 degrees.
  return 2 * mathdef::kRadToDeg * mathdef::SafeAsin(chord / (2 * radius), 1e-10);
}

// Appends what leads from one point along the arc to another. Where an end is moved, the arc stops a chord of
// the moved distance plus the tolerance before its old end, and a line goes on from there.
void ReconnectArc(const Arc& arc, const Point& from, const Point& to, double tolerance, Elements& result) {
  const Point& center = arc.GetCenter();
  const double radius = arc.GetRadius(), sweep = arc.GetSweepAngle();
  const double startGap = Distance(from, arc.GetStartPoint()), endGap = Distance(to, arc.GetEndPoint());
  const double rounding = (radius + 1) * 1e-12;
  const bool movesStart = startGap >= rounding, movesEnd = endGap >= rounding;
  const auto addLine = [&](const Point& start, const Point& end) {
    result.push_back(misc::MakeAutoPointer<Line>(start, end));
  };
  if (arc.GetLength() <= 2 * mathdef::kPi * tolerance) return addLine(from, to);
  if (!movesStart && !movesEnd) {
    // Gaps of rounding size are closed by giving the same arc the exact new ends.
    result.push_back(misc::MakeAutoPointer<Arc>(center, radius, arc.GetStartAngle(), sweep, from, to));
    return;
  }
  const auto startCut = GetChordAngle(startGap + tolerance, radius);
  const auto endCut = GetChordAngle(endGap + tolerance, radius);
  // Some of the arc must be left; if both cuts use up the sweep, a straight line takes its place.
  if (!startCut || !endCut || *startCut + *endCut >= std::abs(sweep)) return addLine(from, to);

  // Cuts have the sign of the sweep: a sweep of -90 with cuts of 2 and 3 degrees starts 2 degrees
  // further clockwise and keeps -85.
  const double beforeStart = std::copysign(movesStart ? *startCut : 0, sweep);
  const double beyondEnd = std::copysign(movesEnd ? *endCut : 0, sweep);
  double startAngle = arc.GetStartAngle() + beforeStart;
  mathdef::NormalizeAngle360(startAngle);
  const double rest = sweep - (beforeStart + beyondEnd);
  const Arc trimmed(center, radius, startAngle, rest);
  // An end that did not move takes the given point instead of the computed one, so that no
  // rounding gap appears.
  const Point start = movesStart ? trimmed.GetStartPoint() : from,
              end = movesEnd ? trimmed.GetEndPoint() : to;
  if (movesStart) addLine(from, start);
  result.push_back(misc::MakeAutoPointer<Arc>(center, radius, startAngle, rest, start, end));
  if (movesEnd) addLine(end, to);
}

// Redraws either the arcs or the others to the ends of their neighbours, two elements at least.
void SnapToNeighbours(Elements& elements, double tolerance, bool snapArcs) {
  Elements result;
  result.reserve(elements.size());
  for (size_t i = 0; i < elements.size(); ++i) {
    const Element& element = elements[i];
    const Arc* arc = FindArc(*element);
    const Point start = element->GetStartPoint(), end = element->GetEndPoint();
    // Once a line's end was moved to the start of the next line, that one finds no gap there and
    // keeps its start. The last element looks at the first one of the result, which would not
    // exist yet for an element on its own.
    const Element& previous = i == 0 ? elements.back() : result.back();
    const Element& next = i + 1 == elements.size() ? result.front() : elements[i + 1];
    const auto snap = [&](const Point& own, const Point& other) {
      return SquaredDistance(own, other) > tolerance * tolerance ? own : other;
    };
    const Point newStart = snap(start, previous->GetEndPoint()), newEnd = snap(end, next->GetStartPoint());
    if (snapArcs != (arc != nullptr) || (newStart == start && newEnd == end)) {
      result.push_back(element);
    } else if (arc) {
      ReconnectArc(*arc, newStart, newEnd, tolerance, result);
    } else {
      result.push_back(misc::MakeAutoPointer<Line>(newStart, newEnd));
    }
  }
  elements = std::move(result);
}

void CleanSingleElement(Elements& elements, double tolerance) {
  const Arc* arc = FindArc(*elements[0]);
  if (!arc) return;
  const double radius = arc->GetRadius(), sweep = arc->GetSweepAngle();
  if (radius <= 1e-12) {
    elements.clear();
    return;
  }
  const double missing = std::abs(std::abs(sweep) - 360);
  const double gap = Distance(arc->GetStartPoint(), arc->GetEndPoint());
  // The tolerance is a length along the circle and is turned into degrees: 0.01 at radius 10
  // allows 0.0573 degrees.
  if (missing > tolerance * mathdef::kRadToDeg / radius + 1e-12 || gap > tolerance + 1e-12) return;
  elements[0] =
      misc::MakeAutoPointer<Arc>(arc->GetCenter(), radius, arc->GetStartAngle(), std::copysign(360.0, sweep));
}

}  // namespace

void SnapEndPoints(kr2dContour<double>& contour, double tolerance) {
  // Written so that NaN raises too.
  if (!(tolerance > 0)) throw misc::krException(0, L"Can`t use zero or negative tolerance");
  tolerance = std::max(tolerance, 1e-12);
  Elements& elements = contour.GetElements();
  if (elements.size() == 1) return CleanSingleElement(elements, tolerance);
  // Arcs meet the lines where these end after they were redrawn.
  SnapToNeighbours(elements, tolerance, false);
  // By now a line within the tolerance of an arc's end was moved onto it, so arcs are cut back
  // just where they meet other arcs.
  SnapToNeighbours(elements, tolerance, true);
}

void ReplaceFlatArcsByLines(kr2dContour<double>& contour, double tolerance) {
  for (Element& element : contour.GetElements()) {
    const Arc* arc = FindArc(*element);
    if (!arc) continue;
    const Point start = arc->GetStartPoint(), end = arc->GetEndPoint();
    const double length = arc->GetLength();
    // A length of 10 and a chord of 9.9999 differ by 0.002 in their squares; a tolerance of 0.05,
    // squared 0.0025, lets that pass.
    if (std::abs(length * length - SquaredDistance(start, end)) > tolerance * tolerance) continue;
    element = misc::MakeAutoPointer<Line>(start, end);
  }
}

void ReplaceArcsNearTheirChords(kr2dContour<double>& contour) {
  for (Element& element : contour.GetElements()) {
    const Arc* arc = FindArc(*element);
    // Beyond a half circle the formula below would give the height of the smaller part that the
    // chord cuts off.
    if (!arc || std::abs(arc->GetSweepAngle()) > 180) continue;
    const Point start = arc->GetStartPoint(), end = arc->GetEndPoint();
    const double radius = arc->GetRadius(), halfChord = Distance(start, end) / 2;
    // Rounding can make half the chord of a half circle longer than the radius, hence the 0.
    const double height = radius - std::sqrt(std::max(0.0, radius * radius - halfChord * halfChord));
    if (height < 0.000999999999 && height * 1000 < radius) element = misc::MakeAutoPointer<Line>(start, end);
  }
}

}  // namespace cadcam::kr2dContourCleaner
