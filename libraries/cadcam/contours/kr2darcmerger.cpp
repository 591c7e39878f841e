/*
 * Joins neighbouring arcs by fitting one circle to sample points of both and checking how far the
 * points lie from it. MergeContourArcs works on a copy, may turn a closed contour so that its
 * start does not split a run of arcs, and passes the tolerance on to MergeArcs. MergeArcs goes
 * through the elements once and tests each arc against the last element of its result, so a run
 * grows into one arc step by step.
 */
#include "cadcam/contours/kr2darcmerger.h"

#include <algorithm>
#include <array>

#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dArcMerger {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Contour = kr2dContour<double>;
using krGeometryUtils::FindArc;
using Samples = std::array<Point, 5>;

Samples GetSamples(const Arc& first, const Arc& second) {
  using krGeometryEvaluator::GetPointFromParameter;
  // The middle between the two arcs is a sample too, so a gap at the joint counts against the
  // tolerance.
  return {GetPointFromParameter(first, 0.3), GetPointFromParameter(first, 0.6),
          GetPointFromParameter(second, 0.3), GetPointFromParameter(second, 0.6),
          (first.GetEndPoint() + second.GetStartPoint()) * 0.5};
}

// Of equally far points the last one.
Point GetFartherPoint(const Samples& points, const Point& from) {
  return *std::max_element(points.rbegin(), points.rend(), [&](const Point& a, const Point& b) {
    return SquaredDistance(a, from) < SquaredDistance(b, from);
  });
}

// The mean center of the circles through two points and each of the samples; false when all are in line.
bool FitCenter(const Point& start, const Point& end, const Samples& samples, Point& center) {
  Point sum;
  int count = 0;
  for (const Point& sample : samples) {
    Point own;
    double radius;
    // A sample in line with start and end has no circle and must not enter the mean.
    if (!GetCircleThroughPoints(start, end, sample, own, radius)) continue;
    sum += own;
    ++count;
  }
  if (count == 0) return false;
  center = sum / count;
  return true;
}

// The sweep of the merged arc from one direction to another.
double GetMergedSweep(const Arc& first, const Arc& second, const Point& from, const Point& to) {
  const bool isClockwise = first.IsClockwise();
  // For a counterclockwise arc from 0 to 90 degrees the clockwise angle is 270, so the sweep is
  // 360 - 270 = 90.
  const double turn = mathdef::GetClockwiseAngleDeg(from, to), sweep = isClockwise ? -turn : 360 - turn;
  const double sum = std::abs(first.GetSweepAngle() + second.GetSweepAngle());
  // Two clockwise half circles end where they began: the turn is 0, yet the sweeps add up to 360,
  // so the result is a full circle of -360.
  if (std::abs(sweep) > 1e-12 || std::abs(sum - 360) > 1e-12) return sweep;
  return isClockwise ? -360 : 360;
}

// The first element that does not go on along the circle of the one before it; 0 if there is none. Raises the
// tolerance to what the radii of arcs on one circle may differ by.
size_t FindStart(const std::vector<Contour::Element>& geometries, double& tolerance) {
  for (size_t i = 0; i < geometries.size(); ++i) {
    const Arc* arc = FindArc(*geometries[i]);
    const Arc* previous = FindArc(*geometries[i == 0 ? geometries.size() - 1 : i - 1]);
    if (!arc || !previous) return i;
    const double allowed = 1e-9 * std::min(arc->GetRadius(), previous->GetRadius());
    tolerance = std::max(tolerance, allowed);
    if (std::abs(arc->GetRadius() - previous->GetRadius()) > allowed) return i;
  }
  return 0;
}

}  // namespace

bool IsPossibleToMergeArcs(const Arc& first, const Arc& second, double tolerance, Arc& merged) {
  if (first.IsClockwise() != second.IsClockwise()) return false;
  const Samples samples = GetSamples(first, second);
  const Point start = first.GetStartPoint(), end = second.GetEndPoint();
  const Point farthest = GetFartherPoint(samples, start);
  Point center;
  // Start and end of a full circle coincide and fix no chord, so the sample farthest from the
  // start takes the place of the end.
  if (!FitCenter(start, start == end ? farthest : end, samples, center)) return false;
  const double toStart = Distance(start, center), toEnd = Distance(end, center);
  // So far out rounding hides how much the points differ.
  if (toStart > 1e6 * Distance(start, farthest)) return false;
  const bool isNear = std::all_of(samples.begin(), samples.end(), [&](const Point& sample) {
    return std::abs(Distance(sample, center) - toStart) <= tolerance;
  });
  const double scale = std::max(
      {1.0, krScaleCalculator<double>::GetScale(first), krScaleCalculator<double>::GetScale(second)});
  if (!isNear || std::abs(toStart - toEnd) > scale * 1e-12) return false;
  // Two counterclockwise arcs of 200 degrees each that overlap give a merged sweep of 40, far from
  // their sum of 400, and are turned down below.
  const double sweep = GetMergedSweep(first, second, start - center, end - center);
  // Another sweep belongs to the rest of the circle.
  if (std::abs(sweep - (first.GetSweepAngle() + second.GetSweepAngle())) > 30) return false;
  try {
    // The outer end points are passed as they are, so that neighbours still meet the arc exactly.
    merged = Arc(center, (toStart + toEnd) / 2, mathdef::GetPolarAngleDeg(start - center), sweep, start, end);
  } catch (const misc::krException&) {
    throw misc::krException(0, L"cadcam::kr2dArcMerger::IsPossibleToMergeArcs: Can't create arc.");
  }
  return true;
}

void MergeArcs(std::vector<Contour::Element>& geometries, double tolerance) {
  std::vector<Contour::Element> result;
  for (const Contour::Element& element : geometries) {
    const Arc* arc = result.empty() ? nullptr : FindArc(*element);
    const Arc* previous = arc ? FindArc(*result.back()) : nullptr;
    if (previous) {
      Arc merged = *previous;
      if (IsPossibleToMergeArcs(*previous, *arc, tolerance, merged)) {
        // The pointer in the result is replaced, so the arcs handed in are not altered.
        result.back() = misc::MakeAutoPointer<Arc>(merged);
        continue;
      }
    }
    result.push_back(element);
  }
  geometries = std::move(result);
}

Contour MergeContourArcs(const Contour& contour, bool keepStart) {
  Contour result = contour;
  std::vector<Contour::Element>& geometries = result.GetElements();
  double tolerance = 1e-12;
  if (!keepStart && geometries.size() >= 3 && contour.IsClosed()) {
    // With the elements arc, line, arc and both arcs on one circle, the line at index 1 is the
    // start, and rotating gives line, arc, arc, which can merge.
    const auto start = static_cast<std::ptrdiff_t>(FindStart(geometries, tolerance));
    std::rotate(geometries.begin(), geometries.begin() + start, geometries.end());
  }
  MergeArcs(geometries, tolerance);
  return result;
}

}  // namespace cadcam::kr2dArcMerger
