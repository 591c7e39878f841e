/*
 * Redraws a curve between new end points. An arc is rebuilt through its old middle point, as a
 * full circle if the new ends coincide, and a line results if the arc is practically straight.
 */
#include "cadcam/contours/reconstruct.h"

#include "cadcam/contours/krarccreator.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krgeometryutils.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dGeometryUtils {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;

// The arc as a circle that starts and ends at the point. An arc of no sweep stays one.
misc::krAutoPointer<Arc> CloseArc(const Arc& arc, const Point& middle, const Point& end) {
  const bool hasSweep = std::abs(arc.GetSweepAngle()) > 1e-12;
  // The middle and the shared end lie opposite each other: (0, 2) and (0, 0) give the center (0,
  // 1) and radius 1. The sign of the old sweep keeps the direction.
  const Point center = hasSweep ? (middle + end) * 0.5 : arc.GetCenter(), toEnd = end - center;
  const double sweep = hasSweep ? std::copysign(360, arc.GetSweepAngle()) : 0;
  return misc::MakeAutoPointer<Arc>(center, toEnd.Length(), mathdef::GetPolarAngleDeg(toEnd), sweep, end,
                                    end);
}

}  // namespace

misc::krAutoPointer<kr2dGeometry<double>> Reconstruct(const kr2dGeometry<double>& geometry,
                                                      const Point& newStart, const Point& newEnd) {
  if (const Arc* arc = krGeometryUtils::FindArc(geometry)) {
    const Point middle = krGeometryEvaluator::GetPointFromParameter(*arc, 0.5);
    if (newStart == newEnd) return CloseArc(*arc, middle, newEnd);
    const double chord = Distance(arc->GetStartPoint(), arc->GetEndPoint());
    // Where chord and length agree, the three points would lie in line and the arc construction
    // would raise.
    if (std::abs(chord - arc->GetLength()) > 1e-12) {
      return krArcCreator::CreateArcThroughThreePoints(newStart, middle, newEnd);
    }
  }
  return misc::MakeAutoPointer<kr2dLine<double>>(newStart, newEnd);
}

}  // namespace cadcam::kr2dGeometryUtils
