/*
 * Builds the moves by which a tool leaves a cut or comes down to one, described as heights above a
 * place on the cut. Both builders first settle up to which height feed is needed: they ask the
 * subclass about material and stock, then raise the answer for leaning tools and for walls.
 * AddMoves turns spans of height into points, which are converted to the job's coordinates, marked
 * as a link and tested. A collision only sets flags; the way is returned all the same. Stock is
 * judged by the calling thread's count of cuts done, so SetCutsDone must run on that thread
 * beforehand.
 */
#include "engine/link/krverticalways.h"

#include <algorithm>
#include <cmath>

#include "engine/link/ramp.h"
#include "mathdef/krangles.h"
#include "params/krleadcontroller.h"
#include "params/krleadparams.h"
#include "params/krlinkparams.h"

using cadcam::krTPLink;
using Point = CIntersectionPoint::Point;

namespace {

void MarkAsColliding(CContour& way) {
  for (CIntersectionPoint& point : way.points) point.isColliding = true;
}

}  // namespace

// Looking at the first point is enough because MarkAsColliding flags all points of a part. No part
// may be empty.
bool krVerticalWays::IsAnyColliding(const Contours& parts) {
  return std::ranges::any_of(parts, [](const Contour& part) { return part->points.front().isColliding; });
}

// Subclasses convert whole contours only, so the point travels as a contour of one, and the result
// must hold at least one point.
CIntersectionPoint krVerticalWays::ConvertToJob(const CIntersectionPoint& point) const {
  CContour single;
  single.AddTail(point);
  return ConvertToJob(single)->points.front();
}

const krLeadParams& krVerticalWays::GetLeadParams(const krLeadController& controller, bool isLeadIn) const {
  const krLinkParams& links = params_.GetLinkParams();
  if (!controller.GetUseDefaultLeadParams()) return controller.GetLeadParams();
  return isLeadIn ? links.GetLeadInDefaultParams() : links.GetLeadOutDefaultParams();
}

CIntersectionPoint krVerticalWays::MakePoint(const CIntersectionPoint& place, double feedRate,
                                             bool isRapid) const {
  CIntersectionPoint point = place;
  // Feeds are kept in percent of the job's feed rate: 500 in a job at 2000 gives 25. A job rate of
  // practically zero gives 0 instead of a division by it.
  point.feedRatePercent =
      params_.GetFeedRate() <= 1e-12 ? 0 : static_cast<float>(feedRate * 100 / params_.GetFeedRate());
  point.markFlag = isRapid;
  return point;
}

int krVerticalWays::GetTurnCount(const CIntersectionPoint& from, const CIntersectionPoint& to) const {
  const double angle = mathdef::SafeAcos(from.toolAxis.Dot(to.toolAxis), 1e-10) * mathdef::kRadToDeg;
  const double most = params_.GetMaxAngleChange();
  // With at most 10 degrees a move, a turn of 25 takes 3 moves. The small deduction keeps a turn
  // of 20 at 2 when rounding makes it a hair larger. A limit of 0 or less means no splitting.
  return most > 0 ? std::max(1, static_cast<int>(std::ceil(angle / most - 1e-6))) : 1;
}

// Flags are set on the contour passed in, which is also what comes back, so callers can wrap the
// call round a way they have just finished.
krVerticalWays::Contour krVerticalWays::ReportCollisions(const Contour& contour) {
  if (collisions_.IsCollide(*contour)) MarkAsColliding(*contour);
  return contour;
}

CIntersectionPoint krVerticalWays::GoUp(const CIntersectionPoint& place, double height,
                                        const Rise& rise) const {
  CIntersectionPoint point = Lift(place, height);
  point.position += rise.drift * height;
  // The lean is added to the unit axis before normalizing. At right angles to the axis, a lean of
  // 0.01 tilts the tool by 45 degrees at height 100, which is why AddMoves can work with arc
  // tangents.
  if (rise.lean != Point()) {
    const Point axis = Point(point.toolAxis) + rise.lean * height;
    point.toolAxis = point.normal = CIntersectionPoint::Vector(axis.Normalized());
  }
  return point;
}

// Adds only what follows the starting height, so the way must already end there. The start may be
// the higher one, as on the way down, and equal heights still add a point.
void krVerticalWays::AddMoves(const CIntersectionPoint& place, const Rise& rise, double from, double to,
                              double feedRate, bool isRapid, CContour& way) const {
  const CIntersectionPoint end = GoUp(place, to, rise);
  const double lean = rise.lean.Length();
  const int count = lean > 0 ? GetTurnCount(GoUp(place, from, rise), end) : 1;
  for (int i = 1; i < count; ++i) {
    // Moves are equal in angle, not in height, to share the turn evenly. With lean 0.01 from 0 to
    // 100 in two moves, the middle point lies at about 41.4, not 50. Without lean the count is 1,
    // so the division by it isn't reached.
    const double angle =
        std::lerp(std::atan(lean * from), std::atan(lean * to), static_cast<double>(i) / count);
    way.AddTail(MakePoint(GoUp(place, std::tan(angle) / lean, rise), feedRate, isRapid));
  }
  way.AddTail(MakePoint(end, feedRate, isRapid));
}

double krVerticalWays::RaiseAboveSides(const CIntersectionPoint& place, const Rise& rise, double feedHeight,
                                       double height) const {
  if (rise.IsStraight() || feedHeight >= height) return feedHeight;
  // All or nothing: if the rest of the way can't be run rapidly, feed goes on right up to the top.
  return NeedsFeed(GoUp(place, feedHeight, rise), GoUp(place, height, rise)) ? height : feedHeight;
}

// Beside a wall the tool goes on touching what it has cut, and would leave marks in rapid motion. Ways that
// only come near to something stay as they are.
double krVerticalWays::RaisePastWalls(const CIntersectionPoint& place, const Rise& rise, double feedHeight,
                                      double height) {
  // In tolerances, of which links may lie one too deep.
  constexpr double kTouching = 2, kClear = 5;
  // Tests the whole stretch from a height to the top, going upward even when an approach asks,
  // since the tool passes the same positions either way.
  const auto isClear = [&](double from, double room) {
    CContour way;
    way.AddTail(GoUp(place, from, rise));
    AddMoves(place, rise, from, height, params_.GetRapidFeedrate(), true, way);
    return !collisions_.IsCollide(*FinishVerticalWay(way, krTPLink::Retract),
                                  room * params_.GetCutTolerance());
  };
  if (feedHeight >= height || isClear(feedHeight, kTouching)) return feedHeight;
  double touching = feedHeight, clear = height;
  // Halves the span until it is no longer than an eighth of the tool's diameter and returns its
  // clear end: a span of 16 with diameter 8 takes four tests. The top itself is taken as clear
  // untested, so if no middle is clear the result stays there and the whole way is run at feed.
  while (clear - touching > toolDiameter_ / 8) {
    const double middle = (touching + clear) / 2;
    (isClear(middle, kClear) ? clear : touching) = middle;
  }
  return clear;
}

// Along the tool's axis, which is straight in the job's coordinates only.
krVerticalWays::Contour krVerticalWays::FinishVerticalWay(const CContour& way, uint32_t type) const {
  // Each point is converted by itself, so the link has exactly as many points as the way had.
  const Contour link = misc::MakeAutoPointer<CContour>();
  for (const CIntersectionPoint& point : way.points) link->AddTail(ConvertToJob(point));
  link->isConverted = true;
  MakeContourALink(*link, type);
  return link;
}

// Feeds out of the material, then goes up in rapid motion.
krVerticalWays::Contour krVerticalWays::BuildRetractPart(const CContour& from, const Rise& rise) {
  const CIntersectionPoint& end = from.points.back();
  const double height = std::min(GetClearanceHeight(end), rise.limit);
  // The height for feed depends on the way: a trial feeds to the top, a straight way until it is
  // past the uncut stock, and one that leans or drifts is searched along its real places, from the
  // material height up to the top.
  const double lowest = params_.GetLinkParams().GetRetractFeedPlaneIncremental();
  // A tool that leaves its axis may touch what stands beside the cut.
  const double passed =
      rise.isTrial ? height
      : rise.IsStraight()
          ? GetUncutHeight(end, GetCutsDone(), lowest)
          : GetStandingHeight([&](double above) { return GoUp(end, above, rise); }, GetCutsDone(),
                              std::min(height, std::max(GetMaterialHeight(end), lowest)), height);
  // Both raises only ever increase the height and stay within the top. With the top at 50, stock
  // passed at 12 and a wall touching up to 20, feed ends a little above 20 and the rest is rapid.
  const double feedHeight =
      RaisePastWalls(end, rise, RaiseAboveSides(end, rise, std::min(height, passed), height), height);
  CContour way;
  way.AddTail(MakePoint(end, params_.GetRetractFeedRate(), false));
  AddMoves(end, rise, 0, feedHeight, params_.GetRetractFeedRate(), false, way);
  AddMoves(end, rise, feedHeight, height, params_.GetRapidFeedrate(), true, way);
  return ReportCollisions(FinishVerticalWay(way, krTPLink::Retract));
}

// Comes down in rapid motion to a little above the material, then feeds in, along a ramp if the job asks for
// it.
krVerticalWays::Contours krVerticalWays::BuildApproachPart(const CContour& to, const krLeadController& lead,
                                                           const Rise& rise) {
  const CIntersectionPoint& start = to.points.front();
  const double height = std::min(GetClearanceHeight(start), rise.limit);
  const double safety = params_.GetLinkParams().GetApproachFeedPlaneIncremental();
  const double lowest = rise.isTrial ? height : std::min(height, GetMaterialHeight(start));
  const double standing = GetStandingHeight([&](double above) { return GoUp(start, above, rise); },
                                            GetCutsDone(), lowest, height);
  // The safety distance comes on top of where the tool would meet stock, but not beyond the top:
  // standing at 10 with a safety of 2 means feed from 12 down.
  const double feedHeight = RaisePastWalls(
      start, rise, RaiseAboveSides(start, rise, std::min(height, standing + safety), height), height);
  CContour way;
  way.AddTail(MakePoint(GoUp(start, height, rise), params_.GetRapidFeedrate(), true));
  AddMoves(start, rise, height, feedHeight, params_.GetRapidFeedrate(), true, way);
  std::vector<CIntersectionPoint> stretch;
  if (lead.GetIsUsed() && IsRampAllowed(to)) {
    stretch = GetRampStretch(to, toolDiameter_, [&](const CContour& part) { return ConvertToJob(part); });
    for (CIntersectionPoint& point : stretch) point = MakePoint(point, params_.GetPlungeFeedRate(), false);
  }
  // The stretch is still empty if the lead isn't used or the subclass forbids ramps. Fewer than
  // two points make no ramp, so the tool then feeds straight down to the cut.
  if (stretch.size() < 2) {
    AddMoves(start, rise, feedHeight, 0, params_.GetPlungeFeedRate(), false, way);
    way.points.back() = MakePoint(start, params_.GetPlungeFeedRate(), false);  // to the last bit
    return {ReportCollisions(FinishVerticalWay(way, krTPLink::Approach))};
  }
  // The straight part ends where the ramp begins, just above the material, so both must use this
  // same height.
  const double rampHeight = std::min(height, GetMaterialHeight(start) + 2 * params_.GetCutTolerance());
  AddMoves(start, rise, feedHeight, rampHeight, params_.GetPlungeFeedRate(), false, way);
  // An angle of 0 or less would never lead down, so 2 takes its place.
  const double angle = GetLeadParams(lead, true).GetAngle();
  const Contour ramp = misc::MakeAutoPointer<CContour>(BuildRamp(stretch, angle > 0 ? angle : 2, rampHeight));
  MakeContourALink(*ramp, krTPLink::Approach);
  const Contour down = FinishVerticalWay(way, krTPLink::Approach);
  // As one way: only where the cut is may it come as near as that.
  CContour whole = *down;
  whole.points.insert(whole.points.end(), ramp->points.begin(), ramp->points.end());
  // The test gives one answer for the joined way and can't tell which part touched, so both parts
  // get the flag. The joined copy itself is dropped.
  if (collisions_.IsCollide(whole)) {
    MarkAsColliding(*down);
    MarkAsColliding(*ramp);
  }
  return {down, ramp};
}
