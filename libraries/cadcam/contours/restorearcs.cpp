/*
 * Finds runs of elements that trace one arc of the references and puts a single part of that arc
 * in their place. The arcs are gathered once and indexed by their boxes. Each contour is then
 * walked from its start: the first element of a run picks and directs the arc, and the following
 * ones are taken in as long as they go on along it. Both replaced runs and copied elements pass
 * through one append step, which makes the joints exact.
 */
#include "cadcam/contours/restorearcs.h"

#include <algorithm>
#include <optional>

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/measure/getsubgeometry.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dContourUtils {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Geometry = kr2dGeometry<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Contour = kr2dContour<double>;
using krMinSquaredDistance::IsPointOnGeometry;

constexpr double kTolerance = 1e-12, kSquaredTolerance = 1e-24;

bool IsFullCircle(const Arc& arc) {
  return std::abs(std::abs(arc.GetSweepAngle()) - 360) <= kTolerance;
}

// The arc in the direction in which it leads from one of its points to another. A full circle starts there.
Arc Direct(const Arc& arc, const Point& from, const Point& to) {
  using namespace krGeometryEvaluator;
  // Parameters grow along the arc, so a larger one at the first point means that the way leads
  // against it.
  if (!IsFullCircle(arc)) {
    Arc directed = arc;
    if (GetParameterFromPoint(arc, from) > GetParameterFromPoint(arc, to)) directed.Reverse();
    return directed;
  }
  const double start = mathdef::GetPolarAngleDeg(from - arc.GetCenter());
  // The circle starts anew at the first point, where its parameter is 0, and takes the shorter way
  // to the second. If that one lies 350 degrees on, its parameter is about 0.97, so the circle is
  // reversed and the way is 10 degrees.
  Arc directed(arc.GetCenter(), arc.GetRadius(), start, arc.GetSweepAngle(), from, from);
  if (GetProjectionPointParameter(directed, to) > 0.5) directed.Reverse();
  return directed;
}

class Restorer {
 public:
  // The extra 1e-12 lets a tolerance of 0 still accept rounding.
  Restorer(const std::vector<Contour>& references, double tolerance)
      : arcs_(CollectArcs(references)), tree_(GetBoxes(arcs_)), tolerance_(tolerance + kTolerance) {}

  Contour Restore(const Contour& contour) const {
    const auto& elements = contour.GetElements();
    Contour result;
    for (size_t first = 0; first < elements.size();) {
      const std::optional<Arc> arc = FindArc(*elements[first]);
      size_t end = first + 1;
      while (arc && end < elements.size() && Continues(*elements[end], *arc)) ++end;
      const Point from = elements[first]->GetStartPoint(), to = elements[end - 1]->GetEndPoint();
      // An arc that only one element follows is not used; the element is copied as it is.
      Append(end == first + 1 ? *elements[first] : *GetPart(*arc, from, to), from, to, result);
      first = end;
    }
    return result;
  }

 private:
  // The pointers lead into the references, which must outlive the restorer.
  static std::vector<const Arc*> CollectArcs(const std::vector<Contour>& references) {
    std::vector<const Arc*> arcs;
    for (const Contour& reference : references) {
      for (const auto& element : reference.GetElements()) {
        if (const auto* arc = dynamic_cast<const Arc*>(element.GetChecked())) arcs.push_back(arc);
      }
    }
    return arcs;
  }
  // Box i belongs to arc i, which is how an index from the tree leads back to its arc. The margin
  // is there for starts that rounding puts just outside the box.
  static std::vector<Box> GetBoxes(const std::vector<const Arc*>& arcs) {
    std::vector<Box> boxes;
    for (const Arc* arc : arcs) {
      const double scale = std::max(1.0, krScaleCalculator<double>::GetScale(*arc));
      boxes.push_back(arc->GetBoundingBox().Inflate(2 * kTolerance * scale));
    }
    return boxes;
  }

  // Only the middle is measured, as the callers see to the ends. A chord over 10 degrees of a
  // circle of radius 10 misses it there by 10 * (1 - cos 5°) = 0.038.
  bool IsNear(const Geometry& element, const Arc& arc) const {
    const Point middle = krGeometryEvaluator::GetPointFromParameter(element, 0.5);
    return krMinSquaredDistance::CalculateToArc(middle, arc) <= tolerance_ * tolerance_;
  }

  // The first arc that the element follows, in the element's direction.
  std::optional<Arc> FindArc(const Geometry& element) const {
    const Point start = element.GetStartPoint(), end = element.GetEndPoint();
    std::optional<Arc> found;
    if (element.GetLength() == 0) return found;
    tree_.Traverse(Box(start, start), [&](size_t i) {
      const Arc& arc = *arcs_[i];
      if (!IsPointOnGeometry(arc, start, kTolerance) || !IsPointOnGeometry(arc, end, kTolerance) ||
          !IsNear(element, arc)) {
        return false;
      }
      found = Direct(arc, start, end);
      return true;
    });
    return found;
  }

  // Whether the next element goes on along the arc, and not back. Back at its start, only a circle has come
  // round.
  bool Continues(const Geometry& element, const Arc& arc) const {
    const Point start = element.GetStartPoint(), end = element.GetEndPoint();
    const Point middle = krGeometryEvaluator::GetPointFromParameter(element, 0.5);
    // Seen from the center, the turn from the start to the middle must have the sign of the sweep.
    // With center 0,0, start 1,0 and middle 0.9,0.1 it is 0.1: onward on a counter-clockwise arc,
    // back on a clockwise one.
    const double turn = (start - arc.GetCenter()).Cross(middle - arc.GetCenter());
    if (turn * arc.GetSweepAngle() <= 0) return false;
    return element.GetLength() != 0 && IsPointOnGeometry(arc, end, kTolerance) &&
           (end != arc.GetStartPoint() || IsFullCircle(arc)) && IsNear(element, arc);
  }

  static misc::krAutoPointer<Geometry> GetPart(const Arc& arc, const Point& from, const Point& to) {
    // Equal ends alone would not tell the whole circle from none of it. Direct has already made
    // the circle start at the first point of the run's first element.
    const bool isWhole = IsFullCircle(arc) && SquaredDistance(from, to) <= kSquaredTolerance;
    if (isWhole) return misc::MakeAutoPointer<Arc>(arc);
    return intersect::GetSubGeometry(arc, from, to);
  }

  // Appends a copy that starts exactly at the end of the contour, and ends at its start if that is there. The
  // polygon's own points join exactly, those computed from an arc don't.
  static void Append(const Geometry& geometry, const Point& from, Point end, Contour& contour) {
    const bool isFirst = contour.GetElements().empty();
    const Point start = isFirst ? from : contour.GetEndPoint();
    if (!isFirst && SquaredDistance(end, contour.GetStartPoint()) <= kSquaredTolerance) {
      end = contour.GetStartPoint();
    }
    kr2dArcOrLineConstVisitor<double> visitor;
    geometry.AcceptVisitor(visitor);
    if (const Arc* arc = visitor.arc) {
      contour.AddGeometry(misc::MakeAutoPointer<Arc>(arc->GetCenter(), arc->GetRadius(), arc->GetStartAngle(),
                                                     arc->GetSweepAngle(), start, end, Arc::kPartSlack));
    } else {
      contour.AddGeometry(misc::MakeAutoPointer<Line>(start, end));
    }
  }

  // The order of these members counts: the tree is built from the arcs, so they must be
  // initialized first.
  const std::vector<const Arc*> arcs_;
  const krBoundingBoxesTree tree_;
  const double tolerance_;
};

}  // namespace

std::vector<Contour> RestoreArcs(const std::vector<Contour>& contours, const std::vector<Contour>& references,
                                 double tolerance) {
  const Restorer restorer(references, tolerance);
  std::vector<Contour> result;
  for (const Contour& contour : contours) result.push_back(restorer.Restore(contour));
  return result;
}

}  // namespace cadcam::kr2dContourUtils
