/*
 * Pairs the rails of a blade at equal shares of their lengths, finds the ways out at each pair,
 * and cuts a rail that goes round the blade into its flanks. Rails become curves whose parameter
 * is the length run so far, so the last parameter is the whole length. A rail turns back at the
 * point farthest from its start, and both the pairing and the check of direction rest on that.
 * Rails must not be empty.
 */
#include "toolpathstrategies/multiblade/swarf/railcurves.h"

#include <algorithm>
#include <cmath>

namespace {

using Point = krSwarfFlank::Point;
using Points = std::vector<Point>;
using Curve = krRailCurve;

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

// Of the surface that the rail goes round, as a vector across it.
Point GetArea(const Points& rail) {
  // Adds up a fan of triangles from the first point. The vector flips when the rail runs the other
  // way round, which is what RunOppositeWays looks for.
  Point area;
  for (size_t i = 1; i < rail.size(); ++i) area += (rail[i - 1] - rail.front()).Cross(rail[i] - rail.front());
  return area;
}

bool GoRoundBlade(const std::vector<krRailPair>& pairs) {
  constexpr double kSame = 1e-6;
  return cadcam::Distance(pairs.front().lower, pairs.back().lower) < kSame &&
         cadcam::Distance(pairs.front().upper, pairs.back().upper) < kSame;
}

// The stretch between two t of a rail that runs up from the lower one to the higher one.
Points CutOut(const Points& rail, const krBladeRail::GetT& getT, double low, double high) {
  // Looks for high first, then back for low. With t of 0, 1, 3, 5 and 9, low 2 and high 8, last is
  // 4 and first is 1: the stretch starts halfway from 1 to 3, keeps 3 and 5, and ends three
  // quarters of the way from 5 to 9. The rail has to start at or below low and reach high, or the
  // searches would leave it.
  size_t last = 0;
  while (getT(rail[last]) < high) ++last;
  size_t first = last;
  while (getT(rail[first]) > low) --first;
  const auto getBetween = [&](const Point& a, const Point& b, double t) {
    const double from = getT(a), to = getT(b);
    return a + (b - a) * ((t - from) / (to - from));
  };
  Points stretch{getBetween(rail[first], rail[first + 1], low)};
  stretch.insert(stretch.end(), rail.begin() + static_cast<std::ptrdiff_t>(first) + 1,
                 rail.begin() + static_cast<std::ptrdiff_t>(last));
  stretch.push_back(getBetween(rail[last - 1], rail[last], high));
  return stretch;
}

// A blade that leans far over has a long end. Along that the rail hardly gets on along the part, and it isn't
// the flank's foot.
void SkipEnd(const krBladeRail::GetT& getT, Points& rail) {
  constexpr double kSlow = 0.5, kLongest = 0.25;  // of the rail's mean pace, and of its length
  double length = 0;
  for (size_t i = 1; i < rail.size(); ++i) length += cadcam::Distance(rail[i - 1], rail[i]);
  const double start = getT(rail.front()), pace = kSlow * std::abs(getT(rail.back()) - start) / length;
  double way = 0, farthestBehind = 0;
  size_t end = 0;
  for (size_t i = 1; i < rail.size() && way < kLongest * length; ++i) {
    way += cadcam::Distance(rail[i - 1], rail[i]);
    // The lag behind half the mean pace. If a rail of length 100 gets on by 80, pace is 0.4, and a
    // first 10 that gets on by 1 lags by 3. The cut goes where the lag is greatest; without any,
    // end stays 0.
    const double behind = pace * way - std::abs(getT(rail[i]) - start);
    if (behind <= farthestBehind) continue;
    farthestBehind = behind;
    end = i;
  }
  rail.erase(rail.begin(), rail.begin() + static_cast<std::ptrdiff_t>(end));
}

}  // namespace

void AddPairs(const Curve& lower, const Curve& upper, double step, std::vector<krRailPair>& pairs) {
  const double lowerLength = lower.GetElements().back().parameter,
               upperLength = upper.GetElements().back().parameter;
  const int count = static_cast<int>(std::ceil(std::max(lowerLength, upperLength) / step));
  // Lengths of 10 and 12 with a step of 5 give a count of 3, so upper advances by 4 while lower
  // advances by 3.33.
  for (int i = pairs.empty() ? 0 : 1; i <= count; ++i)
    pairs.push_back({lower.Evaluate(lowerLength * i / count), upper.Evaluate(upperLength * i / count)});
}

std::vector<krRailPair> PairPoints(const Points& lower, const Points& upper, double step) {
  std::vector<krRailPair> pairs;
  const auto lowerTurn = FindFarthest(lower), upperTurn = FindFarthest(upper);
  AddPairs(MeasureCurve(lower.begin(), lowerTurn + 1), MeasureCurve(upper.begin(), upperTurn + 1), step,
           pairs);
  // Starting again from the turns keeps them paired, even where one rail's way back is longer than
  // the other's.
  if (lowerTurn + 1 != lower.end() && upperTurn + 1 != upper.end())
    AddPairs(MeasureCurve(lowerTurn, lower.end()), MeasureCurve(upperTurn, upper.end()), step, pairs);
  return pairs;
}

bool RunOppositeWays(const Points& lower, const Points& upper) {
  const Point way = lower.back() - lower.front();
  if (FindFarthest(lower) + 1 == lower.end()) return way.Dot(upper.back() - upper.front()) < 0;
  return GetArea(lower).Dot(GetArea(upper)) < 0;
}

std::vector<krRailPair> FindWaysOut(const std::vector<krRailPair>& pairs) {
  std::vector<krRailPair> ways(pairs.size());
  Point middle;
  for (const krRailPair& pair : pairs) middle = middle + pair.lower / static_cast<double>(pairs.size());
  double outside = 0;
  const bool isClosed = GoRoundBlade(pairs);
  const size_t last = pairs.size() - 1;
  for (size_t i = 0; i <= last; ++i) {
    // On a closed rail the last pair repeats the first, so the neighbour across the seam lies one
    // farther in.
    const krRailPair& before = pairs[i > 0 ? i - 1 : isClosed ? last - 1 : 0];
    const krRailPair& after = pairs[i < last ? i + 1 : isClosed ? 1 : last];
    const Point up = pairs[i].upper - pairs[i].lower;
    ways[i] = {(after.lower - before.lower).Cross(up), (after.upper - before.upper).Cross(up)};
    // Summed before a common sign is chosen, so a hollow stretch doesn't turn its own ways
    // inwards.
    outside += (pairs[i].lower - middle).Dot(ways[i].lower);
  }
  const double sign = std::copysign(1.0, outside);
  for (krRailPair& way : ways) way = {way.lower.Normalized() * sign, way.upper.Normalized() * sign};
  return ways;
}

std::vector<Points> PartFlanks(krBladeRail rail, double endLength) {
  constexpr double kSame = 1e-6;
  Points& points = rail.points;
  const auto [lowest, farthest] = std::ranges::minmax_element(points, {}, rail.getT);
  // A rail that leaves out a blunt edge begins and ends beside it.
  const double gap = std::abs(rail.getT(points.front()) - rail.getT(points.back()));
  // With t from 0 to 100 and ends at 5 and 95, the gap of 90 shows a single flank, which stays
  // whole.
  if (gap >= (rail.getT(*farthest) - rail.getT(*lowest)) / 2) return {points};
  // The repeated point has to go before the rotation, or it would end up inside the rail. The new
  // start is repeated afterwards instead.
  if (cadcam::Distance(points.front(), points.back()) < kSame) points.pop_back();
  std::ranges::rotate(points, std::ranges::min_element(points, {}, rail.getT));
  points.push_back(points.front());
  const auto highest = std::ranges::max_element(points, {}, rail.getT);
  const double low = rail.getT(points.front()), high = rail.getT(*highest);
  const double end = std::min(endLength, (high - low) / 10);
  // Both run from low to high, as CutOut needs; the second is turned back afterwards.
  const Points there(points.begin(), highest + 1),
      back(std::make_reverse_iterator(points.end()), std::make_reverse_iterator(highest));
  std::vector<Points> flanks{CutOut(there, rail.getT, low + end, high - end),
                             CutOut(back, rail.getT, low + end, high - end)};
  std::ranges::reverse(flanks[1]);
  for (Points& flank : flanks) {
    for (int end = 0; end < 2; ++end) {
      // Cuts only the start, so each flank is turned round for its other end and then back.
      SkipEnd(rail.getT, flank);
      std::ranges::reverse(flank);
    }
  }
  return flanks;
}

Curve MeasureProgress(const Points& rail, const krBladeRail::GetT& getT) {
  constexpr double kStep = 0.05;  // of all its progress
  constexpr double kLongest = 2;  // a step's length against its progress
  const double start = getT(rail.front()), range = getT(rail.back()) - start;
  Curve curve;
  curve.Insert(0, rail.front());
  double length = 0, reached = 0;
  const Point* last = &rail.front();
  for (const Point& point : rail) {
    const double progress = (getT(point) - start) * std::copysign(1.0, range);
    // Leaves out points that fall back or gain too little, but keeps the last one so that the
    // curve reaches the rail's end.
    if (progress <= reached + kStep * std::abs(range) && &point != &rail.back()) continue;
    // From a progress of 8 to 20, a distance of 30 counts as 24. The tiny least value lets the
    // length still grow if the last point gains nothing.
    length += std::min(cadcam::Distance(*last, point), kLongest * std::max(1e-6, progress - reached));
    curve.Insert(length, point);
    reached = progress;
    last = &point;
  }
  return curve;
}
