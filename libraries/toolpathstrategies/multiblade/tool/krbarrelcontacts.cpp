/*
 * Gives each position of a cut a reference point and normal on the blade, and from these the least
 * lean at which the tool clears its obstacles. Positions and those in their reservoirs are put in
 * one row, with the way along the cut as their common measure. Contacts are looked for first, gaps
 * between them are filled from their neighbours, then normals are smoothed. Leans come last, since
 * they are measured against the smoothed normals.
 */
#include "toolpathstrategies/multiblade/tool/krbarrelcontacts.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "collision/checking/krcheckcolltool.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

struct CutPlace {
  krToolPosition* position;
  double way;  // from the start of the cut
};

// With those that were taken out of the cut: places between its positions are made of them.
std::vector<CutPlace> GetPlaces(const krCut& cut) {
  std::vector<CutPlace> places;
  const auto add = [&](krToolPosition& position) {
    const double way = places.empty()
                           ? 0
                           : places.back().way + cadcam::Distance(places.back().position->GetSphereCenter(),
                                                                  position.GetSphereCenter());
    places.push_back({&position, way});
  };
  for (const auto& position : cut) {
    add(*position);
    if (!position->GetReservoir()) continue;
    // A position's reservoir holds what follows it, so these come after it and before the next
    // position; the ways add up only in this order.
    for (const auto& taken : *position->GetReservoir()) add(*taken);
  }
  return places;
}

// Beyond the blade's ends tools go on as they touched it there.
void GoOn(const krToolPosition* from, krToolPosition& to) {
  // Without an earlier contact there is nothing to copy, and a normal that is already there stays.
  if (!from || to.referenceNormal) return;
  to.referenceNormal = from->referenceNormal;
  // The point keeps the same offset from the ball's centre as at the place where it last touched.
  to.referencePoint = to.GetSphereCenter() + *from->referencePoint - from->GetSphereCenter();
}

// From facet to facet normals leap, and with them the place where a long flank touches.
void SmoothNormals(double reach, const std::vector<CutPlace>& places) {
  std::vector<Point> normals;
  // A copy, so that normals which are already smoothed don't flow into the sums of later places.
  for (const CutPlace& place : places) normals.push_back(place.position->referenceNormal.value_or(Point()));
  const auto getLength = [&](size_t i) {
    const size_t from = i == 0 ? 0 : i - 1, to = std::min(i + 1, places.size() - 1);
    // Half of this is the piece of the cut that a place stands for, so that crowded places don't
    // outweigh sparse ones. The small addend keeps the weight above zero where places coincide.
    return places[to].way - places[from].way + 1e-6 * reach;
  };
  for (size_t i = 0; i < places.size(); ++i) {
    if (!IsOnFlank(*places[i].position)) continue;
    Point sum;
    const auto add = [&](size_t k) {
      const double distance = std::abs(places[i].way - places[k].way);
      // The sum ends at the first place on the blade's tip: the flank beyond it isn't averaged
      // with this one.
      if (distance >= reach || normals[k] == places[k].position->GetHubDir()) return false;
      // The weight falls evenly to zero at the reach: with a reach of 10, a place 4 away counts
      // with 6 times its length.
      sum += normals[k] * ((reach - distance) * getLength(k));
      return true;
    };
    for (size_t k = i; k < places.size() && add(k); ++k) {
    }
    // Starts below i, which the first loop has counted already.
    for (size_t k = i; k-- > 0 && add(k);) {
    }
    if (sum.SquaredLength() > 0) places[i].position->referenceNormal = sum.Normalized();
  }
}

}  // namespace

krBarrelContacts::krBarrelContacts(const krContactAndNormalFinder& blades, const krStaticPosCreator& tool,
                                   double distance, double layerDistance)
    : blades_(blades),
      tool_(tool),
      ballRadius_(tool.barrel->ballRadius),
      distance_(distance),
      lowestLean_(std::clamp(layerDistance / tool.barrel->profileRadius + tool.barrel->smallestLean, 0.0,
                             tool.barrel->largestLean)) {}

// An exact comparison does, because FindContact marks the tip by assigning the hub's direction
// itself. A recomputed or rounded value there would pass for a flank.
bool IsOnFlank(const krToolPosition& position) {
  return position.referenceNormal && *position.referenceNormal != position.GetHubDir();
}

bool krBarrelContacts::FindContact(krToolPosition& position) const {
  constexpr double kBelow = 0.1;  // of the ball's radius
  constexpr double kSame = 0.2;   // by how much normals on one flank may rise
  const Point& center = position.GetSphereCenter();
  const auto contact = blades_.FindNearestBladePoint(center);
  // The position is left untouched here, so that Find can fill it from a neighbour.
  if (!contact || cadcam::Distance(*contact, center) > ballRadius_ + distance_) return false;
  const Point normal = (center - *contact).Normalized(), &up = position.GetHubDir();
  position.referencePoint = *contact;
  position.referenceNormal = normal;
  const Point along = up - normal * normal.Dot(up);
  // The normal runs along the hub's direction, so there is no way down the flank on which to look
  // for another normal.
  if (along.SquaredLength() < 1e-6) return true;
  const auto flank =
      blades_.FindNormalOfBlade(*contact - along.Normalized() * (kBelow * ballRadius_), normal);
  // If the normal rises much more than the flank's just below, the ball rests on the edge of the
  // tip. With 0.5 here and 0.1 below, 0.5 is more than 0.3, and the hub's direction is taken.
  if (flank && normal.Dot(up) > flank->Dot(up) + kSame) position.referenceNormal = up;
  return true;
}

// With the tool's axis in the plane of the blade's normal.
double krBarrelContacts::FindLeastLean(const krToolPosition& position) const {
  constexpr int kSteps = 5;
  constexpr double kGap = 0.05;  // of the ball's radius: beside the blade only what stands out matters
  const Point& normal = *position.referenceNormal;
  const Point along = (position.GetHubDir() - normal * normal.Dot(position.GetHubDir())).Normalized();
  krToolPosition leaning = position;
  const auto isFree = [&](double lean, bool checksBlade) {
    // At zero lean the axis runs along the blade, and with more lean it tips towards the normal.
    leaning.SetToolDir(along * std::cos(lean) + normal * std::sin(lean));
    cc::krStaticPos frame = CreateToolTipFrame(tool_, leaning);
    const auto isInWay = [&](const krToolObstacle& obstacle) {
      return cc::CheckPosition(*obstacle.mesh, obstacle.tool->GetPrimitives(), frame);
    };
    if (std::ranges::any_of(tool_.belowBarrel, isInWay)) return false;
    // Only after the check of what lies below, which has to see the tool where it really stands.
    frame.point += normal * (kGap * ballRadius_);
    return !checksBlade || std::ranges::none_of(tool_.besideBarrel, isInWay);
  };
  double low = lowestLean_, high = tool_.barrel->largestLean;
  // If the tool isn't free even at its largest lean, leaning can't clear what is beside it, and
  // the search heeds only what lies below.
  const bool checksBlade = isFree(high, true);
  if (isFree(low, checksBlade)) return low;
  // Each step halves the range, so five leave a 32nd of it: 0.32 radians shrink to 0.01. The upper
  // bound is returned, which is the largest lean if no smaller one tried was free.
  for (int i = 0; i < kSteps; ++i) {
    const double middle = (low + high) / 2;
    (isFree(middle, checksBlade) ? high : low) = middle;
  }
  return high;
}

void krBarrelContacts::Find(krCut& cut) const {
  const std::vector<CutPlace> places = GetPlaces(cut);
  const krToolPosition* touching = nullptr;
  for (const CutPlace& place : places) {
    if (FindContact(*place.position))
      touching = place.position;
    else
      GoOn(touching, *place.position);
  }
  // Backwards, for the positions before the first contact, which the pass above couldn't fill.
  for (auto i = places.rbegin(); i != places.rend(); ++i) {
    if (i->position->referenceNormal)
      touching = i->position;
    else
      GoOn(touching, *i->position);
  }
  SmoothNormals(ballRadius_, places);
  const CutPlace* last = nullptr;
  for (const CutPlace& place : places) {
    krToolPosition& position = *place.position;
    if (!IsOnFlank(position)) {
      // After a stretch off the flank the lean is searched anew, however near the last one is.
      last = nullptr;
    } else if (last && place.way - last->way < ballRadius_ / 4) {
      // The search is costly, so its result serves for a quarter of the radius. The way counts
      // from the last searched place, not from the last position: with a radius of 4 and positions
      // 0.4 apart, every third one is searched.
      position.leastLean = last->position->leastLean;
    } else {
      position.leastLean = FindLeastLean(position);
      last = &place;
    }
  }
}

}  // namespace RotConfSpace
