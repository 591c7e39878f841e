/*
 * Finds the direction that is given for a tool at some place beside a blade. Rulings come first;
 * without them the place is turned into a U along the rails, then into a height between two of
 * them, and the directions of these two are mixed by distance. An empty direction comes back where
 * a blade has neither rulings nor rails.
 */
#include "toolpathstrategies/multiblade/rails/krallrails.h"

#include <algorithm>
#include <iterator>

#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"

namespace RotConfSpace {
namespace {

using Point = krAllRails::Point;
using Rail = mathdef::krSplineSampleSet;

Point GetPoint(const Rail& rail, double u) {
  return Rail::InterpolateClamped(rail.GetGeometry(), u);
}
Point GetDirection(const Rail& rail, double u) {
  return rail.Evaluate(u);
}

// The nearer one weighs more.
template <class T>
T MixByDistance(const T& a, double distanceToA, const T& b, double distanceToB) {
  // Each value is weighted with the distance to the other: 10 at distance 1 and 20 at distance 3
  // give (10 * 3 + 20 * 1) / 4 = 12.5. If both distances are 0, the first value counts.
  const double sum = distanceToA + distanceToB;
  return sum > 0 ? (a * distanceToB + b * distanceToA) / sum : a;
}

// Whether the layer's profile passes on the rail's far side.
bool IsPassed(const krAllRails& rails, const Point& point) {
  const auto place = rails.cylCoordSpace->ToCylindrical(point);
  const double t = rails.contour->GetContour()->GetTAtPoint(place.radius, place.height);
  const krContourElement element = rails.contour->FindT(t);
  // The sign tells on which side of the profile's tangent the point lies, in radius and height.
  // Which sign counts as passed depends on the direction in which the layer's parameter runs.
  const double side =
      (place.radius - element.x) * element.tangentY - (place.height - element.y) * element.tangentX;
  return (side > 0) == rails.keepsOldParameterDirection;
}

// U where the rail passes nearest to the tool, on its side of the blade.
double FindNearestPlace(const krTiltLinesData& rail, krFlank flank, const Point& center) {
  const auto& side =
      flank == krFlank::Left ? rail.railPositions.GetTiltInfoLeft() : rail.railPositions.GetTiltInfoRight();
  // Stays 0 if the side has fewer than two points, as there is no segment to search.
  double place = 0, smallest = 1e308;
  for (size_t i = 1; i < side.size(); ++i) {
    const Point &from = *side[i - 1].second, way = *side[i].second - from;
    const double squared = way.Dot(way);
    // The share of the segment at the foot of the perpendicular, held between its ends. A segment
    // without length counts as its first point.
    const double share = squared > 0 ? std::clamp(way.Dot(center - from) / squared, 0.0, 1.0) : 0;
    const double distance = cadcam::Distance(from + way * share, center);
    if (distance >= smallest) continue;
    smallest = distance;
    const double u = rail.kToU.Evaluate(side[i - 1].first.first);
    // U runs evenly along the segment: from 0.2 to 0.4, a share of 0.25 gives 0.25.
    place = u + (rail.kToU.Evaluate(side[i].first.first) - u) * share;
  }
  return place;
}

double FindPlace(const krTiltLinesData& rail, krFlank flank, const Point& center, double t) {
  if (flank == krFlank::None) return 0;
  // Here the place is searched in space, and t isn't used.
  if (rail.runsBack) return FindNearestPlace(rail, flank, center);
  return (flank == krFlank::Left ? rail.tuLeft : rail.tuRight).Evaluate(t);
}

}  // namespace

double krSideParameterInterpolator::Interpolate(const krAllRails& rails, const Point& point, double u) {
  double previousHeight = 0, previousDistance = 0;
  // The rails come in order of height, and the first one that is passed ends the search. The
  // result lies between it and the one before; it is the first height if that rail is passed
  // already, the last if none is, and 0 without rails.
  for (auto rail = rails.rails.begin(); rail != rails.rails.end(); ++rail) {
    const Point onRail = GetPoint(rail->second, u);
    const double distance = cadcam::Distance(onRail, point);
    if (IsPassed(rails, onRail)) {
      if (rail == rails.rails.begin()) return rail->first;
      return MixByDistance(previousHeight, previousDistance, rail->first, distance);
    }
    previousHeight = rail->first;
    previousDistance = distance;
  }
  return previousHeight;
}

Point InterpolateTiltDirection(const krAllRails& rails, const Point& point, double u) {
  if (rails.rails.empty()) return {};
  // The first rail at or above the height found. The one before it is the other neighbour.
  const auto next = rails.rails.lower_bound(krSideParameterInterpolator::Interpolate(rails, point, u));
  if (next == rails.rails.begin()) return GetDirection(next->second, u);
  const Rail& previous = std::prev(next)->second;
  if (next == rails.rails.end()) return GetDirection(previous, u);
  // The mix of two unit directions is shorter than 1 where they differ, so GetGivenDirection
  // normalizes it.
  return MixByDistance(GetDirection(previous, u), cadcam::Distance(GetPoint(previous, u), point),
                       GetDirection(next->second, u), cadcam::Distance(GetPoint(next->second, u), point));
}

Point GetGivenDirection(const krBlade& blade, krFlank flank, const Point& center, double t) {
  if (blade.rulings) return blade.rulings->FindNearest(center).direction;
  const auto& rail = blade.GetTiltRail();
  if (!rail || !rail->allRails || rail->allRails->rails.empty()) return {};
  return InterpolateTiltDirection(*rail->allRails, center, FindPlace(*rail, flank, center, t)).Normalized();
}

void krBladeTopRailIntersectionInfo::FillMapFromRail(const std::vector<RailEntry>& rail,
                                                     krPiecewiseQuadraticMap& map) const {
  // Only adds to the map: what the caller has in it stays. The key is the parameter on the layer's
  // profile nearest to the entry's point, taken in radius and height.
  for (const RailEntry& entry : rail) {
    const auto place = cylCoordSpace->ToCylindrical(*entry.point);
    map.Insert(contour->GetTAtPoint(place.radius, place.height), entry.value);
  }
}

}  // namespace RotConfSpace
