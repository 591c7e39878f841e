#include "toolpathstrategies/multiblade/cuts/krcontourcreator.h"

#include <algorithm>
#include <cmath>

#include "cadcam/planar/kr2dpolygonsimplify.h"
#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "engine/slicer/krcontourlayerdefinition.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellertrimandextendparams.h"

namespace RotConfSpace {

namespace {

using Point2d = krContour::Point;

using Contour = krContourCreator::Contour;

// A place on a contour, which goes on straight beyond its ends: as a smooth curve does, and not as the last
// chord, which lags behind. A last element that is much longer than the one before isn't a chord, but a
// straight end.
Point2d FindPoint(const krContour& contour, double t) {
  constexpr double kCorner = 15 * mathdef::kDegToRad;
  const auto& elements = contour.GetElements();
  const size_t count = elements.size();
  if (count < 3 || (t >= 0 && t <= contour.GetLength())) return contour.FindT(t).GetPoint();
  const auto getPoint = [&](size_t i) { return elements[t < 0 ? i : count - 1 - i].GetPoint(); };
  const Point2d last = getPoint(0) - getPoint(1), before = getPoint(1) - getPoint(2);
  const Point2d turn = last.Normalized() - before.Normalized();
  if (turn.Length() > kCorner || last.Length() > 2 * before.Length()) return contour.FindT(t).GetPoint();
  const Point2d way = last.Normalized() + turn * (last.Length() / (last.Length() + before.Length()));
  return getPoint(0) + way.Normalized() * (t < 0 ? -t : t - contour.GetLength());
}

// The part of a contour beside the blades. It ends at the axis; beyond it nothing is left.
Contour FitToBlades(const krContour& contour, const std::vector<Point2d>& blades,
                    const krContourCreator::Reach& reach) {
  double lowest = blades.empty() ? 0 : 1e308, highest = blades.empty() ? contour.GetLength() : -1e308;
  for (const Point2d& point : blades) {
    const double t = contour.GetTAtPoint(point.x, point.y);
    lowest = std::min(lowest, t - reach.always);
    highest = std::max(highest, t + reach.always);
  }
  // Edges may lean out above a layer that bends on its way to them.
  const auto getLack = [&](double t, int outwards) {
    const Point2d end = FindPoint(contour, t);
    const Point2d along = (end - FindPoint(contour, t - outwards * 0.1 * reach.always)).Normalized();
    const Point2d up = Point2d(along.y, -along.x) * outwards;
    double lack = 0;
    for (const Point2d& point : blades) {
      const Point2d way = point - end;
      if (way.Dot(up) > 0 && way.Dot(up) < 2 * reach.always)
        lack = std::max(lack, way.Dot(along) + reach.always);
    }
    return lack;
  };
  lowest -= getLack(lowest, -1);
  highest += getLack(highest, 1);
  // Round a rim the ball gets less far from the blades than it rolls.
  const auto getWayClear = [&](double t, int outwards) {
    const Point2d end = FindPoint(contour, t);
    const Point2d along = (end - FindPoint(contour, t - outwards * 0.1 * reach.always)).Normalized();
    const Point2d center = end + Point2d(along.y, -along.x) * (outwards * reach.ballRadius);
    double way = 0;
    for (const Point2d& point : blades) {
      const double ahead = (point - center).Dot(along);
      const double square =
          reach.clearance * reach.clearance - (point - center).SquaredLength() + ahead * ahead;
      if (square > 0 && ahead < 2 * reach.always) way = std::max(way, ahead + std::sqrt(square));
    }
    return way;
  };
  constexpr int kMostCorners = 4;
  for (int i = 0; i < kMostCorners; ++i) {
    lowest -= getWayClear(lowest, -1);
    highest += getWayClear(highest, 1);
  }
  lowest = std::min(lowest, std::max(0.0, lowest - reach.trailing));
  highest = std::max(highest, std::min(contour.GetLength(), highest + reach.leading));
  std::vector<Point2d> points = {FindPoint(contour, lowest)};
  for (const krContourElement& element : contour.GetElements()) {
    if (element.t > lowest && element.t < highest) points.push_back(element.GetPoint());
  }
  points.push_back(FindPoint(contour, highest));

  std::vector<Point2d> outside;
  for (size_t i = 0; i < points.size(); ++i) {
    const Point2d& point = points[i];
    if (i > 0 && (point.x > 0) != (points[i - 1].x > 0)) {
      const Point2d& last = points[i - 1];
      outside.push_back(last + (point - last) * (last.x / (last.x - point.x)));
    }
    if (point.x > 0) outside.push_back(point);
  }
  return outside.size() < 2 ? Contour() : krContour::FromPoints(outside);
}

double GetDistance(const krContour& profile, const Point2d& point, double reach) {
  const double t = profile.GetTAtPoint(point.x, point.y);
  double distance = 1e308;
  const auto& elements = profile.GetElements();
  for (auto b = std::max(profile.FindSegmentIndex(t - reach), elements.begin() + 1);
       b != elements.end() && b[-1].t < t + reach; ++b) {
    const Point2d start = b[-1].GetPoint(), way = b->GetPoint() - start;
    const double share = std::clamp((point - start).Dot(way) / way.SquaredLength(), 0.0, 1.0);
    distance = std::min(distance, cadcam::Distance(point, start + way * share));
  }
  return distance;
}

// Whether a ball that touches the profile somewhere cuts into it elsewhere.
bool HasValleys(const krContour& profile, double radius, double tolerance) {
  const auto& elements = profile.GetElements();
  for (size_t i = 1; i < elements.size(); ++i) {
    const Point2d start = elements[i - 1].GetPoint(), way = elements[i].GetPoint() - start;
    const Point2d center = start + way / 2 + Point2d(way.y, -way.x).Normalized() * radius;
    if (GetDistance(profile, center, 2 * radius) < radius - tolerance) return true;
  }
  return false;
}

// Rounds valleys. Missing when nothing is left.
Contour FillValleys(const Contour& profile, double radius, double tolerance) {
  Contour filled = profile;
  for (const double offset : {radius, -radius}) {
    filled =
        krVirtualContour::CreateOffset(krVirtualContour::CreateReal(filled), offset)->GetContour(tolerance);
    if (!filled) return {};
  }
  return filled;
}

Contour AddStraightEnds(const krContour& contour, double length) {
  std::vector<Point2d> points = {contour.FindT(-length).GetPoint()};
  for (const krContourElement& element : contour.GetElements()) points.push_back(element.GetPoint());
  points.push_back(contour.FindT(contour.GetLength() + length).GetPoint());
  return krContour::FromPoints(points);
}

// Raises a profile where the ball would cut into it. That's so in valleys, and beside corners, since the
// ball passes from one direction to the other on a smooth way.
Contour KeepBallOff(const Contour& contour, double radius, double tolerance) {
  constexpr int kMostPasses = 10;
  constexpr double kRounding = 1.25;  // more than the ball's: places on its way are to be told apart
  const double length = contour->GetLength(), step = std::clamp(radius / 8, length / 5000, length / 1000);
  Contour profile = krContourUtilities::AddPoints(contour, step);
  Contour raised = profile;
  if (HasValleys(*profile, radius, tolerance)) {
    raised = FillValleys(profile, kRounding * radius, tolerance / 2);
    // A valley at an end takes the end with it, and the ball would no longer get clear of the blades.
    const auto isEndThere = [&](double t, double raisedT) {
      return Distance(contour->FindT(t).GetPoint(), raised->FindT(raisedT).GetPoint()) <= step;
    };
    if (raised && !(isEndThere(0, 0) && isEndThere(length, raised->GetLength()))) {
      profile = krContourUtilities::AddPoints(AddStraightEnds(*contour, 2 * kRounding * radius), step);
      raised = FillValleys(profile, kRounding * radius, tolerance / 2);
    }
    if (!raised) return {};
    raised = krContourUtilities::AddPoints(raised, step);
  }
  const auto getDepth = [&](const krContourElement& element) {
    return radius - GetDistance(*profile, element.GetPoint() + element.GetUnitNormal() * radius, 2 * radius);
  };
  // Most hubs are smooth, and need no more points than they have.
  if (std::ranges::all_of(profile->GetElements(), [&](const krContourElement& element) {
        return getDepth(contour->FindT(element.t)) <= tolerance;
      }))
    return contour;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    double deepest = 0;
    std::vector<Point2d> points;
    for (const krContourElement& element : raised->GetElements()) {
      const Point2d up = element.GetUnitNormal();
      const double depth = getDepth(element);
      deepest = std::max(deepest, depth);
      points.push_back(element.GetPoint() + up * std::max(depth, 0.0));
    }
    if (deepest <= tolerance) break;
    raised = krContour::FromPoints(points);
  }
  return raised;
}

// Beside a nose that the blades' edges come near to, places between hub and tips may lie in the hub.
Contour KeepAboveHub(const Contour& layer, const Contour& hub, double tolerance) {
  const bool isBelow = std::ranges::any_of(layer->GetElements(), [&](const krContourElement& element) {
    const double t = hub->GetTAtPoint(element.x, element.y);
    if (t < 0 || t > hub->GetLength()) return false;
    const krContourElement foot = hub->FindT(t);
    return (element.GetPoint() - foot.GetPoint()).Dot(foot.GetUnitNormal()) < -tolerance;
  });
  return isBelow ? krContourUtilities::TopContour(hub, layer) : layer;
}

// Marks the longest stretch where the ball touches the hub. Where it rolls round a corner it may hop a
// little.
void MarkStretchOnHub(krContour& layer, const krContour& hub, double radius, double tolerance) {
  const double highestHop = 0.06 * radius, longestHop = radius;
  double start = 0, end = 0, bestStart = 0, bestEnd = 0;
  bool isBegun = false;
  for (const krContourElement& element : layer.GetElements()) {
    const Point2d center = element.GetPoint() + element.GetUnitNormal() * radius;
    const double gap = GetDistance(hub, center, 2 * radius) - radius;
    if (gap > tolerance) {
      if (gap > highestHop || element.t - end > longestHop) isBegun = false;
      continue;
    }
    if (!isBegun) start = element.t;
    isBegun = true;
    end = element.t;
    if (end - start > bestEnd - bestStart) bestStart = start, bestEnd = end;
  }
  if (bestEnd > bestStart) layer.SetBoundaryPoints(bestStart, bestEnd);
}

krContourCreator::Reach GetReach(const krImpellerParams& params, const krImpellerLayerInfo& info,
                                 double toolRadius) {
  const krImpellerTrimAndExtendParams& lengths = params.GetTrimAndExtendParams();
  const double bladeOffset =
      params.GetOffsetAndClearanceParams().GetBladeOffset() + info.GetBladeOffset() + info.extraBladeOffset;
  const double trailing = lengths.GetTrailTangentialExtensionLen() + lengths.GetTrailRadialExtensionLen();
  const double leading = lengths.GetLeadTangentialExtensionLen() + lengths.GetLeadRadialExtensionLen();
  const krImpellerAdaptiveParams& adaptive = params.GetAdaptiveParams();
  const double arcs = info.isAdaptive ? toolRadius + adaptive.GetCutRadius() + adaptive.GetStepRadius() : 0;
  // What a ball touches beside its place counts too.
  return {.always = 1.1 * toolRadius + std::max(bladeOffset, 0.0) + arcs,
          .trailing = std::max(0.0, trailing) + 2 * toolRadius,
          .leading = std::max(0.0, leading) + 2 * toolRadius,
          .ballRadius = toolRadius,
          .clearance = 1.02 * toolRadius + std::max(bladeOffset, 0.0)};
}

}  // namespace

krContourCreator::krContourCreator(const krImpellerParams& params, const krWheel& wheel,
                                   const krImpellerLayerInfo& info, double toolRadius, double calcTol)
    : floor_(krVirtualContour::CreateReal(wheel.hubContour)),
      shroud_(krVirtualContour::CreateReal(wheel.shroudContour ? wheel.shroudContour : wheel.topContour)),
      blades_(wheel.bladeSilhouette.GetPoints()),
      reach_(GetReach(params, info, toolRadius)),
      toolRadius_(toolRadius),
      calcTol_(calcTol),
      contour_(misc::MakeAutoPointer<krCachedContour>()) {
  // On the hub itself, facets at the foot of a fillet that is as round as the ball would keep it off the
  // flank by many times their height. So it stays off the hub by most of the tolerance, but not where
  // whole cuts are made to measure the corner.
  const bool isFinishing = info.isAdaptivePreFinish || params.GetPatternParams().GetPattern() ==
                                                           krImpellerPatternParams::Pattern::IpBladeFinishing;
  const double hubOffset = info.GetHubOffset() + (isFinishing && !info.keepsCutsWhole ? 0.75 * calcTol : 0);
  const Contour layer = CreateLayer(hubOffset, info.GetShroudOffset(), info.GetBlendValue());
  if (!layer) return;
  const Contours contours = CreateContour(hubOffset, info.GetShroudOffset(), info.GetBlendValue());
  if (info.GetBlendValue() == 1) {
    const Contour hub = FitToBlades(*GetContour(contours.hub), blades_, reach_);  // as long as the layer
    if (hub) MarkStretchOnHub(*layer, *hub, toolRadius, 2 * calcTol);
  }
  contour_ = misc::MakeAutoPointer<krCachedContour>(layer);
  layerDefinition_ = misc::MakeAutoPointer<krContourLayerDefinition>(*wheel.space, layer);

  const auto& offsets = params.GetOffsetAndClearanceParams();
  const Contours job = CreateContour(offsets.GetHubOffset(), offsets.GetShroudOffset(), 1);
  lowestCenterContour_ = GetContour(krVirtualContour::CreateOffset(job.hub, toolRadius));
  highestCenterContour_ = GetContour(krVirtualContour::CreateOffset(job.layer, toolRadius));
  if (wheel.shroudContour)
    shroudContour_ = GetContour(krVirtualContour::CreateOffset(contours.shroud, toolRadius));
}

krContourCreator::Contours krContourCreator::CreateContour(double hubOffset, double shroudOffset,
                                                           double blendValue) const {
  Contours contours;
  contours.hub = krVirtualContour::CreateOffset(floor_, hubOffset);
  contours.shroud = krVirtualContour::CreateOffset(shroud_, shroudOffset);
  contours.layer = krVirtualContour::CreateMorph(
      contours.hub, krVirtualContour::CreateTop(contours.hub, contours.shroud), blendValue);
  return contours;
}

krContourCreator::Contour krContourCreator::CreateLayer(double hubOffset, double shroudOffset,
                                                        double blendValue) const {
  const Contours contours = CreateContour(hubOffset, shroudOffset, blendValue);
  const Contour hub = GetContour(contours.hub);
  if (!hub || !GetContour(contours.shroud)) return {};
  Contour layer = GetContour(contours.layer);
  if (layer && blendValue > 0 && blendValue < 1) layer = KeepAboveHub(layer, hub, calcTol_);
  if (layer) layer = FitToBlades(*layer, blades_, reach_);
  return layer ? KeepBallOff(layer, toolRadius_, 0.25 * calcTol_) : layer;
}

std::vector<cadcam::kr2dPolyLine<double>> krContourCreator::GetStandingOutlines(
    const krImpellerLayerInfo& info, double tolerance) const {
  const Contour top =
      GetContour(CreateContour(info.upperHubOffset, info.upperShroudOffset, info.upperBlendValue).layer);
  if (!top || blades_.size() < 3) return {};
  struct Place {
    Point2d point;
    double t, height;  // of the layer's place below it, and above that
  };
  const auto find = [&](const Point2d& point) {
    const double t = top->GetTAtPoint(point.x, point.y);
    const krContourElement below = top->FindT(t);
    return Place{point, t, (point - below.GetPoint()).Dot(below.GetUnitNormal())};
  };
  std::vector<Point2d> closed = blades_;
  closed.push_back(blades_.front());
  const Contour blades = krContourUtilities::AddPoints(krContour::FromPoints(closed), toolRadius_ / 4);
  std::vector<Place> outline;
  double from = 1e308, to = -1e308;
  for (const krContourElement& element : blades->GetElements()) {
    const Place next = find(element.GetPoint());
    if (!outline.empty() && (outline.back().height > 0) != (next.height > 0)) {
      const Place& last = outline.back();
      const Place border =
          find(last.point + (next.point - last.point) * (last.height / (last.height - next.height)));
      from = std::min(from, border.t);
      to = std::max(to, border.t);
      outline.push_back({border.point, border.t, 0});
    }
    outline.push_back(next);
  }
  if (from > to && outline.front().height > 0) return {};
  cadcam::kr2dPolyLine<double> standing;
  for (const Place& place : outline)
    standing.AddPoint(place.height > 0 ? top->FindT(std::clamp(place.t, from, to)).GetPoint() : place.point);
  // Silhouettes may come back to their start but for rounding, and contours keep only one of such points.
  if (!standing.IsClosed()) standing.Close();
  // Where the layer runs beside the blades' tips, or bends sharply, the outline may cross itself.
  using namespace cadcam::kr2dPolygonSimplify;
  PolyLines outlines =
      SimplifyAndSmooth({standing}, FillRule::NonZero, SmoothType::Opening, tolerance, tolerance / 2);
  for (auto& outline : outlines) cadcam::kr2dPolyLineCleaner::Clean(outline, tolerance);
  std::erase_if(outlines, [](const auto& outline) { return outline.GetPoints().size() < 4; });
  return outlines;
}

// Half of the tolerance is for the contour, and each of its offsets may use up its part.
krContourCreator::Contour krContourCreator::GetContour(const VirtualContour& contour) const {
  return contour->GetContour(0.5 * calcTol_ / std::max(1, contour->GetOffsetDepth()));
}

}  // namespace RotConfSpace
