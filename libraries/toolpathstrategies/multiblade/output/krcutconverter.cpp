/*
 * Turns a cut into contour points in two stages. FindWay places the tool at the cut's positions
 * and keeps it off obstacles, which gives a way made of stops; FindEvenWay does the same with the
 * help of the layer's tilter. AddWay then shifts the stops by their offsets and writes them as
 * points, with more points between them where the axis turns too far at once. Between the stages a
 * way can be kept, or turned for an alike cut. Points reach the contour through AddTail, which
 * registers their contacts as well.
 */
#include "toolpathstrategies/multiblade/output/krcutconverter.h"

#include <atomic>
#include <cmath>
#include <optional>
#include <utility>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"
#include "toolpathstrategies/multiblade/tool/krbarrelplacer.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace RotConfSpace {

void krCutConverter::AddCut(const krCut& cut, const krStaticPosCreator& creator, const Options& options,
                            CContour& contour) {
  AddWay(FindWay(cut, creator, options), creator.toolCenterToTipDist, options, contour);
}

krCutConverter::Way krCutConverter::FindWay(const krCut& cut, const krStaticPosCreator& creator,
                                            const Options& options) {
  // Without contacts in the options there is no approach, and then no blade moves the tool or
  // keeps it off.
  const krBladeApproach* approach = options.contacts ? creator.bladeApproach.Get() : nullptr;
  const auto blade =
      approach ? approach->FindContacts(cut, creator, *options.contacts) : krBladeApproach::Contacts();
  std::atomic<bool> meetsClamp = false;
  std::optional<krBarrelPlacer> barrel;
  if (creator.barrel) barrel.emplace(cut, creator);
  const auto placeTool = [&](const krToolPosition& position) {
    if (barrel) return barrel->Place(position);
    cc::krStaticPos tool = CreateToolTipFrame(creator, position);
    // goesToLargerAngles is tested for being set, not for its value: false leads to RetractAside
    // too.
    if (creator.retractor && options.level && options.goesToLargerAngles)
      creator.retractor->RetractAside(*options.level, *options.goesToLargerAngles, tool);
    else if (creator.retractor && options.level)
      creator.retractor->Retract(*options.level, tool);
    // Followed positions get neither the lift nor the move to the blade here.
    if (position.IsFollowed()) return tool;
    if (creator.retractor && !options.level) creator.retractor->LiftOff(tool);
    if (approach && approach->MoveToBlade(position, blade, tool).meetsClamp) meetsClamp = true;
    return tool;
  };
  const auto keepOff = [&](const krToolPosition& position, cc::krStaticPos& tool) {
    if (barrel) return barrel->LiftOff(tool);
    creator.retractor->LiftOff(tool);
    if (approach && approach->KeepOff(position, blade, tool)) meetsClamp = true;
  };
  // Where barrels have no room, their cuts are left out in the end.
  Way way{FollowTool(cut, creator.retractor.Get(), placeTool, keepOff, barrel.has_value())};
  way.meetsClamp = meetsClamp;
  return way;
}

krCutConverter::Way krCutConverter::FindEvenWay(const krImpellerLayer& layer, krCut& cut,
                                                const Options& options, bool keepsEnds) {
  const krStaticPosCreator& creator = *layer.GetPointCreator();
  if (!creator.retractor || !layer.tilter) return FindWay(cut, creator, options);
  // Each call of follow overwrites the way, so the result of the last call is what returns, its
  // meetsClamp included.
  Way way;
  const auto follow = [&](const krCut& part) {
    way = FindWay(part, creator, options);
    return way.stops;
  };
  FollowEvenly(*layer.tilter, cut, follow, keepsEnds);
  return way;
}

void krCutConverter::AddWay(const Way& way, double toolCenterToTipDist, const Options& options,
                            CContour& contour) {
  using Purpose = krUntouchedPlaces::Purpose;
  if (options.untouched)
    options.untouched->AddCut(way.stops, options.contacts ? Purpose::Finishes : Purpose::Clears);
  // If the contour has points already, the way's first stop is taken for a repetition of the last
  // one and skipped: ways of 5 and 4 stops add 8 stops.
  bool isRepeated = !contour.IsEmpty();
  for (const auto& [position, tool, isOnLeap] : way.stops) {
    if (std::exchange(isRepeated, false)) continue;
    Place place{.position = position.get(),
                .pivotHeight = toolCenterToTipDist,
                .bladePosition = position->GetBladePosition(),
                .v = position->v.value_or(-1),
                .feedRatePercent = options.feedRatePercent};
    if (position->IsNonCutting()) place.feedRatePercent *= options.nonCuttingFeedFactor;
    // An offset needs both a blade position and a v; a negative value in either means there is
    // none.
    const double offset =
        place.bladePosition >= 0 && place.v >= 0 ? offsetter_.GetOffset(place.bladePosition, place.v) : 0;
    // The reference normal goes first as the direction; without it the contacts give one, and
    // without both no offset is set.
    if (offset != 0 && position->referenceNormal) {
      place.offset = position->referenceNormal->Normalized() * offset;
    } else if (offset != 0 && options.contacts) {
      place.offset = options.contacts->GetWayOffBlade(*position, offset);
    }
    AddPosition(tool, place, contour);
    // Done after AddPosition, so that the mark lands on the stop itself and not on points put in
    // before it for the turn.
    if (position->isEndMarker) contour.points.back().marker = true;
  }
}

void krCutConverter::AddPosition(const cc::krStaticPos& tool, const Place& place, CContour& contour) {
  CIntersectionPoint point(tool.point, CIntersectionPoint::Vector(tool.axis), place.feedRatePercent);
  if (place.position) point.normal = CIntersectionPoint::Vector(place.position->GetHubDir());
  point.position += place.offset;
  point.u = place.bladePosition;
  point.v = place.v;
  point.marker = place.isMarked;
  // The turn has to come first, as it starts from the contour's last point. Both of its ends
  // include their offsets already.
  if (!contour.IsEmpty()) AddTurn(point, place, contour);
  AddTail(point, place, contour);
}

void krCutConverter::AddTurn(const CIntersectionPoint& end, const Place& place, CContour& contour) {
  using Point = CIntersectionPoint::Point;
  // A copy, since AddTail adds to the same points below.
  const CIntersectionPoint start = contour.points.back();
  const Point from(start.toolAxis), to(end.toolAxis);
  const double angle = mathdef::SafeAcos(from.Dot(to), 1e-10);
  // A limit of 0 or less switches the points between off.
  if (maxAngleChange_ <= 0 || angle <= maxAngleChange_) return;
  // Lies in the plane of both axes at right angles to the first, so that cosine and sine give the
  // axes between them.
  const Point side = from.Cross(to).Cross(from).Normalized();
  const Point startPivot = start.position + from * place.pivotHeight;
  const Point way = end.position + to * place.pivotHeight - startPivot;
  // 25 degrees with at most 10 at once take 3 steps, so 2 points are put in, at about 8.3 and 16.7
  // degrees; the caller adds the end itself.
  const int steps = static_cast<int>(std::ceil(angle / maxAngleChange_));
  for (int k = 1; k < steps; ++k) {
    const double share = static_cast<double>(k) / steps;
    double sine, cosine;
    mathdef::FastSinCos(share * angle, sine, cosine);
    const Point axis = (from * cosine + side * sine).Normalized();
    // The pivot moves straight and evenly while the axis turns, and the tip's position follows
    // from both.
    CIntersectionPoint point(startPivot + way * share - axis * place.pivotHeight,
                             CIntersectionPoint::Vector(axis), place.feedRatePercent);
    point.normal = end.normal;
    point.u = krToolPositionCreator::InterpolateBladePosition(start.u, end.u, share);
    point.v = std::lerp(start.v, end.v, share);
    AddTail(point, place, contour);
  }
}

void krCutConverter::AddTail(const CIntersectionPoint& point, const Place& place, CContour& contour) {
  // Has to be read before the point is added, as the contour isn't empty afterwards.
  const bool startsContour = contour.IsEmpty();
  contour.AddTail(point);
  if (contacts_ && place.position)
    contacts_->RegisterContact(contour.points.back(), *place.position, startsContour);
}

}  // namespace RotConfSpace
