/*
 * Tests half-profiles for form and shape. IsNormalized strings the single checks together and
 * stops at the first that fails. Some checks go through HasPart, which walks into nested contours
 * and polylines, while others look at the top-level elements or the end points alone. The area
 * checks work on a polygon from GetOutline, which closes an open profile along the axis, but
 * IsSelfIntersecting polygonizes the merged profile without that closing line. Nothing is kept
 * between calls.
 */
#include "cadcam/profiles/krrevolvedprofilevalidation.h"

#include <algorithm>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/planar/kr2dcontourgapcloser.h"
#include "cadcam/profiles/krrevolvedprofilenormalization.h"

namespace cadcam::krRevolvedProfileValidation {
namespace {

using Point = krTPoint2d<double>;
using Geometry = kr2dGeometry<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

constexpr double kGap = 1e-5;  // ends this close are taken to meet
constexpr double kPolygonizationTolerance = 0.01;

// Whether the test holds for a line, an arc or a point of the geometry.
template <class Test>
bool HasPart(const Geometry& geometry, const Test& test) {
  // A contour recurses into its elements and a polyline hands over its lines one by one; anything
  // else reaches the test as its own type. So a test needs no overloads for the composite types,
  // and an empty contour or polyline yields false.
  return VisitWith(geometry, krOverloaded{
                                 [&](const Contour& contour) {
                                   const auto& elements = contour.GetElements();
                                   return std::any_of(
                                       elements.begin(), elements.end(),
                                       [&](const auto& element) { return HasPart(*element, test); });
                                 },
                                 [&](const PolyLine& polyline) {
                                   return std::any_of(polyline.GetLinesBegin(), polyline.GetLinesEnd(), test);
                                 },
                                 [&](const auto& own) { return test(own); },
                             });
}

// The outline of the region between the profile and the axis.
PolyLine GetOutline(const Contour& profile) {
  PolyLine outline = kr2dGeometryPolygonizer<double>::Polygonize(
      HasPoints(profile) ? kr2dContourGapCloser::CloseGaps(profile, kGap, true) : profile,
      kPolygonizationTolerance);
  // An empty outline has no end points to ask for, and a closed one, such as a ring, already
  // bounds a region without help from the axis.
  if (outline.GetPoints().empty() || outline.IsClosed()) return outline;
  const Point start = outline.GetStartPoint(), end = outline.GetEndPoint();
  // The end comes before the start because the points continue the path: from the end across to
  // the axis, along it to the height of the start, then back by Close. The line (2,0) to (2,4)
  // gains (0,4) and (0,0) and becomes a rectangle of area 8. An end within kGap of the axis needs
  // no extra point.
  if (std::abs(end.x) > kGap) outline.AddPoint(0, end.y);
  if (std::abs(start.x) > kGap) outline.AddPoint(0, start.y);
  outline.Close();
  return outline;
}

// False for a profile on a line through the origin, such as the axis.
bool HasNonZeroArea(const Contour& profile) {
  const PolyLine outline = GetOutline(profile);
  double area = 0;
  for (size_t i = 1; i < outline.GetPoints().size(); ++i) {
    // Each edge counts as the triangle it forms with the origin, taken absolutely, so loops of
    // opposite direction can't cancel out as they would in a signed area. Edges on a line through
    // the origin give 0. With fewer than two points the loop doesn't run.
    area += std::abs(outline.GetPoints()[i - 1].Cross(outline.GetPoints()[i])) / 2;
  }
  return area > 1e-12;
}

// The items are lines, arcs and points.
bool HasCollinearConsecutiveLines(const Contour& profile, double tolerance) {
  const auto& elements = profile.GetElements();
  // The directions aren't normalized, so the cross product is the product of both lengths and the
  // sine of the angle, and short lines pass as collinear at larger angles. With tolerance 1e-5,
  // two lines of length 0.001 reach at most 1e-6 and count whatever their angle. A line that runs
  // straight back counts too.
  return std::adjacent_find(elements.begin(), elements.end(), [&](const auto& a, const auto& b) {
           const auto *first = dynamic_cast<const Line*>(a.Get()),
                      *second = dynamic_cast<const Line*>(b.Get());
           if (!first || !second) return false;
           const Point direction = first->GetEndPoint() - first->GetStartPoint();
           return std::abs(direction.Cross(second->GetEndPoint() - second->GetStartPoint())) <= tolerance;
         }) != elements.end();
}

// A closed profile must begin with its lowest left item and have no line on the axis, since a body
// that touches the axis along a line is to be open there. An open one must run from axis to axis
// and end higher than it starts: (0,0) to (0,5) passes, the reverse fails.
bool StartsWhereItShould(const Contour& profile, double tolerance) {
  if (profile.IsClosed()) {
    return !HasLineOnAxis(profile, tolerance) &&
           krRevolvedProfileNormalization::FindLowestLeftStartItem(profile, tolerance) == 0;
  }
  const Point start = profile.GetStartPoint(), end = profile.GetEndPoint();
  return std::abs(start.x) <= tolerance && std::abs(end.x) <= tolerance && end.y > start.y + tolerance;
}

}  // namespace

// The order matters: composite items and points are ruled out first, because the collinearity
// check sees only lines at the top level. An empty profile is normalized and skips the checks that
// ask for end points. The sign of the area demands a counter-clockwise run.
bool IsNormalized(const Contour& profile, double tolerance) {
  return profile.GetElements().empty() ||
         (!HasCompositeItems(profile) && !HasDegeneratedSegments(profile, tolerance) &&
          !HasNegativeX(profile, tolerance) && IsWellFormed(profile, tolerance) &&
          !HasCollinearConsecutiveLines(profile, tolerance) && StartsWhereItShould(profile, tolerance) &&
          HasNonZeroArea(profile) && GetSignedAreaToAxis(profile) >= 0 && !IsSelfIntersecting(profile));
}

bool IsSelfIntersecting(const Contour& profile) {
  // Without this exit a profile that runs up and down the axis would go on to the crossing test
  // with lines that lie on each other.
  if (!HasNonZeroArea(profile)) return false;
  Contour merged = kr2dContourGapCloser::CloseGaps(kr2dContourUtils::Flatten(profile), kGap, true);
  // Merging is forced here so that spikes are dropped even where they reach farther out than the
  // rest; this has to happen before the polygon is made.
  krRevolvedProfileNormalization::MergeSegments(merged, kGap, true, 0);
  return kr2dSelfIntersectionChecker::HasSelfIntersections(
      kr2dGeometryPolygonizer<double>::Polygonize(merged, kPolygonizationTolerance));
}

bool HasArcs(const Contour& profile) {
  return HasPart(profile,
                 krOverloaded{[](const Arc&) { return true; }, [](const Geometry&) { return false; }});
}
bool HasPoints(const Contour& profile) {
  return HasPart(profile, krOverloaded{[](const kr2dPoint<double>&) { return true; },
                                       [](const Geometry&) { return false; }});
}

bool HasDegeneratedSegments(const Geometry& geometry, double tolerance) {
  return HasPart(geometry, krOverloaded{
                               [&](const Line& line) { return line.GetLength() <= tolerance; },
                               [&](const Arc& arc) {
                                 // One small value is enough to make an arc degenerate. The sweep
                                 // is signed, so its absolute value is compared; otherwise every
                                 // clockwise or counter-clockwise arc of negative sweep would
                                 // count.
                                 return std::min({arc.GetRadius(), std::abs(arc.GetSweepAngle()),
                                                  arc.GetLength()}) <= tolerance;
                               },
                               [](const kr2dPoint<double>&) { return true; },
                           });
}

bool HasLineOnAxis(const Contour& profile, double tolerance) {
  return std::abs(profile.GetBoundingBox().min.x) <= tolerance &&
         HasPart(profile, krOverloaded{
                              [&](const Line& line) { return IsLineOnAxis(line, tolerance); },
                              [](const Geometry&) { return false; },
                          });
}
bool IsLineOnAxis(const Geometry& geometry, double tolerance) {
  // Both ends on the axis aren't enough: the half circle of a ball also starts and ends there, so
  // the item must be a line as well.
  return std::abs(geometry.GetStartPoint().x) <= tolerance &&
         std::abs(geometry.GetEndPoint().x) <= tolerance && krGeometryUtils::IsLine(geometry);
}

bool HasCompositeItems(const Contour& profile) {
  const auto& elements = profile.GetElements();
  // Looks at the top level only, which suffices because anything nested sits inside an item that
  // already counts.
  return std::any_of(elements.begin(), elements.end(), [](const auto& element) {
    return dynamic_cast<const Contour*>(element.Get()) || dynamic_cast<const PolyLine*>(element.Get());
  });
}

bool HasNegativeX(const Contour& profile, double tolerance) {
  return profile.GetBoundingBox().min.x < -tolerance;
}

bool IsWellFormed(const Contour& profile, double tolerance) {
  if (!profile.IsValid(0)) return false;
  const Point start = profile.GetStartPoint(), end = profile.GetEndPoint();
  // Ends that are close but not equal are refused, because the profile would be neither clearly
  // open nor clearly closed. With tolerance 1e-5, ends 1e-6 apart fail.
  return start == end || Distance(start, end) > tolerance;
}

double GetSignedAreaToAxis(const Contour& profile) {
  // The outline makes open profiles measurable: (0,0), (3,0), (3,5), (0,5) gives 15, and the same
  // points in reverse give -15.
  return GetOutline(profile).SignedArea();
}

}  // namespace cadcam::krRevolvedProfileValidation
