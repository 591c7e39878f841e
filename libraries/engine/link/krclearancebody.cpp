/*
 * Finds free tool moves around a plane, cylinder or sphere. A point's level is its height above
 * the plane or its distance from the axis or centre; the tip is free once that reaches level_ or,
 * for a cylinder, beyond an end. The constructor sets axis, base and level, then Enclose fits the
 * body to the meshes. GetWay joins two free points: GetCorners leads the tip round the body, and
 * Turn splits each move into limited turns of the tool axis.
 */
#include "engine/link/krclearancebody.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/link/turninsteps.h"
#include "mathdef/krangles.h"
#include "mathdef/krmatrix.h"
#include "params/krtpengineex.h"

namespace {

using Point = CIntersectionPoint::Point;
constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kTolerance = 1e-6;

// Dot products with the axis are taken as distances, so it must have length 1. A machining
// direction serves planes alone; with a cylinder it raises.
Point GetAxis(const krLinkParams& links) {
  using Axis = krLinkParams::ClearanceAxis;
  const bool isPlane = links.GetClearanceType() == krLinkParams::ClearanceType::ClearancePlane;
  switch (links.GetClearanceAxis()) {
    case Axis::AxisX:
      return {1, 0, 0};
    case Axis::AxisY:
      return {0, 1, 0};
    case Axis::AxisZ:
      return {0, 0, 1};
    case Axis::AxisCustom:
      return (isPlane ? links.GetPlaneCustomDirection() : links.GetCylinderCustomDirection()).Normalized();
    case Axis::MachiningDirection:
      if (isPlane) return links.GetMachiningDirection().Normalized();
      break;
    default:
      break;
  }
  throw krTpengineEx(0,
                     L"This calculation needs a clearance axis: choose x, y, z or a direction of your own");
}

Point Rotate(Point direction, const Point& axis, double angle) {
  cadcam::krMatrix<double, 3, 3> rotation;
  rotation.SetRotationAroundAxis(axis, angle * mathdef::kRadToDeg);
  return direction.Rotate(rotation);
}

}  // namespace

// The angle step is at least 1 degree because angles are divided by it, and at most 45 because
// GetCorners divides by a step's cosine.
krClearanceBody::krClearanceBody(const krLinkParams& links, const std::vector<Mesh>& meshes,
                                 double toolRadius)
    : type_(links.GetClearanceType()),
      level_(links.GetClearanceRadius()),
      low_(-kInfinity),
      high_(kInfinity),
      angleStep_(std::clamp(links.GetAngleStepForRapidMoves(), 1.0, 45.0) * mathdef::kDegToRad) {
  double increment = links.GetClearanceRadiusIncrement();
  if (type_ == Type::ClearancePlane) {
    axis_ = GetAxis(links);
    level_ = links.GetClearancePlaneHeight();
    increment = links.GetClearancePlaneIncrementalHeight();
  } else if (type_ == Type::ClearanceCylinder) {
    axis_ = GetAxis(links);
    base_ = links.GetCylinderThroughPoint();
  } else if (type_ == Type::ClearanceSphere) {
    base_ = links.GetSphereAroundPoint();
  } else {
    throw krTpengineEx(0, L"This calculation needs a clearance area: choose a plane, a cylinder or a sphere");
  }
  Enclose(meshes, toolRadius, increment);
}

// Level is a convex function of position, so the points of a mesh bound its triangles too. With a
// level of 50, points out to 48, a tool radius of 5 and an increment of 2, the body needs 53 and
// gets 55; a level of 54 would stay as it is.
void krClearanceBody::Enclose(const std::vector<Mesh>& meshes, double toolRadius, double increment) {
  double largest = -kInfinity, low = kInfinity, high = -kInfinity;
  for (const Mesh& mesh : meshes) {
    for (const Point& p : std::as_const(*mesh).GetPoints()) {
      largest = std::max(largest, GetLevel(p));
      low = std::min(low, GetAxialPosition(p));
      high = std::max(high, GetAxialPosition(p));
    }
  }
  // Without points the level stays as given, and a cylinder has no ends.
  if (largest == -kInfinity) return;
  largest += toolRadius;
  if (level_ < largest) level_ = largest + increment;
  if (type_ != Type::ClearanceCylinder) return;
  low_ = low - toolRadius - increment;
  high_ = high + toolRadius + increment;
}

krClearanceBody::Point krClearanceBody::GetRadial(const Point& p) const {
  const Point way = p - base_;
  return type_ == Type::ClearanceSphere ? way : way - axis_ * way.Dot(axis_);
}

double krClearanceBody::GetLevel(const Point& p) const {
  return type_ == Type::ClearancePlane ? GetAxialPosition(p) : GetRadial(p).Length();
}

double krClearanceBody::GetDistance(const CIntersectionPoint& point) const {
  const Point& p = point.position;
  const Point direction(point.toolAxis);
  if (GetLevel(p) >= level_) return 0;
  const double rise = direction.Dot(axis_);
  // Tools that nearly lie along the plane would travel for metres.
  constexpr double kLeastRise = 0.01;
  if (type_ == Type::ClearancePlane) {
    if (rise < kLeastRise)
      throw krTpengineEx(0, L"The tool can't retract to the clearance plane: choose a cylinder or a sphere");
    return (level_ - GetAxialPosition(p)) / rise;
  }

  double end = kInfinity;
  if (type_ == Type::ClearanceCylinder) {
    const double position = GetAxialPosition(p);
    if (position <= low_ || position >= high_) return 0;
    if (rise != 0) end = ((rise > 0 ? high_ : low_) - position) / rise;
  }
  // Adding base_ makes GetRadial return the radial part of the direction. The wall is met where
  // a*t*t + 2*b*t + c is 0; c is negative inside, so the root is real. With level 50, radius 30
  // and a tool straight outwards, b is 30 and c is -1600, which gives 50 - 30 = 20.
  const Point radial = GetRadial(p), radialWay = GetRadial(base_ + direction);
  const double a = radialWay.SquaredLength(), b = radial.Dot(radialWay);
  const double c = radial.SquaredLength() - level_ * level_;
  // a is 0 for a tool along the cylinder's axis, which can leave by an end but not through the
  // wall.
  if (a > 0) end = std::min(end, (std::sqrt(b * b - a * c) - b) / a);
  if (end == kInfinity)
    throw krTpengineEx(0, L"The tool can't retract to the clearance cylinder: choose a plane or a sphere");
  return end;
}

// The body is convex, so a tool axis that doesn't point inwards at the tip comes no nearer farther
// up. One square to the outward direction still counts.
bool krClearanceBody::IsLeadingAway(const CIntersectionPoint& point) const {
  const Point& p = point.position;
  const Point direction(point.toolAxis);
  if (GetLevel(p) >= level_ && direction.Dot(GetOutwards(p)) >= 0) return true;
  if (type_ != Type::ClearanceCylinder) return false;
  const double position = GetAxialPosition(p), rise = direction.Dot(axis_);
  return (position >= high_ && rise >= 0) || (position <= low_ && rise <= 0);
}

krClearanceBody::Point krClearanceBody::GetOutwards(const Point& p) const {
  if (type_ == Type::ClearancePlane) return axis_;
  const Point radial = GetRadial(p);
  const double radius = radial.Length();
  // On the axis or at the centre there is no outward direction to divide out, so a perpendicular
  // one is picked.
  return radius > kTolerance ? radial * (1 / radius) : cadcam::GetPerpendicular(axis_);
}

// From beyond an end of the cylinder to where the tool can pass along it.
CIntersectionPoint krClearanceBody::MoveOut(const CIntersectionPoint& point) const {
  CIntersectionPoint moved = point;
  const double way = level_ - GetLevel(point.position);
  if (way > kTolerance) moved.position += GetOutwards(point.position) * way;
  return moved;
}

// Position and tool axis change by equal shares: 90 degrees at a step of 20 take 5 moves of 18
// degrees, so 6 places come back.
std::vector<CIntersectionPoint> krClearanceBody::GetWayOut(const CIntersectionPoint& place) const {
  const Point outwards = GetOutwards(place.position), axis(place.toolAxis);
  const double way = level_ - GetLevel(place.position);
  const double angle = std::acos(std::clamp(axis.Dot(outwards), -1.0, 1.0));
  // The cross product vanishes where the tool points straight outwards or inwards; any
  // perpendicular axis then serves for the turn.
  const Point turn = angle > kTolerance && angle < mathdef::kPi - kTolerance
                         ? axis.Cross(outwards).Normalized()
                         : cadcam::GetPerpendicular(axis);
  const int steps = std::max(1, static_cast<int>(std::ceil(angle / angleStep_)));
  std::vector<CIntersectionPoint> places(steps + 1, place);
  for (int i = 1; i <= steps; ++i) {
    const double share = static_cast<double>(i) / steps;
    places[i].position += outwards * (way * share);
    places[i].toolAxis = places[i].normal = CIntersectionPoint::Vector(Rotate(axis, turn, angle * share));
  }
  return places;
}

// Above a plane, or beyond the same end of a cylinder, a straight line between two free points
// stays free and needs no corners.
std::vector<CIntersectionPoint> krClearanceBody::GetCorners(const CIntersectionPoint& from,
                                                            const CIntersectionPoint& to) const {
  const double startHeight = GetAxialPosition(from.position), endHeight = GetAxialPosition(to.position);
  if (type_ == Type::ClearancePlane || std::min(startHeight, endHeight) >= high_ - kTolerance ||
      std::max(startHeight, endHeight) <= low_ + kTolerance) {
    return {};
  }
  const CIntersectionPoint start = MoveOut(from), end = MoveOut(to);
  const Point a = GetRadial(start.position), b = GetRadial(end.position);
  Point axis = axis_;
  if (type_ == Type::ClearanceSphere) {
    const Point normal = a.Cross(b);
    // The great circle through both points is followed. If they lie on one line with the centre,
    // any circle through the start serves.
    axis = normal.Length() > kTolerance * a.Length() * b.Length() ? normal.Normalized()
                                                                  : cadcam::GetPerpendicular(a);
  }
  const double angle = std::atan2(axis.Dot(a.Cross(b)), a.Dot(b));
  // Two steps at least give a corner between the ends, as a straight line could cut through the
  // body. A quarter turn at 20 degrees a step makes 5 steps of 18; a radius of 50 then becomes 50
  // / cos(18) = 52.57, so that the first line leaves along the tangent.
  const int steps = std::abs(angle) > kTolerance
                        ? std::max(2, static_cast<int>(std::ceil(std::abs(angle) / angleStep_)))
                        : 1;
  // The lines from the ends touch the body at most.
  const double radius = std::max(a.Length(), b.Length()) / std::cos(angle / steps);

  std::vector<CIntersectionPoint> way;
  if (start.position != from.position) way.push_back(start);
  for (int i = 1; i < steps; ++i) {
    const double share = static_cast<double>(i) / steps;
    const Point outwards = Rotate(a.Normalized(), axis, angle * share);
    CIntersectionPoint point = start;
    point.position = base_ + outwards * radius;
    if (type_ == Type::ClearanceCylinder) point.position += axis_ * std::lerp(startHeight, endHeight, share);
    // A touch outwards, as opposite axes have no middle.
    const Point toolAxis = Rotate(Point(start.toolAxis), axis, angle * share) * (1 - share) +
                           Rotate(Point(end.toolAxis), axis, angle * (share - 1)) * share + outwards * 1e-3;
    // The tool axes of both ends were carried round the body to this corner and mixed: at a share
    // of 0.25 the start's counts three quarters.
    point.toolAxis = point.normal = CIntersectionPoint::Vector(toolAxis.Normalized());
    way.push_back(point);
  }
  if (end.position != to.position) way.push_back(end);
  return way;
}

void krClearanceBody::LimitLean(const Point& axis, double least, double most) {
  leanAxis_ = axis;
  leastLean_ = least;
  mostLean_ = most;
}

std::vector<CIntersectionPoint> krClearanceBody::Turn(const CIntersectionPoint& from,
                                                      const CIntersectionPoint& to) const {
  const double largestTurn = angleStep_ + kTolerance;  // rounding splits no turn that is just as large
  const auto getLean = [&](const CIntersectionPoint& place) {
    return mathdef::GetAngle3d(Point(place.toolAxis), leanAxis_);
  };
  const double first = getLean(from), last = getLean(to);
  // Ends that lean beyond the limits widen them, or they would fail the test themselves.
  const double least = std::min({leastLean_, first, last}) - kTolerance;
  const double most = std::max({mostLean_, first, last}) + kTolerance;
  std::vector<CIntersectionPoint> way = TurnInSteps(from, to, largestTurn);
  const auto isWithinLimits = [&](const CIntersectionPoint& place) {
    return least < getLean(place) && getLean(place) < most;
  };
  if (std::ranges::all_of(way, isWithinLimits)) return way;

  const Point a(from.toolAxis), b(to.toolAxis);
  // Without the product of the cosines, the dot product keeps the part square to leanAxis_, so
  // this is the angle round that axis. Axes that lean 30 degrees to opposite sides give half a
  // turn at a steady lean, while the shortest turn would pass through 0.
  const double turn = std::atan2(leanAxis_.Dot(a.Cross(b)), a.Dot(b) - std::cos(first) * std::cos(last));
  const Point sideways = (a - leanAxis_ * std::cos(first)).Normalized();
  // The hypotenuse is no less than the real turn, as going round at a lean moves the axis by at
  // most the angle.
  const int steps = static_cast<int>(std::ceil(std::hypot(turn, last - first) / largestTurn));
  way = {from};
  for (int i = 1; i < steps; ++i) {
    const double share = static_cast<double>(i) / steps, lean = std::lerp(first, last, share);
    CIntersectionPoint& place = way.emplace_back(to);
    place.position = from.position + (to.position - from.position) * share;
    place.toolAxis = place.normal = CIntersectionPoint::Vector(
        leanAxis_ * std::cos(lean) + Rotate(sideways, leanAxis_, turn * share) * std::sin(lean));
  }
  way.push_back(to);
  return way;
}

// Each move starts with the tool axis that the last one ended with. Turn returns its start too,
// which is in the way already and is skipped.
std::vector<CIntersectionPoint> krClearanceBody::GetWay(const CIntersectionPoint& from,
                                                        const CIntersectionPoint& to) const {
  std::vector<CIntersectionPoint> corners = GetCorners(from, to), way{from};
  corners.push_back(to);
  for (const CIntersectionPoint& corner : corners) {
    const std::vector<CIntersectionPoint> move = Turn(way.back(), corner);
    way.insert(way.end(), move.begin() + 1, move.end());
  }
  return {way.begin() + 1, way.end() - 1};
}
