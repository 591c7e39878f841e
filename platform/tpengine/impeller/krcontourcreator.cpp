/*
 * Builds the profile of one layer between hub and shroud, and the contours that bound the tool's
 * center. The constructor does all the work: it offsets and blends the virtual contours, turns the
 * layer into a real one, fills valleys too narrow for the ball, cuts the result to the stretch
 * beside the blades and stores it. The steps depend on each other, and a missing contour ends the
 * work early. Then the cached contour stays the empty one made at the start, and the layer
 * definition and center contours remain unset.
 */
#include "platform/tpengine/impeller/krcontourcreator.h"

#include <algorithm>
#include <cmath>

#include "meshtools/krcontour.h"
#include "platform/tpengine/impeller/krcontourlayerdefinition.h"
#include "platform/tpengine/params/krimpelleroffsetandclearanceparams.h"
#include "platform/tpengine/params/krimpellerparams.h"

namespace RotConfSpace {

namespace {

using Point = krContour::Point;

using Contour = krContourCreator::Contour;

// The part of a contour beside the blades, run on straight where a ball of this reach isn't clear of them
// yet. It ends at the axis; beyond it nothing is left.
Contour FitToBlades(const krContour& contour, const std::vector<Point>& blades, double reach) {
  // Without blades the whole contour counts. Otherwise the huge start values give way to the first
  // point's range.
  double lowest = blades.empty() ? 0 : 1e308, highest = blades.empty() ? contour.GetLength() : -1e308;
  for (const Point& point : blades) {
    const double t = contour.GetTAtPoint(point.x, point.y);
    lowest = std::min(lowest, t - reach);
    highest = std::max(highest, t + reach);
  }
  // The ends are added as points of their own, since the range seldom begins or ends exactly at an
  // element.
  std::vector<Point> points = {contour.FindT(lowest).GetPoint()};
  for (const krContourElement& element : contour.GetElements()) {
    if (element.t > lowest && element.t < highest) points.push_back(element.GetPoint());
  }
  points.push_back(contour.FindT(highest).GetPoint());

  std::vector<Point> outside;
  for (size_t i = 0; i < points.size(); ++i) {
    const Point& point = points[i];
    // The two points lie on different sides of the axis, so the divisor below can't be zero. From
    // x = 3 to x = -1 the share is 3 / 4, which lands on x = 0.
    if (i > 0 && (point.x > 0) != (points[i - 1].x > 0)) {
      const Point& last = points[i - 1];
      outside.push_back(last + (point - last) * (last.x / (last.x - point.x)));
    }
    if (point.x > 0) outside.push_back(point);
  }
  // A single point makes no contour; the empty result ends the constructor's work.
  return outside.size() < 2 ? Contour() : krContour::FromPoints(outside);
}

// Whether a ball that touches the contour somewhere cuts into it elsewhere.
bool HasValleys(const krContour& contour, double radius, double tolerance) {
  // Puts the ball's center one radius along the normal of each element and looks for a segment
  // that comes closer than the radius less the tolerance. Only segments within two radii along the
  // contour are compared.
  const krContour::Elements& elements = contour.GetElements();
  const auto cutsIn = [&](const Point& center, const krContourElement& a, const krContourElement& b) {
    const Point way = b.GetPoint() - a.GetPoint();
    const double share = (center - a.GetPoint()).Dot(way) / way.SquaredLength();
    return cadcam::Distance(center, a.GetPoint() + way * std::clamp(share, 0.0, 1.0)) < radius - tolerance;
  };
  // Elements are in order of t, so this start of the window only moves forward and isn't searched
  // anew for each element.
  size_t first = 0;
  for (const krContourElement& element : elements) {
    const Point center = element.GetPoint() + element.GetUnitNormal() * radius;
    while (elements[first].t < element.t - 2 * radius) ++first;
    for (size_t i = first; i + 1 < elements.size() && elements[i].t < element.t + 2 * radius; ++i) {
      if (cutsIn(center, elements[i], elements[i + 1])) return true;
    }
  }
  return false;
}

// Fills narrow valleys, as where a layer below the shroud meets the hub, so that the ball passes above them.
// The profile's directions are smoothed, so that it has to be rounder there than the ball alone asks for.
Contour FillValleys(const Contour& contour, double radius, double tolerance) {
  Contour filled = contour;
  // A contour without valleys comes back unchanged. Otherwise each round starts again from the
  // given contour with a larger share, so that offsets don't pile up and no more is filled than
  // needed.
  for (const double share : {1.5, 2.5, 4.0, 6.0}) {
    if (!filled || !HasValleys(*filled, radius, 0.5 * tolerance)) break;
    filled = contour;
    // Going out and then back by the same distance closes the valleys; the order matters, as the
    // reverse would act on the ridges. With a radius of 4 the first round uses 6 and -6.
    for (const double offset : {share * radius, -share * radius}) {
      filled = krVirtualContour::CreateOffset(krVirtualContour::CreateReal(filled), offset)
                   ->GetContour(0.25 * tolerance);
      if (!filled) break;
    }
  }
  return filled;
}

// Marks the longest stretch that the layer shares with the hub.
void MarkStretchOnHub(krContour& layer, const krContour& hub, double tolerance) {
  // A stretch begins where an element on the hub follows one that isn't. For stretches from 0 to 2
  // and from 5 to 9 the second is marked; of equally long ones the first stays. A single element
  // has no length and marks nothing.
  double start = 0, bestStart = 0, bestEnd = 0;
  bool wasOnHub = false;
  for (const krContourElement& element : layer.GetElements()) {
    const krContourElement onHub = hub.FindT(hub.GetTAtPoint(element.x, element.y));
    const bool isOnHub = cadcam::Distance(onHub.GetPoint(), element.GetPoint()) <= tolerance;
    if (isOnHub && !wasOnHub) start = element.t;
    if (isOnHub && element.t - start > bestEnd - bestStart) bestStart = start, bestEnd = element.t;
    wasOnHub = isOnHub;
  }
  if (bestEnd > bestStart) layer.SetBoundaryPoints(bestStart, bestEnd);
}

}  // namespace

krContourCreator::krContourCreator(const krImpellerParams& params, const krRotaryConfigurationSpaceGeo& geo,
                                   const krImpellerLayerInfo& info,
                                   const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& space,
                                   double toolRadius, double calcTol)
    : floor_(krVirtualContour::CreateReal(geo.GetFloorContour())),
      shroud_(krVirtualContour::CreateReal(geo.GetShroudContour() ? geo.GetShroudContour() : geo.topContour)),
      calcTol_(calcTol),
      contour_(misc::MakeAutoPointer<krCachedContour>()) {
  // CreateContour and GetContour read the floor, the shroud and the tolerance, so these must be
  // set by now. If there is no shroud contour, the top contour stands in for it.
  const Contours contours = CreateContour(info.GetHubOffset(), info.GetShroudOffset(), info.GetBlendValue());
  const Contour hub = GetContour(contours.hub);
  if (!hub || !GetContour(contours.shroud)) return;
  const auto& offsets = params.GetOffsetAndClearanceParams();
  const double bladeOffset = offsets.GetBladeOffset() + info.GetBladeOffset() + info.extraBladeOffset;
  const Contour profile = FillValleys(GetContour(contours.layer), toolRadius, calcTol);
  if (!profile) return;
  // With a radius of 5 and a blade offset of 0.4 the reach is 5.9. A negative offset doesn't
  // shorten it.
  const Contour layer =
      FitToBlades(*profile, geo.bladeSilhouette.GetPoints(), 1.1 * toolRadius + std::max(bladeOffset, 0.0));
  if (!layer) return;
  if (info.GetBlendValue() == 1) MarkStretchOnHub(*layer, *hub, 2 * calcTol);
  contour_ = misc::MakeAutoPointer<krCachedContour>(layer);
  layerDefinition_ = misc::MakeAutoPointer<krContourLayerDefinition>(*space, layer);

  // These limits use the offsets of the job alone, without those of the layer, and a full blend.
  // So they don't depend on which layer is being made.
  const Contours job = CreateContour(offsets.GetHubOffset(), offsets.GetShroudOffset(), 1);
  lowestCenterContour_ = GetContour(krVirtualContour::CreateOffset(job.hub, toolRadius));
  highestCenterContour_ = GetContour(krVirtualContour::CreateOffset(job.layer, toolRadius));
  // The top contour that may stand in for the shroud gives no shroud contour for the tool.
  if (geo.GetShroudContour())
    shroudContour_ = GetContour(krVirtualContour::CreateOffset(contours.shroud, toolRadius));
}

krContourCreator::Contours krContourCreator::CreateContour(double hubOffset, double shroudOffset,
                                                           double blendValue) const {
  Contours contours;
  contours.hub = krVirtualContour::CreateOffset(floor_, hubOffset);
  contours.shroud = krVirtualContour::CreateOffset(shroud_, shroudOffset);
  // The blend runs between the hub and the top of hub and shroud together, not the bare shroud,
  // which may cross the hub.
  contours.layer = krVirtualContour::CreateMorph(
      contours.hub, krVirtualContour::CreateTop(contours.hub, contours.shroud), blendValue);
  return contours;
}

// Half of the tolerance is for the contour, and each of its offsets may use up its part.
krContourCreator::Contour krContourCreator::GetContour(const VirtualContour& contour) const {
  // With a tolerance of 0.01 and two nested offsets each gets 0.0025. The lower bound of 1 covers
  // a contour without offsets, whose depth would divide by zero.
  return contour->GetContour(0.5 * calcTol_ / std::max(1, contour->GetOffsetDepth()));
}

}  // namespace RotConfSpace
