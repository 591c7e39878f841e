/*
 * Finds out whether a tool meets what the first cuts of a job have left of the blank, by looking
 * at sample points on its outline. IsInWay walks a way with DoesAlong, and FindHeight scans a
 * descent; both bring places to IsTouching, which goes round the tool with IsRingTouching, and
 * IsStanding decides for each point. It asks two volumes swept by the same places, one for the
 * flutes and one for the whole tool. A Look goes through one whole question and remembers what
 * took the last points.
 */
#include "engine/link/krstandingstock.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

#include "engine/link/collectplaces.h"
#include "mathdef/krangles.h"

using Point = CIntersectionPoint::Point;

namespace {

// Thinner stock is no obstacle.
constexpr double kThinnest = krSweptVolume::kThinnest;

}  // namespace

krStandingStock::krStandingStock(krBlankMap blank, const krToolOutline& tool, const TPCuts& cuts,
                                 IsSolid isSolid)
    : blank_(std::move(blank)), tool_(tool), isSolid_(std::move(isSolid)) {
  double widest = tool.GetRadius(tool.GetCornerRadius());
  // Climbs the outline in eighths of the tool's radius and covers each widening with rings from
  // the new radius in to the old one. With a tool radius of 4 and a step from 4 to 20, the rings
  // are 2.5 apart: 20, 17.5 and so on down to 5.
  for (double height = tool.GetCornerRadius(); height <= tool.GetLength();
       height += tool.GetToolRadius() / 8) {
    const double radius = tool.GetRadius(height);
    if (radius < widest + 2 * kThinnest * tool.GetToolRadius()) continue;
    const double apart = std::max(tool.GetToolRadius() / 2, radius / 8);
    for (double ring = radius; ring > widest; ring -= apart) shoulders_.emplace_back(ring, height);
    widest = radius;
  }
  const auto addPlaces = [&](const CContour& contour, size_t cut, std::vector<Place>& places) {
    places = krSweptVolume::FindPlaces(contour.points, tool.GetToolRadius(), tool.GetLength());
    // The time becomes the number of the cut instead of the point: with cutsDone = 3, cuts 0 to 2
    // count, their rapid moves included.
    for (Place& place : places) place.time = cut;
  };
  std::vector<Place> places = CollectPlaces<Place>(GetContours(cuts), addPlaces);
  cut_ = {tool, tool.GetFluteLength(), places};
  passed_ = {tool, tool.GetLength(), std::move(places)};
}

bool krStandingStock::IsStanding(const Point& p, bool isInFlutes, Look& look) const {
  // Where flutes have cut nothing stands, solid or not.
  if (cut_.IsTakenBy(look.last[true][look.side], p, look.cutsDone)) return false;
  const auto isSolid = [&] { return isSolid_ && isSolid_(p); };
  if (look.isSolidOnly ? !isSolid() : !blank_.IsInside(p)) return false;
  // Above the flutes it is enough that some part of the tool has been there, except for solid
  // stock met in rapid motion.
  const bool needsCut = isInFlutes || look.isSolidOnly || (look.isRapid && isSolid());
  return !(needsCut ? cut_ : passed_).Contains(p, look.cutsDone, look.last[needsCut][look.side]);
}

// Looks round the tool at a height above its tip.
bool krStandingStock::IsRingTouching(const CIntersectionPoint& place, double height, double radius,
                                     Look& look) const {
  const Point axis(place.toolAxis), side = cadcam::GetPerpendicular(axis), other = axis.Cross(side);
  const double thinnest = kThinnest * tool_.GetToolRadius();
  const bool isInFlutes = height < tool_.GetFluteLength();
  const double step = 2 * mathdef::kPi / kSides;
  const std::complex<double> turn = std::polar(1.0, step);
  std::complex<double> out = std::polar(1.0, step * look.turn) * (radius - thinnest);
  for (int i = 0; i < kSides; ++i, out *= turn) {
    // Follows the angle, turn included, to within one step. So each taker stays with one direction
    // round the tool from place to place, and mostly fits again.
    look.side = (i + static_cast<int>(look.turn)) % kSides;
    if (IsStanding(place.position + axis * (height + thinnest) + side * out.real() + other * out.imag(),
                   isInFlutes, look))
      return true;
  }
  return false;
}

// Looks at the front of the tool: the rest of it follows on the same way.
bool krStandingStock::IsTouching(const CIntersectionPoint& place, Look& look) const {
  const Point axis(place.toolAxis);
  const double thinnest = kThinnest * tool_.GetToolRadius(), corner = tool_.GetCornerRadius();
  const auto isNear = [&](double height, double reach) {
    return blank_.GetDistance(place.position + axis * (height + thinnest)) <= reach;
  };
  // On most of its way the tool is far above the blank.
  if (isNear(corner / 2, std::hypot(tool_.GetToolRadius(), corner / 2))) {
    if (IsStanding(place.position + axis * thinnest, true, look)) return true;
    // What stands below a flat tip may touch neither its middle nor its corner.
    const double face = tool_.GetToolRadius() - corner, apart = tool_.GetToolRadius() / 4;
    // With a tool radius of 8 and no corner, the rings have radii 8, 6, 4 and 2; the middle was
    // looked at before.
    for (double radius = face; radius > apart / 2; radius -= apart) {
      if (IsRingTouching(place, 0, radius, look)) return true;
    }
    // Up the corner by even angles.
    for (int i = 1; i <= look.rings && corner > 0; ++i) {
      // With 3 rings the angles are 30, 60 and 90 degrees, and the heights 0.13, 0.5 and 1 of the
      // corner: close together near the tip, where the outline is flattest.
      const double share = 1 - std::cos(mathdef::kPi / 2 * i / look.rings);
      if (IsRingTouching(place, share * corner, tool_.GetRadius(share * corner), look)) return true;
    }
  }
  return std::ranges::any_of(shoulders_, [&](const cadcam::krTPoint2d<double>& ring) {
    return isNear(ring.y, ring.x) && IsRingTouching(place, ring.y, ring.x, look);
  });
}

bool krStandingStock::DoesAlong(const std::vector<CIntersectionPoint>& way,
                                const std::function<bool(const CIntersectionPoint& place)>& does) const {
  for (size_t i = 1; i < way.size(); ++i) {
    const CIntersectionPoint &from = way[i - 1], &to = way[i];
    const Point start(from.toolAxis), end(to.toolAxis);
    // A turn moves the far end of the tool even if the tip rests. With a radius of 4 and a length
    // of 100, a move of 3 with axes 0.05 apart counts as 3 + 5 = 8 and gets 4 steps.
    const double length = Distance(from.position, to.position) + Distance(start, end) * tool_.GetLength();
    const int steps = std::max(1, static_cast<int>(std::ceil(length / (tool_.GetToolRadius() / 2))));
    // Begins at 1: the first point of the way is not looked at, and a way of a single point gives
    // false.
    for (int k = 1; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      if (does({from.position + (to.position - from.position) * share,
                CIntersectionPoint::Vector(k == steps ? end : mathdef::TurnTowards(start, end, share))}))
        return true;
    }
  }
  return false;
}

bool krStandingStock::IsInWay(const std::vector<CIntersectionPoint>& way, size_t cutsDone,
                              bool isRapid) const {
  Look look{cutsDone, isRapid};
  return DoesAlong(way, [&](const CIntersectionPoint& place) {
    if (IsTouching(place, look)) return true;
    // A move to the side can bring the shaft against stock that the front never meets, so rings
    // one tool radius apart go up it, too.
    for (double height = tool_.GetCornerRadius() + tool_.GetToolRadius(); height < 0.95 * tool_.GetLength();
         height += tool_.GetToolRadius()) {
      if (IsRingTouching(place, height, tool_.GetRadius(height), look)) return true;
    }
    return false;
  });
}

bool krStandingStock::MayRidgesBeInWay(const std::vector<CIntersectionPoint>& way) const {
  const double ball = tool_.GetCornerRadius();
  // With a ball of radius 3, the tool may be at most 2.85 in radius at height 4.5 to count as one
  // with a thin neck.
  if (tool_.GetRadius(1.5 * ball) > 0.95 * tool_.GetRadius(ball)) return false;
  const krTurnedBlank& blank = blank_.GetBlank();
  return DoesAlong(way, [&](const CIntersectionPoint& place) {
    return blank.GetDistance(blank.space.ToProfile(place.position + Point(place.toolAxis) * ball)) < ball;
  });
}

double krStandingStock::GetHeight(const GetPlace& getPlace, size_t cutsDone, double lowest,
                                  double highest) const {
  return FindHeight(getPlace, lowest, highest, {cutsDone});
}

double krStandingStock::GetSolidHeight(const GetPlace& getPlace, size_t cutsDone, double lowest,
                                       double highest) const {
  if (!isSolid_ || highest <= lowest) return lowest;
  return FindHeight(getPlace, lowest, highest, {.cutsDone = cutsDone, .isSolidOnly = true});
}

// Goes down from the highest step to the first touch, then up again with finer rings for as long
// as these touch; the result lies one step above the last touch. From 10 down to 0 with a radius
// of 6 there are 20 steps of 0.5. A touch at step 7 that the finer rings still notice at step 8
// gives 4.5.
double krStandingStock::FindHeight(const GetPlace& getPlace, double lowest, double highest, Look look) const {
  // The edge of a wall touches the front for a short while only.
  const int steps = static_cast<int>(std::ceil((highest - lowest) / (tool_.GetToolRadius() / 12)));
  const double step = (highest - lowest) / std::max(1, steps);
  const auto isTouching = [&](int i) {
    // Successive steps turn the rings by 1.618 gaps between their points, so that the points don't
    // line up along the descent.
    look.turn = i * std::numbers::phi;
    return IsTouching(getPlace(lowest + i * step), look);
  };
  int touching = steps;
  while (touching >= 0 && !isTouching(touching)) --touching;
  if (touching < 0) return lowest;
  // Few rings notice an edge between them late: the contact began higher up.
  look.rings = kFineRings;
  while (touching < steps && isTouching(touching + 1)) ++touching;
  return std::min(highest, lowest + (touching + 1) * step);
}
