/*
 * Builds the moves between cuts, into the first and out of the last. AddRealLinks makes the links
 * of each gap and puts them in front of the cut they lead to. For a gap, BuildLink finds leads
 * that don't touch, then tries a short link between their outer ends, and retracts where that
 * fails or isn't wanted. Entry and exit likewise fall back from a short way to one from or to
 * clearance height. Derived classes supply the stock, the leads and the coordinates.
 */
#include "engine/link/krlayerlinker.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "params/krfirstentry.h"
#include "params/krgapsalongcut.h"
#include "params/krlastexit.h"
#include "params/krleadcontroller.h"
#include "params/krleadinoutcontroller.h"
#include "params/krleadparams.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkbetweenregions.h"
#include "params/krlinkbetweenslices.h"
#include "params/krlinkparams.h"
#include "params/krmovehandling.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krtpengineex.h"

namespace {

using cadcam::krTPLink;
using Point = CIntersectionPoint::Point;

// The code below takes the first and last points of contours without asking whether there are any.
void RemoveEmptyContours(TPCuts& cuts) {
  for (pass& p : cuts.GetPassList()) {
    for (slice& s : p.GetSliceList()) {
      std::erase_if(s.GetContList(), [](const auto& contour) { return contour->IsEmpty(); });
    }
  }
}

// How far a layer stands out between two cuts that lie on an arc of it. Tools that lean must go up farther:
// up to 60 degrees twice as far is enough.
double GetBulge(const CContour& from, const CContour& to) {
  // For a chord c and normals an angle w apart, the arc stands out by c * tan(w / 4) / 2: with 10
  // and 60 degrees that is 1.34, doubled to 2.68.
  const CIntersectionPoint &end = from.points.back(), &start = to.points.front();
  const double sagitta = Distance(end.position, start.position) *
                         std::tan(mathdef::GetAngle3d(Point(end.normal), Point(start.normal)) / 4) / 2;
  return 2 * sagitta;
}

// Where there is no room above the outer end of a lead, the tool may go up or come down along the cut.
CContour AddLead(const CContour& cut, const krLayerLinker::Contour& lead, bool isLeadIn) {
  if (!lead.IsSet()) return cut;
  CContour whole = isLeadIn ? *lead : cut;
  const CContour& rest = isLeadIn ? cut : *lead;
  // Where lead and cut meet, both have the point, so the second part goes in without its first.
  whole.points.insert(whole.points.end(), rest.points.begin() + 1, rest.points.end());
  return whole;
}

// The other way is built at need and wins if it is free; if both touch, the first stays.
void ReplaceIfColliding(krLayerLinker::Contours& way,
                        const std::function<krLayerLinker::Contours()>& buildOther) {
  if (!krLayerLinker::IsAnyColliding(way)) return;
  krLayerLinker::Contours other = buildOther();
  if (!krLayerLinker::IsAnyColliding(other)) way = std::move(other);
}

}  // namespace

// Gaps are collected first and filled in parallel, and links go into the lists once all are built,
// so that no task sees a list change. Gap i lies before cut i, so i is also the number of cuts
// made before it; empty contours must be gone before PrepareStock for that count to agree.
void krLayerLinker::AddRealLinks(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress) {
  progress_ = &progress;
  RemoveEmptyContours(cuts);
  PrepareStock(cuts);
  // A place in front of a contour; the first one is reached from outside.
  struct Gap {
    ContourList& contours;
    // Must stay valid while links are put in before it and before its neighbours.
    ContourList::iterator to;
    Contour from;
    Area area;
    Contours links{};
  };
  std::vector<Gap> gaps;
  Contour previous;
  for (pass& cutsPass : cuts.GetPassList()) {
    bool startsPass = true;
    for (slice& cutsSlice : cutsPass.GetSliceList()) {
      ContourList& contours = cutsSlice.GetContList();
      bool startsSlice = true;
      for (auto contour = contours.begin(); contour != contours.end(); ++contour) {
        const Area area = previous ? GetLinkConnectionAreaType(*previous, **contour, startsSlice, startsPass)
                                   : Area::Passes;
        gaps.push_back({contours, contour, previous, area});
        previous = *contour;
        startsSlice = startsPass = false;
      }
    }
  }
  if (gaps.empty()) return;
  std::atomic<size_t> done = 0;
  misc::krParallelForEach({.chunkSize = 1}, gaps, [&](Gap& gap, size_t i) {
    progress.SetFraction(static_cast<double>(++done) / static_cast<double>(gaps.size()));
    // Set in the task itself, as links built at the same time meet the stock after different
    // numbers of cuts.
    SetCutsDone(i);
    gap.links = gap.from ? BuildLink(*gap.from, **gap.to, gap.area) : BuildFirstEntry(**gap.to);
  });
  for (Gap& gap : gaps) gap.contours.insert(gap.to, gap.links.begin(), gap.links.end());
  SetCutsDone(gaps.size());
  for (const Contour& link : BuildLastExit(*previous)) gaps.back().contours.push_back(link);
  progress.SetFraction(1);
}

krLayerLinker::Area krLayerLinker::GetLinkConnectionAreaType(const CContour&, const CContour&,
                                                             bool startsSlice, bool startsPass) const {
  // The first cut of a pass also begins a slice, so passes are asked first.
  return startsPass ? Area::Passes : startsSlice ? Area::Slices : Area::AlongCut;
}

double krLayerLinker::GetGap(const CContour& from, const CContour& to) const {
  return Distance(ConvertToJob(from.points.back()).position, ConvertToJob(to.points.front()).position);
}

// The limit is worked out with the tool's diameter, and a gap just as large still counts as small.
const krMoveHandling& krLayerLinker::ChooseMoveHandling(double gap, Area area) const {
  const auto choose = [&](const auto& link) -> const krMoveHandling& {
    return gap <= link.GetGapSize().GetSyncronizedValue(toolDiameter_) ? link.GetSmallMoveHandling()
                                                                       : link.GetLargeMoveHandling();
  };
  const krLinkParams& links = params_.GetLinkParams();
  switch (area) {
    case Area::AlongCut:
      return choose(links.GetGapsAlongCut());
    case Area::Slices:
      return choose(links.GetLinkBetweenSlices());
    case Area::Passes:
      return choose(links.GetLinkBetweenPasses());
    default:
      return choose(links.GetLinkBetweenRegions());
  }
}

// Cuts do without leads that would touch.
krLayerLinker::Contour krLayerLinker::BuildFreeLead(const CContour& cut, bool isLeadIn,
                                                    const krLeadController& controller) {
  // The order of BuildLeads is the order of preference: the first lead that doesn't touch is
  // taken. The mark is set on a copy, and the lead goes back without it.
  for (const Contour& lead : BuildLeads(cut, isLeadIn, controller)) {
    // Only where the cut is may it come as near as that.
    CContour way = *lead;
    (isLeadIn ? way.points.front() : way.points.back()).markFlag = true;
    if (!collisions_.IsCollide(way)) return lead;
  }
  return {};
}

krLayerLinker::Contours krLayerLinker::BuildLink(const CContour& from, const CContour& to, Area area) {
  const CIntersectionPoint end = ConvertToJob(from.points.back()), start = ConvertToJob(to.points.front());
  // Cuts that meet need no link, unless the tool has to turn there in more than one step.
  if (Distance(end.position, start.position) <= 1e-9 && GetTurnCount(end, start) == 1) return {};
  const krMoveHandling& moves = ChooseMoveHandling(GetGap(from, to), area);
  const krLeadInOutController& leads = moves.GetMoveLeadController();
  const Contour leadOut = BuildFreeLead(from, false, leads.GetLeadOutController());
  const Contour leadIn = BuildFreeLead(to, true, leads.GetLeadInController());
  // The link is planned between cuts lengthened by their leads, while the gap above was measured
  // without them. The leads are then put round it in order of travel.
  Contours links = BuildLinkWithoutLeads(AddLead(from, leadOut, false), AddLead(to, leadIn, true), moves);
  if (leadOut.IsSet()) links.insert(links.begin(), leadOut);
  if (leadIn.IsSet()) links.push_back(leadIn);
  return links;
}

krLayerLinker::Contour krLayerLinker::BuildShortLink(const CContour& from, const CContour& to,
                                                     bool isBlended) {
  // The second try is direct even for a blend, and goes up by twice the cut tolerance plus the
  // bulge: with 0.01 and a bulge of 2.68, by 2.70. If that touches too, or the body would be in
  // stock, an unset contour tells the caller to retract.
  Contour link = isBlended ? BuildBlendSplineLink(from, to) : BuildDirectLink(from, to, 0);
  if (collisions_.IsCollide(*link)) {
    // The edges of facets stand a little out of a layer, and one that goes round the part bulges between the
    // cuts.
    link = BuildDirectLink(from, to, 2 * params_.GetCutTolerance() + GetBulge(from, to));
    if (collisions_.IsCollide(*link)) return {};
  }
  if (IsBodyInStock({link})) return {};
  MakeContourALink(*link, krTPLink::Connection);
  return link;
}

krLayerLinker::Contours krLayerLinker::BuildLinkWithoutLeads(const CContour& from, const CContour& to,
                                                             const krMoveHandling& moves) {
  switch (moves.GetAction()) {
    case krMoveHandling::Action::ActionGapDirect:
    case krMoveHandling::Action::ActionGapBlendSpline: {
      // The link ends above the next cut's start by the drop, and a feed move goes down from
      // there. It is direct even if a spline was chosen.
      if (const double drop = GetDrop(from, to); drop > 0) {
        CContour above;
        above.AddTail(Lift(to.points.front(), drop));
        const Contour link = BuildShortLink(from, above, false),
                      down = BuildFeedWay({above.points.front(), to.points.front()}, true);
        if (!link.IsSet() || collisions_.IsCollide(*down)) break;
        return {link, down};
      }
      if (!MayStayDown(from, to)) break;
      const Contour link =
          BuildShortLink(from, to, moves.GetAction() == krMoveHandling::Action::ActionGapBlendSpline);
      if (!link.IsSet()) break;
      // A sharp turn is kept if going up instead would touch or bring the body into stock.
      if (IsTooSharp(*link)) {
        Contours detour = BuildRetractLink(from, to, moves.GetMoveLeadController().GetLeadInController());
        if (!IsAnyColliding(detour) && !IsBodyInStock(detour)) return detour;
      }
      return {link};
    }
    case krMoveHandling::Action::ActionGapRapidPlane:
      break;
    default:
      throw krTpengineEx(
          0, L"This calculation links cuts directly, by blend splines or over the rapid plane only");
  }
  // Each break above ends here. No other way is left to try, so this one is returned even where it
  // collides.
  return BuildRetractLink(from, to, moves.GetMoveLeadController().GetLeadInController());
}

// Where a short entry would touch, the tool comes all the way from clearance height, if that is free.
krLayerLinker::Contours krLayerLinker::BuildFirstEntry(const CContour& to) {
  const krLinkParams& links = params_.GetLinkParams();
  const krFirstEntry& entry = links.GetFirstEntry();
  const Contour leadIn = BuildFreeLead(to, true, entry.GetLeadController());
  const CContour first = AddLead(to, leadIn, true);
  Contours way;
  const auto approach = [&](double limit) {
    way = BuildApproachPart(first, entry.GetLeadController(), {limit});
  };
  // The descent is built first, as the way to it must end at its top, and that way is then put in
  // front. A single place is no move.
  const auto comeAllTheWay = [&] {
    const Ascent down = BuildApproach(first, first.points.front(), entry.GetLeadController());
    const std::vector<CIntersectionPoint> places = GetWayDown(down, entry.GetUseHomePositionFlg());
    Contours whole = down.parts;
    if (places.size() > 1) whole.insert(whole.begin(), ReportCollisions(BuildWay(places)));
    return whole;
  };
  using Type = krFirstEntry::Type;
  if (entry.GetType() == Type::FromRapidPlane || entry.GetUseHomePositionFlg()) {
    way = comeAllTheWay();
  } else {
    // The height counts from the top of the material round the cut: with material up to 5 and an
    // increment of 2, the limit is 7. A direct entry leaves the way empty.
    if (entry.GetType() == Type::UseRapidDistance)
      approach(GetMaterialHeight(first.points.front()) + links.GetRetractPlaneIncremental());
    else if (entry.GetType() == Type::UseFeedDistance)
      approach(GetMaterialHeight(first.points.front()) + links.GetApproachFeedPlaneIncremental());
    else if (entry.GetType() != Type::Direct)
      throw krTpengineEx(0, L"This calculation doesn't begin at an incremental rapid plane");
    ReplaceIfColliding(way, comeAllTheWay);
  }
  if (leadIn.IsSet()) way.push_back(leadIn);
  return way;
}

krLayerLinker::Contours krLayerLinker::BuildLastExit(const CContour& from) {
  const krLinkParams& links = params_.GetLinkParams();
  const krLastExit& exit = links.GetLastExit();
  const Contour leadOut = BuildFreeLead(from, false, exit.GetLeadController());
  const CContour last = AddLead(from, leadOut, false);
  const auto goAllTheWay = [&] {
    const Ascent up = BuildRetract(last);
    std::vector<CIntersectionPoint> places = GetWayDown(up, exit.GetUseHomePositionFlg());
    // GetWayDown lists places from the top downwards, and the exit goes the other way.
    std::ranges::reverse(places);
    Contours whole = up.parts;
    if (places.size() > 1) whole.push_back(ReportCollisions(BuildWay(places)));
    return whole;
  };
  Contours way;
  using Type = krLastExit::Type;
  if (exit.GetType() == Type::BackToRapidPlane || exit.GetUseHomePositionFlg()) {
    way = goAllTheWay();
  } else {
    if (exit.GetType() == Type::UseRapidDistance)
      way = {BuildRetractPart(last, {links.GetRetractPlaneIncremental()})};
    else if (exit.GetType() == Type::UseFeedDistance)
      way = {BuildRetractPart(last, {links.GetRetractFeedPlaneIncremental()})};
    else if (exit.GetType() != Type::Direct)
      throw krTpengineEx(0,
                         L"This calculation ends at the rapid plane, a distance above the last cut or on it");
    ReplaceIfColliding(way, goAllTheWay);
  }
  if (leadOut.IsSet()) way.insert(way.begin(), leadOut);
  return way;
}

std::vector<CIntersectionPoint> krLayerLinker::GetWayDown(const Ascent& ascent, bool startsAtHome) const {
  std::vector<CIntersectionPoint> places;
  // From home the tool first retracts to the clearance body's surface if it is inside, then goes
  // round. GetWay leaves out both of its ends: one is in the list already, the other is the last
  // of the ascent's places, which follow in reverse.
  if (startsAtHome) {
    const CIntersectionPoint& end = ascent.places.back();
    places.push_back(ConvertFromJob(params_.GetLinkParams().GetHomePosition(), end));
    const double height = GetClearanceHeight(places.front());
    if (height > 0) places.push_back(Lift(places.front(), height));
    const std::vector<CIntersectionPoint> way = GetWay(places.back(), end);
    places.insert(places.end(), way.begin(), way.end());
  }
  places.insert(places.end(), ascent.places.rbegin(), ascent.places.rend());
  return places;
}

krLayerLinker::Contour krLayerLinker::BuildDirectLink(const CContour& from, const CContour& to,
                                                      double height) const {
  const CIntersectionPoint &first = from.points.back(), last = MoveNear(to.points.front(), first);
  const CIntersectionPoint start = height > 0 ? Lift(first, height) : first,
                           end = height > 0 ? Lift(last, height) : last;
  CContour link;
  if (height > 0) link.AddTail(first);
  link.AddTail(start);
  // A ball's centre goes straight while the tool turns, as it does on cuts. On a lifted way the tip does: the
  // ball goes over what lies between.
  const double pivotHeight = height > 0 ? 0 : toolDiameter_ / 2;
  // With a diameter of 10 the pivot is 5 above the tip along the tool axis. Where it is the same
  // at both ends, the ball's centre rests and the tip swings round it.
  const auto getPivot = [&](const CIntersectionPoint& point) {
    return point.position + Point(point.toolAxis) * pivotHeight;
  };
  const Point pivot = getPivot(start), way = getPivot(end) - pivot;
  const int count = GetTurnCount(start, end);
  for (int i = 1; i < count; ++i) {
    const double share = static_cast<double>(i) / count;
    const Point axis = mathdef::TurnTowards(Point(start.toolAxis), Point(end.toolAxis), share);
    CIntersectionPoint point = end;
    point.position = pivot + way * share - axis * pivotHeight;
    point.toolAxis = point.normal = CIntersectionPoint::Vector(axis);
    link.AddTail(point);
  }
  link.AddTail(end);
  if (height > 0) link.AddTail(last);
  return ConvertToJob(link);
}

// A cubic Hermite curve that starts at one point and ends at the other, along the given
// directions. These are directions of travel and must have length 1, as the step count takes
// tangents to be as long as the gap.
CContour krLayerLinker::BuildSmoothConnection(const CIntersectionPoint& from, const Point& startDirection,
                                              const CIntersectionPoint& to, const Point& endDirection) const {
  const Point &a = from.position, &b = to.position;
  const double gap = Distance(a, b);
  // With a gap of 10 and a tolerance of 0.01, the root of 1500 gives 39 steps. The turn of the
  // tool may ask for more, even beyond 1000.
  const Point da = startDirection * gap, db = endDirection * gap;
  // The second derivative is 12 gaps at most, a chord leaves the curve by an eighth of that times its step
  // squared.
  const int steps = std::max(
      std::clamp(static_cast<int>(std::ceil(std::sqrt(1.5 * gap / params_.GetCutTolerance()))), 4, 1000),
      GetTurnCount(from, to));
  CContour link;
  for (int i = 0; i <= steps; ++i) {
    const double t = static_cast<double>(i) / steps, s = 1 - t;
    CIntersectionPoint point = from;
    point.position =
        a * (s * s * (1 + 2 * t)) + da * (t * s * s) + b * (t * t * (1 + 2 * s)) - db * (t * t * s);
    point.toolAxis = point.normal =
        CIntersectionPoint::Vector(mathdef::TurnTowards(Point(from.toolAxis), Point(to.toolAxis), t));
    link.AddTail(point);
  }
  return link;
}

krLayerLinker::Contours krLayerLinker::BuildRetractLink(const CContour& from, const CContour& to,
                                                        const krLeadController& lead) {
  // Both ends must be known before the way across can be built. The parts then follow in order of
  // travel; those of the approach already run downwards.
  const Ascent up = BuildRetract(from),
               down = BuildApproach(to, MoveNear(to.points.front(), from.points.back()), lead);
  const Contour connection = BuildWayAcross(up, down);
  connection->SetAttribute<32>(true);  // hosts find the ways to an approach by it
  Contours links = up.parts;
  links.push_back(connection);
  links.insert(links.end(), down.parts.begin(), down.parts.end());
  return links;
}
