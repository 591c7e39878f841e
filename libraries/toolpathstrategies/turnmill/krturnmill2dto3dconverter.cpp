/*
 * Turns planned moves into contours by winding them around the axis. ConvertMove picks the shape
 * for the type of move: full turns, helices with rounded ends, straight lines or a swing across
 * the axis. All of them place their points through AddPoint, which also records the position, so
 * the next shape goes on at the angle reached. One converter therefore has to get the moves of a
 * path in their order. Step counts follow from the angular step allowed at a radius, and feeds are
 * stored relative to the cutting feed.
 */
#include "toolpathstrategies/turnmill/krturnmill2dto3dconverter.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace {

using mathdef::kDegToRad;
using mathdef::kPi;
using mathdef::SafeAcos;
using mathdef::SafeAsin;

double GetSign(uint32_t side) {
  return side == 1 ? 1 : -1;
}

// At least one step. More than any control takes in one contour are refused, and so is no number.
int GetStepCount(double steps, const CContour& contour) {
  // The check comes before the cast, as a larger value might not fit an int. 7.2 steps become 8
  // and 0 becomes 1, so callers can divide by the count; they add one point more than that.
  constexpr double kMostPoints = 1e7;
  if (!(contour.points.size() + steps < kMostPoints))
    throw misc::krException(0, L"A turn-mill move near the rotation axis takes more than 10 million points");
  return std::max(1, static_cast<int>(std::ceil(steps)));
}

// Leaves out W, which helices hold constant.
double GetPlaneLength(const TurnMillMove& move) {
  return std::hypot(move.end.u - move.start.u, move.end.v - move.start.v);
}

TurnMillMove::Point Interpolate(const TurnMillMove& move, double t) {
  const auto at = [t](double a, double b) { return a + (b - a) * t; };
  return {at(move.start.u, move.end.u), at(move.start.v, move.end.v), at(move.start.w, move.end.w)};
}

}  // namespace

// The direction is normalized because positions along the axis are multiples of it.
krTurnMill2DTo3DConverter::krTurnMill2DTo3DConverter(const TurnMillSettings& settings)
    : settings_(settings),
      space_(settings.axisBasePoint, settings.axisDirection.Normalized()),
      tiltCosine_(std::cos(settings.tiltingAngle * kDegToRad)),
      tiltSine_(std::sin(settings.tiltingAngle * kDegToRad)) {}

void krTurnMill2DTo3DConverter::AddPoint(const TurnMillPosition& position, double feedFactor,
                                         CContour& contour, bool isTilted) {
  // Later shapes start from this position, so points must not get into a contour by another way.
  current_ = position;
  const double cosine = std::cos(position.angle), sine = std::sin(position.angle);
  // Along the axis, away from it at the part's angle, and across both.
  const auto place = [&](double along, double out, double across) {
    return space_.GetRotationAxis() * along + space_.GetZeroDegreeVector() * (out * cosine - across * sine) +
           space_.Get90DegreeVector() * (out * sine + across * cosine);
  };
  // Tilting turns the U-V plane about the origin. At 0 degrees U runs along the axis and V away
  // from it; at 90 degrees U points away from it. The tool's axis is the tilted direction of V,
  // and W stays across.
  const auto point = place(position.u * tiltCosine_ - position.v * tiltSine_,
                           position.u * tiltSine_ + position.v * tiltCosine_, position.w);
  const auto axis = isTilted ? place(-tiltSine_, tiltCosine_, 0) : place(0, 1, 0);
  // The origin is added to the point alone, since the axis is a direction. A feed factor of 1 is
  // stored as 100.
  contour.AddTail({space_.GetOrigin() + point, CIntersectionPoint::Vector(axis), 100 * feedFactor});
}

// The largest turn between two points at this radius.
double krTurnMill2DTo3DConverter::GetAngularStep(double radius) const {
  // The smallest of three limits: the chord's length, its height below the arc, for which half the
  // cut tolerance is allowed, and the change of angle. At radius 50 with distance 5, tolerance
  // 0.02 and 3 degrees these are about 0.1, 0.04 and 0.052, so 0.04 holds and a turn takes 158
  // steps.
  return std::min({2 * SafeAsin(settings_.maxPointDistance * 0.5 / radius),
                   2 * SafeAcos((radius - settings_.cutTolerance * 0.5) / radius),
                   settings_.maxAngleChange * kDegToRad});
}

// How often the part turns during the move.
double krTurnMill2DTo3DConverter::GetStepDown(bool isCutting, const TurnMillMove& move) const {
  double radialStep = isCutting ? settings_.spiralStepdown : settings_.spiralStepup;
  if (settings_.useRampDownAngle) {
    // The smaller radius has the shorter way round and so gives the smaller step, which keeps the
    // ramp within its angle along the whole move. Moves that don't cut take 1 radian, about 57
    // degrees.
    const double radius = std::min(move.start.v, move.end.v);
    double angle = 1;
    if (isCutting) {
      // An offset below zero uses up part of the ramp angle. With offset -10 at radius 100 it
      // takes 5.7 degrees, so a ramp of 8 degrees leaves 2.3 and a step of about 25 per turn. If
      // nothing is left, no number of turns would do.
      angle = settings_.rampAngle * kDegToRad - std::atan2(-settings_.axisOffset, radius);
      if (angle <= 0)
        throw misc::krException(0,
                                L"krTurnMill2DTo3DConverter::GetStepDown: Ramp angle too low - Try using "
                                L"larger offset");
      // Stays short of 90 degrees, where the tangent grows without bound and then changes sign.
      angle = std::min(angle, 89 * kDegToRad);
    }
    radialStep = std::tan(angle) * 2 * kPi * radius;
  }
  const double axialStep = isCutting ? settings_.stepover : settings_.fastStepover;
  // The direction that needs more turns decides, so neither step is exceeded: 30 along at 5 per
  // turn needs 6 turns, 4 down at 1 per turn needs 4, and 6 are taken.
  return std::max(std::abs(move.end.u - move.start.u) / axialStep,
                  std::abs(move.end.v - move.start.v) / radialStep);
}

double krTurnMill2DTo3DConverter::GetFeedFactor(bool isCutting, const TurnMillMove& move) const {
  // Factors are relative to the cutting feed, which must not be 0. Links to and from cuts run at
  // factor 1 like the cuts; plunging and transfers have feeds of their own.
  if (move.type == TurnMillMove::FeedIntoCut) return settings_.plungeFeedRate / settings_.feedRate;
  const bool isTransfer =
      move.type == TurnMillMove::TransferOnSide || move.type == TurnMillMove::TransferToOtherSide;
  return isTransfer && !isCutting ? settings_.retractFeedRate / settings_.feedRate : 1;
}

// Keeps the part's angle within a turn, so that long paths lose no precision.
void krTurnMill2DTo3DConverter::LimitAngle() {
  // Dropping whole turns leaves the place on the part unchanged, and a negative angle stays
  // negative. It is done after a shape, so that angles run on evenly within it.
  current_.angle = std::fmod(current_.angle, 2 * kPi);
}

void krTurnMill2DTo3DConverter::AddRevolution(const TurnMillMove::Point& place, uint32_t side,
                                              CContour& contour) {
  const int count = GetStepCount(2 * kPi / GetAngularStep(place.v), contour);
  const double start = current_.angle, step = GetSign(side) * 2 * kPi / count;
  // Includes both ends, so the last point closes the circle on the first.
  for (int i = 0; i <= count; ++i) AddPoint({place.u, place.v, start + i * step, place.w}, 1, contour);
  LimitAngle();
}

void krTurnMill2DTo3DConverter::AddHelix(bool isCutting, const TurnMillMove& move, CContour& contour) {
  const double angle = GetStepDown(isCutting, move) * 2 * kPi;
  // The larger radius allows the smaller angular step, so its count suits the whole helix. 6 turns
  // at steps of 0.04 take 943 steps.
  const int count = GetStepCount(angle / GetAngularStep(std::max(move.start.v, move.end.v)), contour);
  const double start = current_.angle, step = GetSign(move.side) * angle / count;
  const double feedFactor = GetFeedFactor(isCutting, move);
  for (int i = 0; i <= count; ++i) {
    const TurnMillMove::Point place = Interpolate(move, static_cast<double>(i) / count);
    AddPoint({place.u, place.v, start + i * step, move.start.w}, feedFactor, contour);
  }
  LimitAngle();
}

// An arc on the unrolled surface, of the transition radius. It joins turning on the spot, where its own angle
// is 0, with the slope of the helix.
void krTurnMill2DTo3DConverter::AddTransitionArc(bool isCutting, const TurnMillMove& move, bool isAtStart,
                                                 double from, double to, CContour& contour) {
  // The angle grows from 0 to the helix's slope at the start and falls back to 0 at the end, where
  // the way is measured backwards from the end of the move. The length must not be 0, which the
  // caller makes sure of.
  const double radius = settings_.transitionRadius, length = GetPlaneLength(move);
  const double partRadius = isAtStart ? move.start.v : move.end.v;
  // The radius changes sign at the end because the sine falls there; the part so keeps turning the
  // same way.
  const double turn = GetSign(move.side) * (isAtStart ? radius : -radius) / partRadius;
  // Where the part is thinner than the arc, it turns further than the arc does.
  const int count =
      GetStepCount(std::max(std::abs(to - from) / GetAngularStep(std::abs(radius)),
                            std::abs(turn * (std::sin(to) - std::sin(from))) / GetAngularStep(partRadius)),
                   contour);
  const double start = current_.angle, feedFactor = GetFeedFactor(isCutting, move);
  for (int i = 0; i <= count; ++i) {
    const double angle = from + (to - from) * i / count;
    // With radius 5 and an angle of 30 degrees the tool moves 0.67 along the move, while the
    // surface passes by 2.5, which is 0.05 radians at part radius 50.
    const double way = (1 - std::cos(angle)) * std::abs(radius) / length;
    const TurnMillMove::Point place = Interpolate(move, isAtStart ? way : 1 - way);
    AddPoint({place.u, place.v, start + turn * (std::sin(angle) - std::sin(from)), move.start.w}, feedFactor,
             contour);
  }
}

void krTurnMill2DTo3DConverter::AddHelixWithTransitions(bool isCutting, const TurnMillMove& move,
                                                        CContour& contour) {
  const double turns = GetStepDown(isCutting, move);
  // No turns means no way in the plane. Leaving here keeps the contour empty and avoids dividing
  // by 0 below.
  if (std::abs(turns) <= 1e-12) return;
  const double length = GetPlaneLength(move), radius = settings_.transitionRadius;
  // The helix's angle on the unrolled surface: way of the tool over way of the surface. It differs
  // between the ends if their radii do.
  const auto slope = [&](double partRadius) { return std::atan(length / (partRadius * turns * 2 * kPi)); };
  const double startSlope = slope(move.start.v), endSlope = slope(move.end.v);
  const double startWay = (1 - std::cos(startSlope)) * radius, endWay = (1 - std::cos(endSlope)) * radius;
  // The arcs would overlap, so the helix is left out and each arc covers half the length, meeting
  // at the same angle. With length 4 and radius 5 the cosine is 0.6 and the angle 53 degrees.
  // Slopes stay below 90 degrees, so the length is less than two radii here and the cosine above
  // 0.
  if (startWay + endWay > length) {
    const double middle = std::acos(1 - length * 0.5 / radius);
    AddTransitionArc(isCutting, move, true, 0, middle, contour);
    AddTransitionArc(isCutting, move, false, middle, 0, contour);
    return;
  }
  AddTransitionArc(isCutting, move, true, 0, startSlope, contour);
  TurnMillMove helix = move;
  // The helix fills the gap between the arcs, from where the first one stopped to where the last
  // one begins. Its turns are counted anew from the shorter way, so it does not get steeper than
  // the steps allow.
  helix.start = {current_.u, current_.v, move.start.w};
  helix.end = Interpolate(move, 1 - endWay / length);
  AddHelix(isCutting, helix, contour);
  AddTransitionArc(isCutting, move, false, endSlope, 0, contour);
}

void krTurnMill2DTo3DConverter::AddLine(const TurnMillMove& move, CContour& contour) {
  const double length = std::hypot(GetPlaneLength(move), move.end.w - move.start.w);
  if (length <= 1e-12) return;
  // Rounds down and adds one, so steps stay shorter than the largest distance: length 10 at
  // distance 5 gives 3 steps. The part rests at its current angle.
  const int count = GetStepCount(std::floor(length / settings_.maxPointDistance) + 1, contour);
  const double feedFactor = GetFeedFactor(false, move);
  for (int i = 0; i <= count; ++i) {
    const TurnMillMove::Point place = Interpolate(move, static_cast<double>(i) / count);
    AddPoint({place.u, place.v, current_.angle, place.w}, feedFactor, contour);
  }
  LimitAngle();
}

// The part swings to and fro while the tool passes over the axis at its distance from it.
void krTurnMill2DTo3DConverter::AddSideChange(const TurnMillMove& move, CContour& contour) {
  // V follows from this distance as W changes: from V 3 and W 4 it is 5, so the tool stands at V 5
  // when W is 0. Without the limit at 0 below, rounding could put a negative number under the
  // root.
  const double radius = std::hypot(move.start.v, move.start.w);
  const int count = GetStepCount(2 * kPi / GetAngularStep(std::max(move.start.v, move.end.v)), contour);
  const double step = GetSign(move.side) * 2 * kPi / count;
  double angle = current_.angle;
  for (int i = 0; i <= count; ++i) {
    // The speed falls evenly from 1 to -1. The part swings about a quarter turn out and back, and
    // as the steps cancel out it ends at the angle where it began.
    const double way = static_cast<double>(i) / count, speed = 1 - 2 * way;
    angle += speed * step;
    // The cosine lets the tool start and stop gently, and it is fastest in the middle, where the
    // part reverses.
    const TurnMillMove::Point place = Interpolate(move, (1 - std::cos(kPi * way)) / 2);
    // The feed follows the speed of the part, but keeps a hundredth where that is 0, as a feed of
    // 0 would never finish the move.
    AddPoint({place.u, std::sqrt(std::max(radius * radius - place.w * place.w, 0.0)), angle, place.w},
             std::max(0.01, std::abs(speed)) * settings_.retractFeedRate / settings_.feedRate, contour);
  }
  LimitAngle();
}

misc::krAutoPointer<CContour> krTurnMill2DTo3DConverter::ConvertMove(const TurnMillMove& move) {
  constexpr uint32_t kTransfer = 3;
  auto contour = misc::MakeAutoPointer<CContour>();
  switch (move.type) {
    case TurnMillMove::FeedIntoCut:
      AddHelixWithTransitions(true, move, *contour);
      break;
    case TurnMillMove::LinkFromCut:
    case TurnMillMove::LinkToCut:
      AddHelixWithTransitions(false, move, *contour);
      MakeContourALink(*contour, cadcam::krTPLink::Connection);
      break;
    case TurnMillMove::TransferOnSide:
      // The transfer starts at the U reached and already at the end's V, so it runs along the axis
      // at one radius. If U is the end's already, the contour stays empty.
      if (move.start.u != move.end.u || move.start.v != move.end.v) {
        TurnMillMove transfer = move;
        transfer.start = {current_.u, move.end.v, move.start.w};
        AddHelixWithTransitions(false, transfer, *contour);
      }
      MakeContourALink(*contour, kTransfer);
      break;
    case TurnMillMove::TransferToOtherSide:
      AddSideChange(move, *contour);
      MakeContourALink(*contour, kTransfer);
      break;
    case TurnMillMove::Revolution:
      AddRevolution(move.start, move.side, *contour);
      break;
    case TurnMillMove::StraightLink:
      AddLine(move, *contour);
      MakeContourALink(*contour, cadcam::krTPLink::Connection);
      break;
    case TurnMillMove::RoughingCut:
    case TurnMillMove::FinishingCut:
      // A helix alone would leave a wedge at both ends, so a full turn is made at each of them. A
      // cut whose start and end coincide consists of the two turns.
      AddRevolution(move.start, move.side, *contour);
      AddHelixWithTransitions(true, move, *contour);
      AddRevolution(move.end, move.side, *contour);
      break;
  }
  return contour;
}

misc::krAutoPointer<CContour> CreateContourFromPolyline(const TurnMillSettings& settings,
                                                        const cadcam::kr2dPolyLine<double>& polyline) {
  krTurnMill2DTo3DConverter converter(settings);
  auto contour = misc::MakeAutoPointer<CContour>();
  // The angle stays 0 for all points and the offset goes in as W. A point with negative V is
  // dropped and not moved to the axis, so its neighbours are joined directly.
  for (const auto& point : polyline.GetPoints())
    if (point.y >= 0) converter.AddPoint({point.x, point.y, 0, settings.axisOffset}, 1, *contour, false);
  return contour;
}
