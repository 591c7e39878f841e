#include "cadcam/contours/restorearcs.h"

#include <optional>

#include "cadcam/contours/getsubgeometry.h"
#include "cadcam/contours/krgeometryevaluator.h"
#include "cadcam/contours/krgeometryutils.h"
#include "cadcam/contours/krminsquareddistance.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dContourUtils {
namespace {

using Point = krTPoint2d<double>;
using Geometry = kr2dGeometry<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using Contour = kr2dContour<double>;
using krGeometryUtils::FindArc;
using krMinSquaredDistance::IsPointOnGeometry;

constexpr double kTolerance = 1e-12;

bool IsSamePoint(const Point& a, const Point& b) {
  return SquaredDistance(a, b) <= kTolerance * kTolerance;
}

bool IsFullCircle(const Arc& arc) {
  return std::abs(std::abs(arc.GetSweepAngle()) - 360) <= kTolerance;
}

// The same circle from one of its points on.
Arc StartAt(const Arc& circle, const Point& start) {
  const double angle = mathdef::GetPolarAngleDeg(start - circle.GetCenter());
  return Arc(circle.GetCenter(), circle.GetRadius(), angle, circle.GetSweepAngle(), start, start);
}

// Whether the element runs against the direction of the arc on which it lies. Circles start with the element.
bool RunsBackwards(const Geometry& element, const Arc& arc) {
  if (const Arc* own = FindArc(element)) return own->IsClockwise() != arc.IsClockwise();
  using krGeometryEvaluator::GetParameterFromPoint;
  const double end = GetParameterFromPoint(arc, element.GetEndPoint());
  return IsFullCircle(arc) ? end > 0.5 : end < GetParameterFromPoint(arc, element.GetStartPoint());
}

// The arcs that may be found again.
class ReferenceArcs {
 public:
  ReferenceArcs(const std::vector<Contour>& contours, double tolerance)
      : tolerance_(tolerance * (1 + 1e-9)), arcs_(Collect(contours)), tree_(GetBoxes(arcs_)) {}

  // Whether the element, which starts on the arc, stays on it.
  bool Follows(const Geometry& element, const Arc& arc) const {
    const Arc* own = FindArc(element);
    const Point end = element.GetEndPoint();
    const Point middle =
        own ? krGeometryEvaluator::GetPointFromParameter(*own, 0.5) : (element.GetStartPoint() + end) * 0.5;
    return IsPointOnGeometry(arc, end, kTolerance) && IsPointOnGeometry(arc, middle, tolerance_);
  }

  // The first arc that the element follows, turned so that it runs along it. A full circle starts with the
  // element.
  std::optional<Arc> Find(const Geometry& element) const {
    const Point start = element.GetStartPoint(), end = element.GetEndPoint();
    if (!FindArc(element) && IsSamePoint(start, end)) return std::nullopt;
    std::optional<Arc> found;
    tree_.Traverse({start, start}, [&](size_t i) {
      if (!IsPointOnGeometry(arcs_[i], start, kTolerance) || !Follows(element, arcs_[i])) return false;
      found = arcs_[i];
      return true;
    });
    if (!found) return std::nullopt;
    if (IsFullCircle(*found)) found = StartAt(*found, start);
    if (RunsBackwards(element, *found)) found->Reverse();
    return found;
  }

 private:
  static std::vector<Arc> Collect(const std::vector<Contour>& contours) {
    std::vector<Arc> arcs;
    for (const Contour& contour : contours) {
      for (const Contour::Element& element : contour.GetElements()) {
        if (krGeometryUtils::IsArc(*element) && element->GetLength() > 0) arcs.push_back(*FindArc(*element));
      }
    }
    return arcs;
  }
  static std::vector<kr2dBoundingBox<double>> GetBoxes(const std::vector<Arc>& arcs) {
    std::vector<kr2dBoundingBox<double>> boxes;
    for (const Arc& arc : arcs) {
      const double scale = krScaleCalculator<double>::GetScale(arc);
      boxes.push_back(arc.GetBoundingBox().Inflate(2 * kTolerance * std::max(1.0, scale)));
    }
    return boxes;
  }

  double tolerance_;
  std::vector<Arc> arcs_;
  krBoundingBoxesTree tree_;
};

// Elements of a contour that follow one arc.
struct Run {
  Arc arc;
  const Geometry* first;
  const Geometry* last;
};

// A single chord stays one, unless the arc over it is as straight.
bool StaysLine(const Run& run, const Geometry& piece) {
  if (run.first != run.last || FindArc(*run.first)) return false;
  const Arc* arc = FindArc(piece);
  if (!arc) return true;
  const Point middle = krGeometryEvaluator::GetPointFromParameter(*arc, 0.5);
  return SquaredDistance(middle, (run.first->GetStartPoint() + run.last->GetEndPoint()) * 0.5) > 1e-12;
}

// Appends a line or an arc of that shape from the end of the result, or from the start while that is empty.
void AppendConnected(const Geometry& shape, const Point& start, const Point& end, Contour& result) {
  const bool isFirst = result.GetElements().empty();
  const Point from = isFirst ? start : result.GetEndPoint();
  const Point to = !isFirst && IsSamePoint(end, result.GetStartPoint()) ? result.GetStartPoint() : end;
  if (const Arc* arc = FindArc(shape)) {
    result.AddGeometry(misc::MakeAutoPointer<Arc>(arc->GetCenter(), arc->GetRadius(), arc->GetStartAngle(),
                                                  arc->GetSweepAngle(), from, to));
  } else {
    result.AddGeometry(misc::MakeAutoPointer<Line>(from, to));
  }
}

void AppendRun(const Run& run, Contour& result) {
  const Point start = run.first->GetStartPoint(), end = run.last->GetEndPoint();
  if (IsFullCircle(run.arc) && IsSamePoint(start, end)) return AppendConnected(run.arc, start, end, result);
  Contour::Element piece = intersect::GetSubGeometry(run.arc, start, end);
  if (StaysLine(run, *piece)) piece = misc::MakeAutoPointer<Line>(start, end);
  AppendConnected(*piece, start, end, result);
}

Contour Restore(const Contour& contour, const ReferenceArcs& references) {
  Contour result;
  std::optional<Run> run;
  for (const Contour::Element& element : contour.GetElements()) {
    const Point start = element->GetStartPoint(), end = element->GetEndPoint();
    if (run && references.Follows(*element, run->arc) &&
        (IsFullCircle(run->arc) || end != run->arc.GetStartPoint())) {
      run->last = &*element;
      continue;
    }
    if (run) AppendRun(*run, result);
    run.reset();
    if (const std::optional<Arc> arc = references.Find(*element)) {
      run = Run{*arc, &*element, &*element};
    } else {
      AppendConnected(*element, start, end, result);
    }
  }
  if (run) AppendRun(*run, result);
  return result;
}

}  // namespace

std::vector<Contour> RestoreArcs(const std::vector<Contour>& contours, const std::vector<Contour>& references,
                                 double tolerance) {
  const ReferenceArcs arcs(references, tolerance);
  std::vector<Contour> result;
  result.reserve(contours.size());
  for (const Contour& contour : contours) result.push_back(Restore(contour, arcs));
  return result;
}

}  // namespace cadcam::kr2dContourUtils
