#include "collision/primitives/offsetsolid.h"

#include <algorithm>
#include <cmath>

#include "cadcam/contours/buildcontours.h"
#include "cadcam/contours/contourconversion.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"
#include "cadcam/offset/kr2dvariableoffsetter.h"
#include "cadcam/planar/krcontourarcfitter.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "collision/primitives/krcontour2primitiveconversion.h"

namespace cc {

namespace {

using Contour = cadcam::kr2dContour<double>;
using Point = Contour::Point;

// The half-profile as a closed contour that reaches so far beyond the axis that no offset brings that side
// back.
Contour CloseBeyondAxis(const Contour& profile, double beyond) {
  const Contour flat = cadcam::kr2dContourUtils::Flatten(profile);
  Contour closed;
  const auto addLines = [&](std::initializer_list<Point> points) {
    for (const Point* next = points.begin() + 1; next != points.end(); ++next) {
      if (next[-1] != *next)
        closed.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dLine<double>>(next[-1], *next));
    }
  };
  const auto isOnAxis = [](const Point& point) { return std::abs(point.x) <= kSlack; };
  for (const Contour::Element& element : flat.GetElements()) {
    const Point start = element->GetStartPoint(), end = element->GetEndPoint();
    if (isOnAxis(start) && isOnAxis(end) && dynamic_cast<const cadcam::kr2dLine<double>*>(element.Get())) {
      addLines({start, {-beyond, start.y}, {-beyond, end.y}, end});
    } else {
      closed.AddGeometry(element);
    }
  }
  const Point start = flat.GetStartPoint(), end = flat.GetEndPoint();
  if (start != end) addLines({end, {-beyond, end.y}, {-beyond, start.y}, start});
  return closed;
}

// The outline with each place moved by the offset at its height.
std::vector<Contour> OffsetByHeight(const Contour& outline, const krCollPartOffsets& offsets,
                                    double tolerance) {
  const auto offset = [&](const Contour& contour, double upper, bool grows, double chordTolerance) {
    using intersect::kr2dVariableOffsetter;
    const auto side = grows ? kr2dVariableOffsetter::Side::Right : kr2dVariableOffsetter::Side::Left;
    const auto polygon = cadcam::kr2dGeometryPolygonizer<double>::Polygonize(contour, chordTolerance);
    return kr2dVariableOffsetter(side).Offset(polygon, offsets.lower, upper, grows);
  };
  const auto [smallest, largest] = std::minmax(offsets.lower, offsets.upper);
  if (smallest >= -kSlack || largest <= kSlack) {
    return {offset(outline, offsets.upper, largest > kSlack, tolerance)};
  }
  // What shrinks comes first. The upper offset of what is left belongs to the height that has then.
  constexpr double kGap = 1e-5;
  const Contour shrunk = offset(outline, offsets.upper, false, tolerance / 2);
  std::vector<Contour> result;
  for (const Contour& part : cadcam::kr2dGeometryUtils::BuildContours(shrunk, kGap)) {
    const double share = part.GetBoundingBox().GetSizeY() / outline.GetBoundingBox().GetSizeY();
    result.push_back(offset(part, std::lerp(offsets.lower, offsets.upper, share), true, tolerance / 2));
  }
  return result;
}

// Hundreds of lines and small arcs take long to check. Offsets that change with the height leave round edges
// like that, and all offsets do where the profile itself is drawn with short lines. Stays as it is where
// larger arcs don't make much less of it.
Contour FitArcs(const Contour& outline, double tolerance) {
  using Polygonizer = cadcam::kr2dGeometryPolygonizer<double>;
  constexpr double kHalfCircle = 180, kNearAxis = 1e-3;
  if (outline.GetElements().empty()) return outline;
  const auto polygon = Polygonizer::Polygonize(outline, tolerance / 8);
  const auto arcs = cadcam::krContourArcFitter::ConvertToContour(polygon, outline.GetBoundingBox().max.x,
                                                                 3 * tolerance / 4);
  Contour fitted;
  for (const Contour::Element& element : arcs->GetElements()) {
    // About a centre on the axis or beyond it, arcs would become balls and barrels, which tilt maps leave
    // out.
    const auto* arc = dynamic_cast<const cadcam::kr2dArc<double>*>(element.Get());
    const bool isPiece =
        !arc || (arc->GetCenter().x > kNearAxis && std::abs(arc->GetSweepAngle()) <= kHalfCircle);
    if (isPiece || std::max(element->GetStartPoint().x, element->GetEndPoint().x) <= 0) {
      fitted.AddGeometry(element);
    } else {
      fitted.AppendContour(Contour(Polygonizer::Polygonize(*arc, tolerance / 8)));
    }
  }
  return 2 * fitted.GetElements().size() <= outline.GetElements().size() ? fitted : outline;
}

}  // namespace

krPrimitiveVector OffsetSolid(const krPlacedSolid& solid, const krCollPartOffsets& offsets,
                              const krTolerance& tolerance) {
  krPrimitiveVector result(tolerance);
  if (const auto* mesh = dynamic_cast<const cadcam::krMeshSolidDefinition*>(solid.solid.Get())) {
    // Nothing tells how deep something is inside of a mesh: where it should become smaller it stands higher.
    const double across = std::max(offsets.lower, offsets.upper);
    // In the middle of its way down the clearance has to reach half as far as that is long.
    const double half = std::max(0.0, offsets.z - offsets.lower) / 2;
    result.Add(CreateMeshPiece(*mesh->GetMesh(), solid.z - std::min(0.0, across) - half, tolerance,
                               std::max(0.0, across) + half));
    return result;
  }
  const Contour& profile = cadcam::CastToRevolvedSolid(*solid.solid).GetProfile();
  if (profile.GetElements().empty()) return result;
  const Contour section =
      CloseBeyondAxis(profile, 1 + 2 * std::max(std::abs(offsets.lower), std::abs(offsets.upper)));
  const double allowed = std::abs(tolerance.GetValue());
  const bool isEven = std::abs(offsets.upper - offsets.lower) <= kSlack;
  Contour grown;
  // Together, since one may be a hollow within another.
  for (const Contour& contour : isEven ? cadcam::kr2dContourOffsetter::Offset({section}, offsets.upper)
                                       : OffsetByHeight(section, offsets, allowed / 4)) {
    grown.AppendContour(FitArcs(contour, 3 * allowed / 4));
  }
  krContour2PrimitiveConversion::ConvertContour(grown, solid.z, result);
  return result;
}

}  // namespace cc
