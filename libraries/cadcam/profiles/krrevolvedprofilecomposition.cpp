/*
 * Puts two half-profiles together to one outline and chooses the way by how their bounding boxes
 * lie in height: a line across a gap, a joint at a common point where they touch, a polygon union
 * where they overlap. ComposeNormalized closes both profiles beyond the axis, has them joined by
 * AddToCompositeProfile and normalizes the outcome. A union that falls into parts goes back to
 * AddToCompositeProfile with a greater depth. The normalization calls that function too, so the
 * two modules can nest in each other. The composite is input and output at once, which is why
 * several steps work on copies of it.
 */
#include "cadcam/profiles/krrevolvedprofilecomposition.h"

#include <algorithm>

#include "cadcam/intersect/krintersection.h"
#include "cadcam/intersect/krpolylineintersection.h"
#include "cadcam/measure/getsubgeometry.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/planar/kr2dcontourgapcloser.h"
#include "cadcam/planar/kr2dpolygonboolean.h"
#include "cadcam/planar/krcontourarcfitter.h"
#include "cadcam/profiles/krrevolvedprofilenormalization.h"
#include "cadcam/profiles/krrevolvedprofilevalidation.h"
#include "platform/os/debugoutput.h"

namespace cadcam::krRevolvedProfileComposition {
namespace {

using namespace krRevolvedProfileNormalization;
using krRevolvedProfileValidation::HasArcs;
using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Element = Contour::Element;

void Report(const wchar_t* function, const std::wstring& warning) {
  os::WriteDebugOutput(std::wstring(L"cadcam::krRevolvedProfileComposition::") + function + L":\tWarning: " +
                       warning + L" !!\n");
}

// Appends the items as they are, with no line across a gap. The chain is a new contour, so it may
// be assigned to one of its own arguments.
Contour Chain(const Contour& first, const Contour& second) {
  Contour chain;
  chain.AppendContour(first);
  chain.AppendContour(second);
  return chain;
}

// The way may have no length, since the polyline leaves out repeated points.
void AppendWay(const PolyLine& way, Contour& contour) {
  if (way.GetPoints().size() > 1) contour.AppendContour(Contour(way));
}

// Leads an open profile back to its start, beyond the axis.
void CloseOpenProfile(Contour& profile, double tolerance) {
  // The ends must lie on the axis before the way back is drawn from them.
  if (!krRevolvedProfileValidation::IsNormalized(profile, tolerance)) Normalize(profile, tolerance);
  // Normalizing can remove every item, and then there are no ends to join.
  if (profile.GetElements().empty()) return;
  const Point start = profile.GetStartPoint(), end = profile.GetEndPoint();
  // An open profile from (0, 0) to (0, 50) gets the way (0, 50), (-1, 50), (-1, 0), (0, 0).
  // Keeping it off the axis matters, since the normalization removes lines on the axis; it cuts
  // away the strip at negative x later.
  if (start != end) AppendWay({end, {end.x - 1, end.y}, {start.x - 1, start.y}, start}, profile);
}

// Joins profiles with a gap between them by a line. One that keeps off the axis is left at its inner side,
// and is led to the axis when the other one reaches that.
Contour Connect(Contour& lower, Contour& upper, double tolerance) {
  // An open profile that CloseOpenProfile has closed reaches negative x, so it does not count as
  // off the axis here.
  const bool lowerIsOff = lower.GetBoundingBox().min.x > tolerance;
  const bool upperIsOff = upper.GetBoundingBox().min.x > tolerance;
  // A closed profile ends where it starts. The lower one is turned to its highest inner point and
  // the upper one to its lowest, so that the line between them bridges just the gap. Open profiles
  // stay as they are and the answer is false.
  const bool lowerIsClosed = RotateToHighestLeftStart(lower, 1e-5);
  const bool upperIsClosed = RotateToLowestLeftStart(upper, 1e-5);
  const Point from = lower.GetEndPoint(), to = upper.GetStartPoint();
  PolyLine way{from};
  // A ring that ends at (5, 10) below a body that starts at (0, 12) gets the way (5, 10), (0, 10),
  // (0, 12). The next line does the same for a ring on top; the two conditions exclude each other.
  if (lowerIsClosed && lowerIsOff && !upperIsOff) way.AddPoint(0, from.y);
  if (upperIsClosed && upperIsOff && !lowerIsOff) way.AddPoint(0, to.y);
  way.AddPoint(to);
  Contour result = Chain(lower, {});
  AppendWay(way, result);
  result.AppendContour(upper);
  return result;
}

// Makes a closed profile start at a point of its outline.
void StartClosedContourAt(Contour& profile, const Point& p) {
  auto& elements = profile.GetElements();
  auto first = std::find_if(elements.begin(), elements.end(), [&](const Element& element) {
    return krMinSquaredDistance::IsPointOnGeometry(*element, p, 1e-12);
  });
  // A point that lies on no item leaves the profile as it is.
  if (first == elements.end()) return;
  // The handle is copied because its place in the list is overwritten below, while both halves are
  // still cut from the whole item.
  const Element split = *first;
  if (Distance(p, split->GetEndPoint()) <= 1e-12) {
    // This may reach the end of the list. The rotation then changes nothing, which is right, since
    // the profile already starts at the point.
    ++first;
  } else if (Distance(p, split->GetStartPoint()) > 1e-12) {
    const double t = krGeometryEvaluator::GetParameterFromPoint(*split, p);
    *first = intersect::GetSubGeometry(*split, t, 1);
    // The second half has taken the place of the item and the first half goes in before it. The
    // iterator is set to the second half again, so after the rotation the profile starts with that
    // and ends with the first half.
    first = elements.insert(first, intersect::GetSubGeometry(*split, 0, t)) + 1;
  }
  std::rotate(elements.begin(), first, elements.end());
}

// Joins profiles of which one stands on the other, at their outermost common point.
Contour JoinTouching(Contour& lower, Contour& upper, double tolerance) {
  const auto common = krIntersection::Intersect(lower, upper);
  // Boxes that touch in height don't mean that the outlines meet: a narrow ring may stand above
  // the hole of a wider one.
  if (common.empty()) return Connect(lower, upper, tolerance);
  Point outermost = common[0].point;
  for (const auto& record : common) {
    if (record.point.x > outermost.x + 1e-12) outermost = record.point;
  }
  const bool lowerIsClosed = lower.IsClosed(), upperIsClosed = upper.IsClosed();
  if (lowerIsClosed) StartClosedContourAt(lower, outermost);
  if (upperIsClosed) StartClosedContourAt(upper, outermost);
  Contour result = Chain(lower, {});
  AppendWay({lower.GetEndPoint(), upper.GetStartPoint()}, result);
  result.AppendContour(upper);
  // Two closed profiles form one loop that runs through the joint twice, so the way has to come
  // back to where the lower one starts.
  if (lowerIsClosed && upperIsClosed) AppendWay({upper.GetEndPoint(), lower.GetStartPoint()}, result);
  // The joint would otherwise be the seam of the loop. Turning the start away makes the contact
  // lines, which run out and back there, neighbours in the list, where MergeSegments can remove
  // them.
  RotateToLowestLeftStart(result, tolerance);
  MergeSegments(result, tolerance, false, 0);
  return result;
}

// Serves the tests for overlap and area only; the union gets the contours themselves.
PolyLine ToClosedPolyLine(const Contour& profile) {
  PolyLine polyline = kr2dGeometryPolygonizer<double>::Polygonize(profile, 0.01);
  if (!polyline.GetPoints().empty() && !polyline.IsClosed()) polyline.Close();
  return polyline;
}

// Finds arcs anew where the union has left polygons only.
Contour RefitArcs(const Contour& part, double tolerance) {
  // Limits the fitted arcs, so that nearly straight runs don't turn into huge ones: a part of 30
  // by 40 has a diagonal of 50 and allows a radius of 25.
  const double maxRadius = part.GetBoundingBox().GetDiagonalLength() / 2;
  return kr2dContourGapCloser::CloseGaps(
      tolerance == 0 ? part : krContourArcFitter::FitArcs(part, maxRadius, tolerance), tolerance, true);
}

// The outlines of the united regions, normalized.
std::vector<Contour> UniteProfiles(const Contour& a, const Contour& b, double tolerance) {
  using kr2dPolygonBoolean::Operation;
  // Arcs of outlines beyond ten metres would get far more chords than they need.
  const double size =
      std::max(a.GetBoundingBox().GetDiagonalLength(), b.GetBoundingBox().GetDiagonalLength());
  // For a diagonal of 20000 the tolerance becomes at least 2e-5, while a given 1e-3 stays. The
  // raised value also holds for fitting and normalizing.
  tolerance = std::max(tolerance, 1e-9 * size);
  std::vector<Contour> parts = kr2dPolygonBoolean::Run({a}, {b}, Operation::Union, tolerance);
  const bool hadArcs = HasArcs(a) || HasArcs(b);
  for (Contour& part : parts) {
    // Without arcs in the sources, fitting could round off corners that are meant to be there.
    if (hadArcs && !HasArcs(part)) part = RefitArcs(part, tolerance);
    // This starts again at depth 0, so the depth does not limit the nesting from here on; the
    // NestingGuard of the normalization does.
    Normalize(part, tolerance);
  }
  return parts;
}

void WarnOfParts(size_t count) {
  Report(L"CombineOverlappingProfiles",
         L"Unsuccessful or incomplete composition: The returned profile may be unconnected (for " +
             std::to_wstring(count) + L" disjoint parts)");
}

bool CombineParts(std::vector<Contour>& parts, double tolerance, uint32_t depth, Contour& result) {
  result = Contour();
  bool succeeded = true;
  // The first part is simply taken over by the empty result. The operator &= does not stop at a
  // failure, so the remaining parts are still added.
  for (Contour& part : parts) succeeded &= AddToCompositeProfile(result, part, tolerance, depth + 1);
  if (!succeeded) WarnOfParts(parts.size());
  return succeeded;
}

// Replaces the result by the outline of both profiles, of which the first is the longer one.
bool CombineOverlappingProfiles(const Contour& a, const Contour& b, Contour& result, double tolerance,
                                uint32_t depth) {
  Contour closedA = a, closedB = b;
  CloseOpenProfile(closedA, tolerance);
  CloseOpenProfile(closedB, tolerance);
  const PolyLine outlineA = ToClosedPolyLine(closedA), outlineB = ToClosedPolyLine(closedB);
  // Overlap in height is all that is known so far; the outlines may still lie side by side.
  if (!krIntersection::ClosedPolyLinesOverlap(outlineA, outlineB)) {
    Report(L"CombineOverlappingProfiles", L"unconnected profile with disjoint parts");
    result = Chain(a, b);
    return false;
  }
  // A profile without area belongs to the other one or to nothing.
  const auto absorb = [&](const PolyLine& flat, const PolyLine& outline, const Contour& own,
                          const Contour& other) {
    const bool isInside = krIntersection::IsSomeOfPolyLineInside(flat, outline);
    if (!isInside) Report(L"CombineOverlappingProfiles", L"unconnected profile with degenerated part");
    result = isInside ? Chain(other, {}) : Chain(other, own);
    return isInside;
  };
  // A profile without area would leave no trace in a union of regions, so its fate is settled
  // before.
  if (outlineA.Area() <= 1e-12) return absorb(outlineA, outlineB, a, b);
  if (outlineB.Area() <= 1e-12) return absorb(outlineB, outlineA, b, a);

  std::vector<Contour> parts = UniteProfiles(closedA, closedB, tolerance);
  if (parts.size() == 1) {
    result = std::move(parts[0]);
    return true;
  }
  // Parts are put together again once, at depth 1. If a union falls into parts there as well, the
  // code below takes over.
  if (parts.size() > 1 && depth == 0) return CombineParts(parts, tolerance, depth, result);
  const std::wstring trials = L" for " + std::to_wstring(depth) + L" subsequent trials";
  Report(L"CombineOverlappingProfiles",
         L"Composition failed" + (depth >= 2 ? trials : L"") + L" - parts may be disjoint");
  result = Chain(a, b);
  // As a last resort normalizing may join the chained items. It can call the composition with
  // depth + 1, so from depth 1 it arrives here with 2 and is not tried again.
  if (depth <= 1 && Normalize(result, tolerance, depth)) return true;
  WarnOfParts(parts.size());
  return false;
}

// Adds a profile that overlaps the composite in height.
bool AddBeside(Contour& composite, const Contour& other, double tolerance, uint32_t depth) {
  const Box box = composite.GetBoundingBox(), otherBox = other.GetBoundingBox();
  // A ring from radius 20 to 30 around a body of radius 12 shares no outline with it, so both are
  // chained with the inner one first. Rings that touch go on to the union.
  const bool isOutside =
      box.min.x > otherBox.max.x + 1e-12 && krGeometryUtils::IsClosed(composite, tolerance);
  const bool isInside = otherBox.min.x > box.max.x + 1e-12 && krGeometryUtils::IsClosed(other, tolerance);
  if (isOutside || isInside) {
    Report(L"AddToCompositeProfile", L"horizontal non-overlapping profiles could not be connected");
    composite = isOutside ? Chain(other, composite) : Chain(composite, other);
    return false;
  }
  // The composite is also the result and gets overwritten while the profiles are still read, hence
  // the copy.
  const Contour own = composite;
  // The margin puts the composite first when both lengths are equal but for rounding.
  return own.GetLength() >= other.GetLength() - 1e-12
             ? CombineOverlappingProfiles(own, other, composite, tolerance, depth)
             : CombineOverlappingProfiles(other, own, composite, tolerance, depth);
}

}  // namespace

bool ComposeNormalized(Contour& composite, const Contour& other, double tolerance) {
  Contour added = other;
  if (!composite.GetElements().empty() && !added.GetElements().empty()) {
    // With one side empty nothing has to be united, and normalizing alone is enough.
    CloseOpenProfile(composite, tolerance);
    CloseOpenProfile(added, tolerance);
  }
  // After a failed joining the composite is not normalized.
  return AddToCompositeProfile(composite, added, tolerance, 0) && Normalize(composite, tolerance);
}

bool AddToCompositeProfile(Contour& composite, Contour& other, double tolerance, uint32_t depth) {
  if (other.GetElements().empty()) return true;
  if (composite.GetElements().empty()) {
    composite.AppendContour(other);
    return true;
  }
  const Box box = composite.GetBoundingBox(), otherBox = other.GetBoundingBox();
  // At most one of the two is positive. With the composite from 0 to 10, another profile from 12
  // to 20 gives above = 2 and is connected by a line, one from 10 to 20 gives 0 and touches, and
  // one from 5 to 15 gives -5 and -15 and is combined.
  const double above = otherBox.min.y - box.max.y, below = box.min.y - otherBox.max.y;
  if (above > tolerance) {
    composite = Connect(composite, other, tolerance);
  } else if (below > tolerance) {
    composite = Connect(other, composite, tolerance);
  } else if (above >= -tolerance) {
    composite = JoinTouching(composite, other, tolerance);
  } else if (below >= -tolerance) {
    composite = JoinTouching(other, composite, tolerance);
  } else {
    return AddBeside(composite, other, tolerance, depth);
  }
  return true;
}

}  // namespace cadcam::krRevolvedProfileComposition
