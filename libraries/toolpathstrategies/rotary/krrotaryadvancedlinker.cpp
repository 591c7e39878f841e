/*
 * Answers what the layer linker asks about a rotary job: how far cuts lie apart, how high the tool
 * must rise, and which way links take. Points come in wrapped coordinates, with the angle in x,
 * the place along the axis in y and the radius in z, and ConvertToJob turns contours into
 * Cartesian ones. Heights are measured along the tool's axis, and GetWayUp finds them for a given
 * radius. The methods only read the settings; ThreadOut also asks the collision check.
 */
#include "toolpathstrategies/rotary/krrotaryadvancedlinker.h"

#include <algorithm>
#include <cmath>

namespace {

using Point = CIntersectionPoint::Point;
using kr::Rotary::kTurn;

// The point halfway between two others.
CIntersectionPoint MidPoint(const CIntersectionPoint& a, const CIntersectionPoint& b) {
  // Fields other than position, axis and normal come from b. Halving wrapped coordinates gives a
  // place on the arc, not on its chord, which ConvertSegment relies on.
  CIntersectionPoint middle = b;
  middle.position = (a.position + b.position) * 0.5;
  middle.toolAxis = middle.normal = CIntersectionPoint::Vector(Point(a.toolAxis + b.toolAxis).Normalized());
  return middle;
}

// The direction of motion at an end of a cut, in length space.
Point GetDirection(const CContour& contour, bool atStart, double radius) {
  // Angles and lengths don't mix in one direction: at radius 10 an angle of 0.1 is a way of 1. The
  // copy leaves the contour itself in angles.
  CContour unrolled = contour;
  for (CIntersectionPoint& point : unrolled.points) point.position.x *= radius;
  return Point(unrolled.GetMoveDirUnit(atStart));
}

}  // namespace

krRotaryAdvancedLinker::krRotaryAdvancedLinker(const kr5axParams& params, double toolDiameter,
                                               krLinkCollisionUtils& collisions, Settings settings)
    : krLayerLinker(params, toolDiameter, collisions), settings_(std::move(settings)) {}

krLayerLinker::Area krRotaryAdvancedLinker::GetLinkConnectionAreaType(const CContour& from,
                                                                      const CContour& to, bool startsSlice,
                                                                      bool) const {
  // The order counts: the start of a slice wins over the tags, and a change of group over one of
  // sequence.
  if (startsSlice) return Area::Passes;
  if (from.groupTag != to.groupTag) return Area::Regions;
  return from.sequenceTag == to.sequenceTag ? Area::AlongCut : Area::Slices;
}

// Leads are contours of their own here. They may end far apart though the cuts lie side by side.
double krRotaryAdvancedLinker::GetGap(const CContour& from, const CContour& to) const {
  const auto getDistance = [&](const CIntersectionPoint& end, const CIntersectionPoint& start) {
    return Distance(rotary::ConvertPointToCartesian(end, settings_.space).position,
                    rotary::ConvertPointToCartesian(start, settings_.space).position);
  };
  const double gap = getDistance(from.points.back(), to.points.front());
  if (!settings_.cutsWholeLayers) return gap;
  const bool hasLeadOut = from.sectionKind == CContour::kLeadOut,
             hasLeadIn = to.sectionKind == CContour::kLeadIn;
  // A lead out begins where its cut ends, and a lead in ends where its cut begins, so this
  // measures between the cuts themselves. If they lie 1 apart and the tips of the leads 10, the
  // gap is 1.
  return std::min(gap, getDistance(hasLeadOut ? from.points.front() : from.points.back(),
                                   hasLeadIn ? to.points.back() : to.points.front()));
}

bool krRotaryAdvancedLinker::MayStayDown(const CContour& from, const CContour& to) const {
  return std::abs(from.points.back().position.z - to.points.front().position.z) <= 1e-6;
}

double krRotaryAdvancedLinker::GetDrop(const CContour& from, const CContour& to) const {
  const CIntersectionPoint &end = from.points.back(), &start = to.points.front();
  const double drop = end.position.z - start.position.z;
  // Zero means no direct drop, as for a next cut that lies as high or higher. The height is taken
  // from the deeper start up to the radius of the end, and is more than the difference of the
  // radii if the tool leans.
  return drop > 1e-6 && drop <= settings_.deepestDrop ? GetWayUp(start, end.position.z) : 0;
}

// Adds only the end of the segment; its start must already be in the result. It halves the segment
// until the middle of the arc is close enough to the chord. On a radius of 50 an angle of 1 strays
// by about 6.1, half of it by about 1.6.
void krRotaryAdvancedLinker::ConvertSegment(const CIntersectionPoint& a, const CIntersectionPoint& b,
                                            CContour& result) const {
  const CIntersectionPoint middle = MidPoint(a, b);
  const auto convert = [&](const CIntersectionPoint& point) {
    return rotary::ConvertPointToCartesian(point, settings_.space);
  };
  const CIntersectionPoint end = convert(b);
  const Point chord = (convert(a).position + end.position) * 0.5;
  if (Distance(convert(middle).position, chord) > rotary::GetChordTolerance(params_.GetCutTolerance())) {
    ConvertSegment(a, middle, result);
    ConvertSegment(middle, b, result);
  } else {
    result.AddTail(end);
  }
}

krLayerLinker::Contour krRotaryAdvancedLinker::ConvertToJob(const CContour& contour) const {
  // The copy keeps tags and kind of the contour; only its points are made anew.
  const Contour result = misc::MakeAutoPointer<CContour>(contour);
  result->points.clear();
  result->isConverted = true;
  result->AddTail(rotary::ConvertPointToCartesian(contour.points.front(), settings_.space));
  for (size_t i = 1; i < contour.points.size(); ++i)
    ConvertSegment(contour.points[i - 1], contour.points[i], *result);
  return result;
}

Point krRotaryAdvancedLinker::Wrap(const Point& position, double nearAngle) const {
  const auto [radius, height, angle] = settings_.space.ToCylindrical(position);
  return {mathdef::WrapToNearest(nearAngle, angle, kTurn), height, radius};
}

CIntersectionPoint krRotaryAdvancedLinker::ConvertFromJob(const Point& position,
                                                          const CIntersectionPoint& near) const {
  // Only the angle of the near point is used. The axis points straight away from the rotation
  // axis, as z is the radius.
  return {Wrap(position, near.position.x), {0, 0, 1}};
}

CIntersectionPoint krRotaryAdvancedLinker::MoveNear(const CIntersectionPoint& point,
                                                    const CIntersectionPoint& place) const {
  // The place on the part stays the same; only whole turns are added, so that a link doesn't
  // unwind them.
  CIntersectionPoint moved = point;
  moved.position.x = mathdef::WrapToNearest(place.position.x, point.position.x, kTurn);
  return moved;
}

CIntersectionPoint krRotaryAdvancedLinker::Lift(const CIntersectionPoint& point, double height) const {
  const CIntersectionPoint start = rotary::ConvertPointToCartesian(point, settings_.space);
  // The way up is straight in space but not in wrapped coordinates if the axis isn't radial, so it
  // is walked in space and wrapped again.
  const Point toolAxis(start.toolAxis), end = start.position + toolAxis * height;
  CIntersectionPoint lifted = point;
  lifted.position = Wrap(end, point.position.x);
  // The angle changes on the way up, and with it the wrapped axis, which is found anew from a
  // second point one unit further.
  const Point wrappedAxis = Wrap(end + toolAxis, lifted.position.x) - lifted.position;
  lifted.toolAxis = lifted.normal = CIntersectionPoint::Vector(wrappedAxis.Normalized());
  return lifted;
}

double krRotaryAdvancedLinker::GetWayUp(const CIntersectionPoint& point, double radius) const {
  const double from = point.position.z;
  // On the cylinder or beyond it there is no way up. Past this line the root below is real and the
  // result positive.
  if (from >= radius) return 0;
  const CIntersectionPoint start = rotary::ConvertPointToCartesian(point, settings_.space);
  const Point &axis = settings_.space.GetRotationAxis(), toolAxis(start.toolAxis);
  // The part of the tool's axis along the rotation axis gains no radius. The rest must not vanish,
  // since its square divides below.
  const Point across = toolAxis - axis * toolAxis.Dot(axis);
  const double square = across.SquaredLength(),
               linear = across.Dot(start.position - settings_.space.GetOrigin());
  // The positive solution of a quadratic equation for the distance. From 40 to 50 with a radial
  // tool it is (50 - 40) / 1 = 10; leaning by 45 degrees along the axis, (35.36 - 28.28) / 0.5,
  // about 14.1.
  return (std::sqrt(linear * linear + square * (radius * radius - from * from)) - linear) / square;
}

double krRotaryAdvancedLinker::GetClearanceHeight(const CIntersectionPoint& point) const {
  return GetWayUp(point, settings_.clearanceRadius);
}

bool krRotaryAdvancedLinker::StandsInUncutStock(const CIntersectionPoint& place) const {
  const Point& p = place.position;
  // Measured at right angles to the cone, so that a whole conical layer has one value. At angle 0
  // it is the radius; at 30 degrees, z = 50 and y = 10 give 43.3 - 5 = 38.3.
  const double layer = p.z * std::cos(settings_.coneAngle) - p.y * std::sin(settings_.coneAngle);
  return layer >= settings_.uncutFrom - 1e-6;
}

double krRotaryAdvancedLinker::GetMaterialHeight(const CIntersectionPoint& place) const {
  return GetWayUp(place,
                  StandsInUncutStock(place) ? settings_.stockRadius : place.position.z + settings_.depthStep);
}

// On sloped walls the stock above reaches over the end of the cut, and so does what a mill leaves that is
// thinner above its tip.
double krRotaryAdvancedLinker::GetUncutHeight(const CIntersectionPoint& end, size_t, double lowest) const {
  return settings_.leavesOverhang || StandsInUncutStock(end)
             ? std::max(lowest, GetWayUp(end, settings_.stockRadius))
             : lowest;
}

// Beside a pass along the axis the layer above was left with a ridge: the end of a mill cuts straight across,
// not round the axis.
double krRotaryAdvancedLinker::GetStandingHeight(const std::function<CIntersectionPoint(double)>& getPlace,
                                                 size_t, double lowest, double highest) const {
  const CIntersectionPoint place = getPlace(0);
  // A flat cut at this radius is lowest in its middle and rises to the sides. With z = 38, a step
  // of 2 and a reach of 9 the ridge stands at hypot(40, 9) = 41, or at the stock's radius if that
  // is less.
  const double ridge = std::hypot(place.position.z + settings_.depthStep, settings_.passReach);
  const double standing =
      settings_.leavesOverhang ? settings_.stockRadius : std::min(ridge, settings_.stockRadius);
  const double height = GetWayUp(place, standing);
  // If the bounds contradict each other, the lowest wins.
  return std::max(lowest, std::min(height, highest));
}

// On the cylinder unrolled.
krLayerLinker::Contour krRotaryAdvancedLinker::BuildBlendSplineLink(const CContour& from,
                                                                    const CContour& to) const {
  const double radius = from.points.back().position.z;
  const auto unroll = [&](CIntersectionPoint point) {
    point.position.x *= radius;
    return point;
  };
  const CIntersectionPoint &start = from.points.back(), end = MoveNear(to.points.front(), start);
  // Both ends are unrolled with the radius of the first, and the points are rolled up with it
  // again below. The direction of the second contour needs no move, since whole turns don't change
  // it.
  CContour link = BuildSmoothConnection(unroll(start), GetDirection(from, false, radius), unroll(end),
                                        GetDirection(to, true, radius));
  // Leads may end a little beyond the limits.
  const double low = std::min({settings_.axialLimits.first, start.position.y, end.position.y}),
               high = std::max({settings_.axialLimits.second, start.position.y, end.position.y});
  // Between its ends the curve may swing past the limits and is flattened there. The range
  // includes both ends, so they stay joined to their contours.
  for (CIntersectionPoint& point : link.points) {
    point.position.x /= radius;
    point.position.y = std::clamp(point.position.y, low, high);
  }
  return ConvertToJob(link);
}

bool krRotaryAdvancedLinker::IsRampAllowed(const CContour& to) const {
  if (!settings_.allowsRamps) return false;
  const auto convert = [&](const CIntersectionPoint& point) {
    return rotary::ConvertPointToCartesian(point, settings_.space).position;
  };
  const CIntersectionPoint &start = to.points.front(), &end = to.points.back();
  // Compared in space, so a full turn counts as closed though its angles differ. A single point
  // would match itself and is left out; like open cuts it needs the marker.
  if (to.points.size() > 1 && Distance(convert(start), convert(end)) <= 1e-9) return true;
  return start.marker;
}

// Where a mill that undercuts passes the middle of a slot, the way up may be free for a short stretch only.
// Rings at an end of the part have none, but the mill gets out from under that end along the axis.
std::vector<CIntersectionPoint> krRotaryAdvancedLinker::ThreadOut(const std::vector<CIntersectionPoint>& cut,
                                                                  size_t) {
  // An empty result means that no way out was found or none is looked for. Otherwise the last
  // point is one from which the tool can rise freely.
  if (!settings_.undercuts) return {};
  constexpr double kPlaces = 256, kShifts = 16;
  const auto isFree = [&](const CIntersectionPoint& from, const CIntersectionPoint& to) {
    const Contour way = BuildWay({from, to});
    way->points.front().markFlag = false;  // there it may come as near as the cut
    return !collisions_.IsCollide(*way);
  };
  const auto isOut = [&](const CIntersectionPoint& place) {
    return isFree(place, Lift(place, GetClearanceHeight(place)));
  };
  const auto getLength = [&](size_t i) {
    return Distance(rotary::ConvertPointToCartesian(cut[i - 1], settings_.space).position,
                    rotary::ConvertPointToCartesian(cut[i], settings_.space).position);
  };
  double length = 0;
  for (size_t i = 1; i < cut.size(); ++i) length += getLength(i);
  std::vector<CIntersectionPoint> way{cut.front()};
  for (size_t i = 1; i < cut.size(); ++i) {
    // Spreads about 256 places over the cut by length, with at least one for each segment: 10 of
    // 100 gives 1 + 25 = 26. The lower bound avoids a division by zero if all points coincide.
    const int steps = 1 + static_cast<int>(kPlaces * getLength(i) / std::max(length, 1e-9));
    for (int k = 1; k <= steps; ++k) {
      CIntersectionPoint place = cut[i];
      // Interpolated in wrapped coordinates, so places stay on the arc. The last step is the
      // corner itself; tool axis and flags are those of the segment's end.
      place.position = cut[i - 1].position + (place.position - cut[i - 1].position) * (1.0 * k / steps);
      if (!isOut(place)) continue;
      way.push_back(place);
      return way;
    }
    way.push_back(cut[i]);
  }
  // No place along the cut was free, so it moves along the axis from the start, by up to half the
  // diameter to either side and nearest first. A diameter of 16 gives shifts of 0.5, 1 and so on
  // up to 8.
  for (int k = 1; k <= kShifts; ++k) {
    for (const double side : {-0.5, 0.5}) {
      CIntersectionPoint place = cut.front();
      place.position.y += side * toolDiameter_ * k / kShifts;
      // The way aside must be free as well as the way up from there. Collisions are asked only for
      // places within the limits.
      if (place.position.y >= settings_.axialLimits.first &&
          place.position.y <= settings_.axialLimits.second && isFree(cut.front(), place) && isOut(place))
        return {cut.front(), place};
    }
  }
  return {};
}
