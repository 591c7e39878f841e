#include "toolpathstrategies/multiblade/swarf/pairrails.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krlinearspline.h"
#include "misc/threads/krparallelfor.h"

namespace {

using Point = krSwarfFlank::Point;
using Points = std::vector<Point>;
using Curve = mathdef::krLinearSpline<double, Point>;

Curve MeasureCurve(Points::const_iterator first, Points::const_iterator last) {
  Curve curve;
  double length = 0;
  for (auto point = first; point != last; ++point) {
    if (point != first) length += cadcam::Distance(*std::prev(point), *point);
    curve.Insert(length, *point);
  }
  return curve;
}

// Where a rail that goes round the blade turns back.
Points::const_iterator FindFarthest(const Points& rail) {
  return std::max_element(rail.begin(), rail.end(), [&](const Point& a, const Point& b) {
    return cadcam::Distance(a, rail.front()) < cadcam::Distance(b, rail.front());
  });
}

// Points that lie at the same part of the way along both rails, there and back.
std::vector<krRailPair> PairPoints(const Points& lower, const Points& upper, double step) {
  std::vector<krRailPair> pairs;
  const auto lowerTurn = FindFarthest(lower), upperTurn = FindFarthest(upper);
  const auto add = [&](const Curve& a, const Curve& b) {
    const double lengthA = a.GetElements().back().parameter, lengthB = b.GetElements().back().parameter;
    const int count = static_cast<int>(std::ceil(std::max(lengthA, lengthB) / step));
    for (int i = pairs.empty() ? 0 : 1; i <= count; ++i)
      pairs.push_back({a.Evaluate(lengthA * i / count), b.Evaluate(lengthB * i / count)});
  };
  add(MeasureCurve(lower.begin(), lowerTurn + 1), MeasureCurve(upper.begin(), upperTurn + 1));
  if (lowerTurn + 1 != lower.end() && upperTurn + 1 != upper.end())
    add(MeasureCurve(lowerTurn, lower.end()), MeasureCurve(upperTurn, upper.end()));
  return pairs;
}

// Of the surface that the rail goes round, as a vector across it.
Point GetArea(const Points& rail) {
  Point area;
  for (size_t i = 1; i < rail.size(); ++i) area += (rail[i - 1] - rail.front()).Cross(rail[i] - rail.front());
  return area;
}

// Rails that go round the blade may do so either way.
bool RunOppositeWays(const Points& lower, const Points& upper) {
  const Point way = lower.back() - lower.front();
  if (FindFarthest(lower) + 1 == lower.end()) return way.Dot(upper.back() - upper.front()) < 0;
  return GetArea(lower).Dot(GetArea(upper)) < 0;
}

bool GoRoundBlade(const std::vector<krRailPair>& pairs) {
  constexpr double kSame = 1e-6;
  return cadcam::Distance(pairs.front().lower, pairs.back().lower) < kSame &&
         cadcam::Distance(pairs.front().upper, pairs.back().upper) < kSame;
}

// Unit vectors away from the blade, whichever way its surfaces face: outwards is where a rail that goes round
// the blade has its outside.
std::vector<krRailPair> FindWaysOut(const std::vector<krRailPair>& pairs) {
  std::vector<krRailPair> ways(pairs.size());
  Point middle;
  for (const krRailPair& pair : pairs) middle = middle + pair.lower / static_cast<double>(pairs.size());
  double outside = 0;
  const bool isClosed = GoRoundBlade(pairs);
  const size_t last = pairs.size() - 1;
  for (size_t i = 0; i <= last; ++i) {
    const krRailPair& before = pairs[i > 0 ? i - 1 : isClosed ? last - 1 : 0];
    const krRailPair& after = pairs[i < last ? i + 1 : isClosed ? 1 : last];
    const Point up = pairs[i].upper - pairs[i].lower;
    ways[i] = {(after.lower - before.lower).Cross(up), (after.upper - before.upper).Cross(up)};
    outside += (pairs[i].lower - middle).Dot(ways[i].lower);
  }
  const double sign = std::copysign(1.0, outside);
  for (krRailPair& way : ways) way = {way.lower.Normalized() * sign, way.upper.Normalized() * sign};
  return ways;
}

// Moves the lower places up to where the blade's side begins above a fillet.
void LeaveFillets(const krSwarfFlank& flank, const std::vector<krRailPair>& rails,
                  std::vector<krRailPair>& places) {
  constexpr double kStep = 1.0 / 16, kExact = kStep / 16;
  const auto getPlace = [&](size_t i, double share) {
    return places[i].lower + (places[i].upper - places[i].lower) * share;
  };
  // Positive in a fillet. Round thin ends the places may lie on opposite sides of the blade, so it's the
  // rails that tell how it leans.
  const auto getSlope = [&](size_t i, double share) {
    const Point place = getPlace(i, share), side = (rails[i].upper - rails[i].lower).Normalized();
    return flank.GetSlope(flank.FindNearest(place), side);
  };
  std::vector<double> shares(places.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(places.size()), [&](int32_t i) {
    // Beside low places the fillet reaches far up, and at the top the blade ends.
    constexpr double kMiddle = 0.5, kHighest = 0.875;
    double share = kMiddle, slope = -1, slopeAbove = -1;
    while (share < kHighest && getSlope(i, share) > 0) share += kStep;
    if (share == kHighest) share = kMiddle;
    while (slope <= 0 && share > 0) {
      share -= kStep;
      slopeAbove = slope;
      slope = getSlope(i, share);
    }
    if (slope <= 0) return;
    double step = kStep;
    while (step > kExact) {
      step /= 2;
      const double between = getSlope(i, share + step);
      if (between > 0) share += step;
      (between > 0 ? slope : slopeAbove) = between;
    }
    share += step * slope / (slope - slopeAbove);
    shares[i] = share + kStep;  // the last degrees of a fillet are long
  });
  // Neighbours follow gently.
  const auto follow = [&](size_t from, size_t to) {
    const double way = cadcam::Distance(places[from].lower, places[to].lower);
    const double height = cadcam::Distance(places[to].lower, places[to].upper);
    shares[to] = std::max(shares[to], shares[from] - 0.25 * way / height);
  };
  for (size_t i = 1; i < places.size(); ++i) follow(i - 1, i);
  for (size_t i = places.size(); i-- > 1;) follow(i, i - 1);
  for (size_t i = 0; i < places.size(); ++i) places[i].lower = getPlace(i, shares[i]);
}

struct Sides {
  std::vector<krRailPair> rails, ways;
  std::vector<krSwarfFlank::Nearest> nearest;  // above the fillets
};

// The rails are paired from where the blade's sides would meet the hub.
Sides FindSides(const krSwarfFlank& flank, const Points& lower, const Points& upper) {
  constexpr double kBelowTop = 0.2;  // of the blade's height, where no fillet reaches
  const double radius = flank.GetTool().radius;
  Sides sides;
  const auto pair = [&](const Points& feet) {
    sides.rails = PairPoints(feet, upper, radius / 10);
    sides.ways = FindWaysOut(sides.rails);
    sides.nearest.resize(sides.rails.size());
    misc::krParallelFor({}, 0, static_cast<int32_t>(sides.rails.size()), [&](int32_t i) {
      const krRailPair& ends = sides.rails[i];
      const Point place = ends.upper + (ends.lower - ends.upper) * kBelowTop;
      sides.nearest[i] = flank.FindNearest(place + sides.ways[i].upper * radius);
    });
  };
  pair(lower);
  // The foot of a fillet lies beside the blade. Round the blade's ends it is longer, too, and the rails would
  // be paired askew.
  std::vector<double> widths;
  for (size_t i = 0; i < sides.rails.size(); ++i)
    widths.push_back(sides.nearest[i].wayOut.Dot(sides.rails[i].lower - sides.nearest[i].point));
  const auto middle = widths.begin() + static_cast<std::ptrdiff_t>(widths.size() / 2);
  std::ranges::nth_element(widths, middle);
  Points feet;
  for (size_t i = 0; i < sides.rails.size(); ++i)
    feet.push_back(sides.rails[i].lower - sides.ways[i].lower * *middle);
  pair(feet);
  return sides;
}

}  // namespace

std::vector<krRailPair> PairRails(const krSwarfFlank& flank, const Points& lower, Points upper,
                                  bool followsSides) {
  if (RunOppositeWays(lower, upper)) std::reverse(upper.begin(), upper.end());
  const std::vector<krRailPair> rails = followsSides ? FindSides(flank, lower, upper).rails
                                                     : PairPoints(lower, upper, flank.GetTool().radius / 10),
                                ways = FindWaysOut(rails);
  std::vector<krRailPair> places = rails;
  for (size_t i = 0; i < rails.size(); ++i) {
    places[i].lower += ways[i].lower * flank.GetRadius(0);
    places[i].upper += ways[i].upper * flank.GetRadius(cadcam::Distance(rails[i].lower, rails[i].upper));
  }
  LeaveFillets(flank, rails, places);
  for (size_t i = 0; i < rails.size(); ++i) {
    const krSwarfFlank::Nearest nearest = flank.FindNearest(places[i].lower);
    places[i].lower += nearest.wayOut * (flank.GetRadius(0) - nearest.distance);
    // A large fillet has its foot far out. Square to the way up from there, the upper end would lie above the
    // blade's top instead of beside it. Where hardly any side is left, it tells no direction.
    const Point side = rails[i].upper - nearest.point;
    if (side.Length() < flank.GetTool().radius / 4) continue;
    const Point up = side.Normalized(), out = ways[i].upper - up * ways[i].upper.Dot(up);
    constexpr double kLeast = 0.5;  // beside thin ends the side may lie on the way out
    if (out.Length() < kLeast) continue;
    const double height = cadcam::Distance(rails[i].lower, rails[i].upper);
    places[i].upper = rails[i].upper + out.Normalized() * flank.GetRadius(height);
  }
  return places;
}

RotConfSpace::krBladeRulings FindRulings(const krSwarfFlank& flank, const Points& lower, Points upper) {
  if (RunOppositeWays(lower, upper)) std::reverse(upper.begin(), upper.end());
  const double radius = flank.GetTool().radius;
  const auto [rails, ways, sides] = FindSides(flank, lower, upper);
  std::vector<RotConfSpace::krBladeRulings::Line> lines;
  for (size_t i = 0; i < rails.size(); ++i) {
    const Point &out = sides[i].wayOut, up = rails[i].upper - rails[i].lower, along = up - out * up.Dot(out);
    // Where a blade has no height it tells no direction.
    if (along.Length() > 1e-6 * radius) lines.push_back({rails[i].upper + out * radius - along, along});
  }
  return RotConfSpace::krBladeRulings(std::move(lines));
}
