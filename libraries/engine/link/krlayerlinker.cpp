#include "engine/link/krlayerlinker.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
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

void RemoveEmptyContours(TPCuts& cuts) {
  for (pass& p : cuts.GetPassList()) {
    for (slice& s : p.GetSliceList()) {
      std::erase_if(s.GetContList(), [](const auto& contour) { return contour->IsEmpty(); });
    }
  }
}

size_t CountContours(TPCuts& cuts) {
  size_t count = 0;
  for (pass& p : cuts.GetPassList()) {
    for (slice& s : p.GetSliceList()) count += s.GetContList().size();
  }
  return count;
}

// Where there is no room above the end of a lead, the tool may go back as far as the cut.
CContour AddLeadOut(const CContour& cut, const krLayerLinker::Contour& lead) {
  CContour whole = cut;
  if (lead.IsSet()) whole.points.insert(whole.points.end(), lead->points.begin() + 1, lead->points.end());
  return whole;
}

// What to add to a tool's axis to lean it: nothing, then a little and more to all sides.
std::vector<Point> GetLeans(const Point& axis) {
  constexpr int kSides = 16;
  const Point side = cadcam::GetPerpendicular(axis), other = axis.Cross(side);
  std::vector<Point> leans{Point()};
  for (const double degrees : {10, 20}) {
    const double slope = std::tan(degrees * mathdef::kDegToRad);
    for (int i = 0; i < kSides; ++i) {
      const double angle = 2 * mathdef::kPi * i / kSides;
      leans.push_back((side * std::cos(angle) + other * std::sin(angle)) * slope);
    }
  }
  return leans;
}

}  // namespace

krLayerLinker::krLayerLinker(const kr5axParams& params, double toolDiameter, krLinkCollisionUtils& collisions)
    : params_(params), toolDiameter_(toolDiameter), collisions_(collisions) {}

void krLayerLinker::AddRealLinks(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress) {
  RemoveEmptyContours(cuts);
  const size_t count = CountContours(cuts);
  PrepareStock(cuts);
  cutsDone_ = 0;
  Contour previous;
  slice* lastSlice = nullptr;
  for (pass& cutsPass : cuts.GetPassList()) {
    bool startsPass = true;
    for (slice& cutsSlice : cutsPass.GetSliceList()) {
      ContourList& contours = cutsSlice.GetContList();
      bool startsSlice = true;
      for (auto contour = contours.begin(); contour != contours.end(); ++contour) {
        progress.SetFraction(static_cast<double>(cutsDone_) / static_cast<double>(count));
        const Contours links =
            previous ? BuildLink(*previous, **contour,
                                 GetLinkConnectionAreaType(*previous, **contour, startsSlice, startsPass))
                     : BuildFirstEntry(**contour);
        contours.insert(contour, links.begin(), links.end());
        previous = *contour;
        ++cutsDone_;
        lastSlice = &cutsSlice;
        startsSlice = startsPass = false;
      }
    }
  }
  if (!previous) return;
  for (const Contour& link : BuildLastExit(*previous)) lastSlice->GetContList().push_back(link);
  progress.SetFraction(1);
}

krLayerLinker::Area krLayerLinker::GetLinkConnectionAreaType(const CContour&, const CContour&,
                                                             bool startsSlice, bool startsPass) const {
  return startsPass ? Area::Passes : startsSlice ? Area::Slices : Area::AlongCut;
}

CIntersectionPoint krLayerLinker::ConvertToJob(const CIntersectionPoint& point) const {
  CContour single;
  single.AddTail(point);
  return ConvertToJob(single)->points.front();
}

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

// Cuts do without a lead that would touch.
krLayerLinker::Contour krLayerLinker::BuildFreeLead(const CContour& cut, bool isLeadIn,
                                                    const krLeadController& controller) {
  const Contour lead = BuildLead(cut, isLeadIn, controller);
  return lead.IsSet() && collisions_.IsCollide(*lead) ? Contour() : lead;
}

krLayerLinker::Contours krLayerLinker::BuildLink(const CContour& from, const CContour& to, Area area) {
  const CIntersectionPoint end = ConvertToJob(from.points.back()), start = ConvertToJob(to.points.front());
  const double gap = Distance(end.position, start.position);
  if (gap <= 1e-9 && GetTurnCount(end, start) == 1) return {};
  const krMoveHandling& moves = ChooseMoveHandling(gap, area);
  const krLeadInOutController& leads = moves.GetMoveLeadController();
  const Contour leadOut = BuildFreeLead(from, false, leads.GetLeadOutController());
  const Contour leadIn = BuildFreeLead(to, true, leads.GetLeadInController());
  Contours links = BuildLinkWithoutLeads(AddLeadOut(from, leadOut), leadIn.IsSet() ? *leadIn : to, moves);
  if (leadOut.IsSet()) links.insert(links.begin(), leadOut);
  if (leadIn.IsSet()) links.push_back(leadIn);
  return links;
}

krLayerLinker::Contours krLayerLinker::BuildLinkWithoutLeads(const CContour& from, const CContour& to,
                                                             const krMoveHandling& moves) {
  switch (moves.GetAction()) {
    case krMoveHandling::Action::ActionGapDirect:
    case krMoveHandling::Action::ActionGapBlendSpline: {
      if (!MayStayDown(from, to)) break;
      const bool isBlended = moves.GetAction() == krMoveHandling::Action::ActionGapBlendSpline;
      const Contour link = isBlended ? BuildBlendSplineLink(from, to) : BuildDirectLink(from, to);
      if (collisions_.IsCollide(*link)) break;
      MakeContourALink(*link, krTPLink::Connection);
      return {link};
    }
    case krMoveHandling::Action::ActionGapRapidPlane:
      break;
    default:
      throw krTpengineEx(
          0, L"This calculation links cuts directly, by blend splines or over the rapid plane only");
  }
  return BuildRetractLink(from, to, moves.GetMoveLeadController().GetLeadInController());
}

krLayerLinker::Contours krLayerLinker::BuildFirstEntry(const CContour& to) {
  const krLinkParams& links = params_.GetLinkParams();
  const krFirstEntry& entry = links.GetFirstEntry();
  const Contour leadIn = BuildFreeLead(to, true, entry.GetLeadController());
  const CContour& first = leadIn.IsSet() ? *leadIn : to;
  Contours way;
  const auto approach = [&](double limit) {
    way = BuildApproachPart(first, entry.GetLeadController(), {limit});
  };
  using Type = krFirstEntry::Type;
  if (entry.GetType() == Type::FromRapidPlane || entry.GetUseHomePositionFlg()) {
    const Ascent down = BuildApproach(first, first.points.front(), entry.GetLeadController());
    const std::vector<CIntersectionPoint> places = GetWayDown(down, entry.GetUseHomePositionFlg());
    way = down.parts;
    if (places.size() > 1) way.insert(way.begin(), ReportCollisions(BuildWay(places)));
  } else if (entry.GetType() == Type::UseRapidDistance) {
    approach(GetMaterialHeight(first.points.front()) + links.GetRetractPlaneIncremental());
  } else if (entry.GetType() == Type::UseFeedDistance) {
    approach(GetMaterialHeight(first.points.front()) + links.GetApproachFeedPlaneIncremental());
  } else if (entry.GetType() != Type::Direct) {
    throw krTpengineEx(0, L"This calculation doesn't begin at an incremental rapid plane");
  }
  if (leadIn.IsSet()) way.push_back(leadIn);
  return way;
}

krLayerLinker::Contours krLayerLinker::BuildLastExit(const CContour& from) {
  const krLinkParams& links = params_.GetLinkParams();
  const krLastExit& exit = links.GetLastExit();
  const Contour leadOut = BuildFreeLead(from, false, exit.GetLeadController());
  const CContour last = AddLeadOut(from, leadOut);
  Contours way;
  if (leadOut.IsSet()) way.push_back(leadOut);
  using Type = krLastExit::Type;
  if (exit.GetType() == Type::BackToRapidPlane || exit.GetUseHomePositionFlg()) {
    const Ascent up = BuildRetract(last);
    std::vector<CIntersectionPoint> places = GetWayDown(up, exit.GetUseHomePositionFlg());
    std::ranges::reverse(places);
    way.insert(way.end(), up.parts.begin(), up.parts.end());
    if (places.size() > 1) way.push_back(ReportCollisions(BuildWay(places)));
  } else if (exit.GetType() == Type::UseRapidDistance) {
    way.push_back(BuildRetractPart(last, {links.GetRetractPlaneIncremental()}));
  } else if (exit.GetType() == Type::UseFeedDistance) {
    way.push_back(BuildRetractPart(last, {links.GetRetractFeedPlaneIncremental()}));
  } else if (exit.GetType() != Type::Direct) {
    throw krTpengineEx(0,
                       L"This calculation ends at the rapid plane, a distance above the last cut or on it");
  }
  return way;
}

std::vector<CIntersectionPoint> krLayerLinker::GetWayDown(const Ascent& ascent, bool startsAtHome) const {
  std::vector<CIntersectionPoint> places;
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

// In rapid motion.
krLayerLinker::Contour krLayerLinker::BuildWay(const std::vector<CIntersectionPoint>& places) const {
  CContour way;
  for (const CIntersectionPoint& place : places)
    way.AddTail(MakePoint(place, params_.GetRapidFeedrate(), true));
  const Contour link = ConvertToJob(way);
  MakeContourALink(*link, krTPLink::Connection);
  return link;
}

const krLeadParams& krLayerLinker::GetLeadParams(const krLeadController& controller, bool isLeadIn) const {
  const krLinkParams& links = params_.GetLinkParams();
  if (!controller.GetUseDefaultLeadParams()) return controller.GetLeadParams();
  return isLeadIn ? links.GetLeadInDefaultParams() : links.GetLeadOutDefaultParams();
}

CIntersectionPoint krLayerLinker::MakePoint(const CIntersectionPoint& place, double feedRate,
                                            bool isRapid) const {
  CIntersectionPoint point = place;
  point.feedRatePercent =
      params_.GetFeedRate() <= 1e-12 ? 0 : static_cast<float>(feedRate * 100 / params_.GetFeedRate());
  point.markFlag = isRapid;
  return point;
}

// Along the tool's axis, which is straight in the job's coordinates only.
krLayerLinker::Contour krLayerLinker::FinishVerticalWay(const CContour& way, uint32_t type) const {
  const Contour link = misc::MakeAutoPointer<CContour>();
  for (const CIntersectionPoint& point : way.points) link->AddTail(ConvertToJob(point));
  link->isConverted = true;
  MakeContourALink(*link, type);
  return link;
}

// Ways up and down and those from home and back can't be avoided: the host learns which of them touch.
krLayerLinker::Contour krLayerLinker::ReportCollisions(const Contour& contour) {
  if (collisions_.IsCollide(*contour)) {
    for (CIntersectionPoint& point : contour->points) point.isColliding = true;
  }
  return contour;
}

// Into as many moves a turn is split: how machines turn the tool on a long one can't be foreseen.
int krLayerLinker::GetTurnCount(const CIntersectionPoint& from, const CIntersectionPoint& to) const {
  const double angle = mathdef::SafeAcos(from.toolAxis.Dot(to.toolAxis), 1e-10) * mathdef::kRadToDeg;
  const double most = params_.GetMaxAngleChange();
  return most > 0 ? std::max(1, static_cast<int>(std::ceil(angle / most - 1e-6))) : 1;
}

krLayerLinker::Contour krLayerLinker::BuildDirectLink(const CContour& from, const CContour& to) const {
  const CIntersectionPoint &start = from.points.back(), end = MoveNear(to.points.front(), start);
  CContour link;
  link.AddTail(start);
  const int count = GetTurnCount(start, end);
  for (int i = 1; i < count; ++i) {
    const double share = static_cast<double>(i) / count;
    CIntersectionPoint point = end;
    point.position = start.position + (end.position - start.position) * share;
    point.toolAxis = point.normal =
        CIntersectionPoint::Vector(mathdef::TurnTowards(Point(start.toolAxis), Point(end.toolAxis), share));
    link.AddTail(point);
  }
  link.AddTail(end);
  return ConvertToJob(link);
}

CIntersectionPoint krLayerLinker::GoUp(const CIntersectionPoint& place, double height,
                                       const Rise& rise) const {
  CIntersectionPoint point = Lift(place, height);
  if (rise.lean != Point()) {
    const Point axis = Point(point.toolAxis) + rise.lean * height;
    point.toolAxis = point.normal = CIntersectionPoint::Vector(axis.Normalized());
  }
  return point;
}

// Feeds out of the material, then goes up in rapid motion.
krLayerLinker::Contour krLayerLinker::BuildRetractPart(const CContour& from, const Rise& rise) {
  const CIntersectionPoint& end = from.points.back();
  const double height = std::min(GetClearanceHeight(end), rise.limit);
  const double lowest = params_.GetLinkParams().GetRetractFeedPlaneIncremental();
  // A tool that leans over may touch what stands beside the cut.
  const double feedHeight = std::min(height, rise.lean == Point() ? GetUncutHeight(end, cutsDone_, lowest)
                                                                  : std::max(GetMaterialHeight(end), lowest));
  CContour way;
  way.AddTail(MakePoint(end, params_.GetRetractFeedRate(), false));
  way.AddTail(MakePoint(GoUp(end, feedHeight, rise), params_.GetRetractFeedRate(), false));
  way.AddTail(MakePoint(GoUp(end, height, rise), params_.GetRapidFeedrate(), true));
  return ReportCollisions(FinishVerticalWay(way, krTPLink::Retract));
}

// Comes down in rapid motion to a little above the material, then feeds in, along a ramp if the job asks for
// it.
krLayerLinker::Contours krLayerLinker::BuildApproachPart(const CContour& to, const krLeadController& lead,
                                                         const Rise& rise) {
  const CIntersectionPoint& start = to.points.front();
  const double height = std::min(GetClearanceHeight(start), rise.limit);
  const double safety = params_.GetLinkParams().GetApproachFeedPlaneIncremental();
  double feedHeight = std::min(height, GetMaterialHeight(start) + safety);
  const double standing = GetStandingHeight([&](double above) { return GoUp(start, above, rise); }, cutsDone_,
                                            feedHeight, height);
  if (standing > feedHeight) feedHeight = std::min(height, standing + safety);
  CContour way;
  way.AddTail(MakePoint(GoUp(start, height, rise), params_.GetRapidFeedrate(), true));
  way.AddTail(MakePoint(GoUp(start, feedHeight, rise), params_.GetRapidFeedrate(), true));
  std::vector<CIntersectionPoint> stretch;
  if (lead.GetIsUsed() && IsRampAllowed(to)) stretch = GetRampStretch(to);
  if (stretch.size() < 2) {
    way.AddTail(MakePoint(start, params_.GetPlungeFeedRate(), false));
    return {ReportCollisions(FinishVerticalWay(way, krTPLink::Approach))};
  }
  const double rampHeight = std::min(height, GetMaterialHeight(start) + 2 * params_.GetCutTolerance());
  way.AddTail(MakePoint(GoUp(start, rampHeight, rise), params_.GetPlungeFeedRate(), false));
  const double angle = GetLeadParams(lead, true).GetAngle();
  const Contour ramp = misc::MakeAutoPointer<CContour>(BuildRamp(stretch, angle > 0 ? angle : 2, rampHeight));
  MakeContourALink(*ramp, krTPLink::Approach);
  return {ReportCollisions(FinishVerticalWay(way, krTPLink::Approach)), ReportCollisions(ramp)};
}

// The first stretch of a cut, at most as long as the tool is wide, in the job's coordinates.
std::vector<CIntersectionPoint> krLayerLinker::GetRampStretch(const CContour& cut) const {
  std::vector<CIntersectionPoint> stretch{ConvertToJob(cut.points.front())};
  double rest = toolDiameter_;
  const auto add = [&](const CIntersectionPoint& b) {
    const CIntersectionPoint& a = stretch.back();
    const double way = Distance(a.position, b.position);
    if (way == 0 || rest <= 0) return;
    const double share = std::min(1.0, rest / way);
    CIntersectionPoint end = b;
    end.position = a.position + (b.position - a.position) * share;
    end.toolAxis = (a.toolAxis * (1 - share) + b.toolAxis * share).Normalized();
    rest -= way * share;
    stretch.push_back(end);
  };
  for (size_t i = 1; i < cut.points.size() && rest > 0; ++i) {
    CContour step;
    step.points = {cut.points[i - 1], cut.points[i]};
    const Contour converted = ConvertToJob(step);
    for (const CIntersectionPoint& point : converted->points) add(point);
  }
  return stretch;
}

// Runs to and fro over the stretch, falling steadily, and ends on its start.
CContour krLayerLinker::BuildRamp(const std::vector<CIntersectionPoint>& stretch, double angle,
                                  double height) const {
  std::vector<double> lengths{0};  // from the start
  for (size_t i = 1; i < stretch.size(); ++i)
    lengths.push_back(lengths.back() + Distance(stretch[i - 1].position, stretch[i].position));
  CContour ramp;
  ramp.isConverted = true;
  const auto add = [&](size_t i, double above) {
    CIntersectionPoint point = MakePoint(stretch[i], params_.GetPlungeFeedRate(), false);
    point.position += Point(point.toolAxis * above);
    ramp.AddTail(point);
  };
  const double length = lengths.back();
  const double turns = std::ceil(height / (2 * length * std::tan(angle * mathdef::kDegToRad)));
  if (!(turns <= 10000)) throw krTpengineEx(0, L"A ramp this flat has no end: choose a larger ramp angle");
  const double total = 2 * length * turns;
  add(0, height);
  for (int turn = 0; turn < turns; ++turn) {
    const double done = 2 * length * turn;
    for (size_t i = 1; i < stretch.size(); ++i) add(i, height * (1 - (done + lengths[i]) / total));
    for (size_t i = stretch.size() - 1; i-- > 0;)
      add(i, height * (1 - (done + 2 * length - lengths[i]) / total));
  }
  return ramp;
}

CContour krLayerLinker::BuildSmoothConnection(const CIntersectionPoint& from, const Point& startDirection,
                                              const CIntersectionPoint& to, const Point& endDirection) const {
  const Point &a = from.position, &b = to.position;
  const double gap = Distance(a, b);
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

// Where the tool can't go up from the end of a cut, it goes back along the cut until it can.
krLayerLinker::Ascent krLayerLinker::BuildRetract(const CContour& from) {
  const auto goUp = [&](const CContour& cut) {
    return FindFreeAscent(cut.points.back(),
                          [&](const Rise& rise) { return Contours{BuildRetractPart(cut, rise)}; });
  };
  const Ascent straight = goUp(from);
  if (!IsColliding(straight)) return straight;
  CContour rest = from;
  double way = 0, next = toolDiameter_;
  while (rest.points.size() > 1) {
    const Point left = ConvertToJob(rest.points.back()).position;
    rest.points.pop_back();
    way += Distance(left, ConvertToJob(rest.points.back()).position);
    if (way < next && rest.points.size() > 1) continue;
    next = 2 * way;
    Ascent ascent = goUp(rest);
    if (IsColliding(ascent)) continue;
    ascent.parts.insert(ascent.parts.begin(), BuildWayBack(from, rest.points.size() - 1));
    return ascent;
  }
  return straight;
}

// From the end of a cut to an earlier point.
krLayerLinker::Contour krLayerLinker::BuildWayBack(const CContour& cut, size_t last) {
  CContour way;
  for (size_t i = cut.points.size(); i-- > last;)
    way.AddTail(MakePoint(cut.points[i], params_.GetRetractFeedRate(), false));
  const Contour link = ConvertToJob(way);
  MakeContourALink(*link, krTPLink::Retract);
  return ReportCollisions(link);
}

bool krLayerLinker::IsColliding(const Ascent& ascent) {
  return ascent.parts.front()->points.front().isColliding;
}

krLayerLinker::Ascent krLayerLinker::BuildApproach(const CContour& to, const CIntersectionPoint& start,
                                                   const krLeadController& lead) {
  return FindFreeAscent(start, [&](const Rise& rise) { return BuildApproachPart(to, lead, rise); });
}

// Along the tool's axis. Where that touches, the tool may leave its axis above the material and turn
// outwards. If it has no room for that either, it leans to a side while it goes up.
krLayerLinker::Ascent krLayerLinker::FindFreeAscent(const CIntersectionPoint& place,
                                                    const std::function<Contours(const Rise&)>& buildParts) {
  const double height = GetClearanceHeight(place);
  const Ascent straight{buildParts({}), {Lift(place, height)}};
  if (!IsColliding(straight)) return straight;

  // As if the tool stood upright on the cut: a leaning one may have room low down only.
  const double material = GetMaterialHeight({place.position, place.toolAxis});
  const double lowest =
      std::max(toolDiameter_, material + params_.GetLinkParams().GetApproachFeedPlaneIncremental());
  const double wanted = params_.GetLinkParams().GetAirMoveSafetyDistance();
  for (const Point& lean : GetLeans(Point(place.toolAxis))) {
    Ascent best;
    double mostRoom = -1;
    for (Rise rise{lowest, lean * (1 / lowest)}; rise.limit < height && mostRoom < wanted;
         rise.limit += toolDiameter_) {
      const std::vector<CIntersectionPoint> way = GetWayOut(GoUp(place, rise.limit, rise));
      if (way.empty()) return straight;
      const Contours parts = buildParts(rise);
      if (parts.front()->points.front().isColliding) break;  // higher ones do, too
      const double room = GetRoom(*BuildWay(way), wanted);
      if (room <= mostRoom) continue;
      best = {parts, way};
      mostRoom = room;
    }
    if (mostRoom >= 0) return best;
  }
  return straight;
}

// The distance that the tool keeps on its way, roughly and at most the wanted one; negative if it touches.
double krLayerLinker::GetRoom(const CContour& way, double wanted) {
  if (collisions_.IsCollide(way)) return -1;
  for (double room = wanted; room > 0.05 * wanted; room /= 2) {
    if (!collisions_.IsCollide(way, room)) return room;
  }
  return 0;
}

// From one ascent to the other. Where a large holder touches the part at clearance height, the tool goes
// farther out.
krLayerLinker::Contour krLayerLinker::BuildWayAcross(const Ascent& up, const Ascent& down) {
  Contour lowest;
  for (double farther = 0; farther < 32 * toolDiameter_; farther = 2 * farther + toolDiameter_) {
    std::vector<CIntersectionPoint> places = up.places;
    const CIntersectionPoint from = Lift(up.places.back(), farther), to = Lift(down.places.back(), farther);
    if (farther > 0) places.push_back(from);
    const std::vector<CIntersectionPoint> around = GetWay(from, to);
    places.insert(places.end(), around.begin(), around.end());
    if (farther > 0) places.push_back(to);
    places.insert(places.end(), down.places.rbegin(), down.places.rend());
    const Contour way = BuildWay(places);
    if (!collisions_.IsCollide(*way)) return way;
    if (!lowest.IsSet()) lowest = way;
  }
  return ReportCollisions(lowest);
}

krLayerLinker::Contours krLayerLinker::BuildRetractLink(const CContour& from, const CContour& to,
                                                        const krLeadController& lead) {
  const Ascent up = BuildRetract(from),
               down = BuildApproach(to, MoveNear(to.points.front(), from.points.back()), lead);
  const Contour connection = BuildWayAcross(up, down);
  connection->SetAttribute<32>(true);  // hosts find the ways to an approach by it
  Contours links = up.parts;
  links.push_back(connection);
  links.insert(links.end(), down.parts.begin(), down.parts.end());
  return links;
}
