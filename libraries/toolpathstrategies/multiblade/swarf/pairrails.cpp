#include "toolpathstrategies/multiblade/swarf/pairrails.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "mathdef/krlinearspline.h"
#include "meshtools/numbermeshes.h"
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

// Adds points that lie at the same part of the way along both curves. The first pair is left out behind
// others.
void AddPairs(const Curve& lower, const Curve& upper, double step, std::vector<krRailPair>& pairs) {
  const double lowerLength = lower.GetElements().back().parameter,
               upperLength = upper.GetElements().back().parameter;
  const int count = static_cast<int>(std::ceil(std::max(lowerLength, upperLength) / step));
  for (int i = pairs.empty() ? 0 : 1; i <= count; ++i)
    pairs.push_back({lower.Evaluate(lowerLength * i / count), upper.Evaluate(upperLength * i / count)});
}

// There and back.
std::vector<krRailPair> PairPoints(const Points& lower, const Points& upper, double step) {
  std::vector<krRailPair> pairs;
  const auto lowerTurn = FindFarthest(lower), upperTurn = FindFarthest(upper);
  AddPairs(MeasureCurve(lower.begin(), lowerTurn + 1), MeasureCurve(upper.begin(), upperTurn + 1), step,
           pairs);
  if (lowerTurn + 1 != lower.end() && upperTurn + 1 != upper.end())
    AddPairs(MeasureCurve(lowerTurn, lower.end()), MeasureCurve(upperTurn, upper.end()), step, pairs);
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

// Moves the lower places up to where the tool touches the blade's side: above a fillet, and where the blade
// leans over the hub, above the corner below it.
void LeaveCorners(const krSwarfFlank& flank, const std::vector<krRailPair>& rails,
                  const krBullNoseDropper& lowest, krSwarfLean lean, std::vector<krRailPair>& places) {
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
  // The share at which a tool that stands on the hub begins to lie along the blade. In a narrow corner the
  // lower half of its ball touches nothing, either. The flutes of short tools count from the foot.
  const auto getStand = [&](size_t i) {
    constexpr double kShortest = 4;  // radii: round thin ends shorter lines would lean anywhere
    const Point &foot = places[i].lower, way = places[i].upper - foot;
    const double height = way.Length(), highest = height - kShortest * flank.GetTool().radius;
    if (highest <= 0 || lean == krSwarfLean::OffHolder) return 0.0;
    cc::krStaticPos tool;
    tool.point = foot;
    tool.axis = way / height;
    if (!lowest.Drop(tool)) return 0.0;
    const double rise = (tool.point - foot).Dot(tool.axis);
    return std::clamp(rise + std::min(rise, flank.GetTool().centerHeight / 2), 0.0, highest) / height;
  };
  std::vector<double> shares(places.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(places.size()), [&](int32_t i) {
    shares[i] = getStand(i);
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
    shares[i] = std::max(shares[i], share + kStep);  // the last degrees of a fillet are long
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

// Pairs the rails from where the blade's sides would meet the hub. The foot of a fillet lies beside the
// blade. Round the blade's ends it is longer, too, and the rails would be paired askew.
std::vector<krRailPair> PairAlongSides(const krSwarfFlank& flank, const Points& lower, const Points& upper) {
  constexpr double kBelowTop = 0.2;  // of the blade's height, where no fillet reaches
  const double radius = flank.GetTool().radius;
  const std::vector<krRailPair> rails = PairPoints(lower, upper, radius / 10), ways = FindWaysOut(rails);
  std::vector<double> widths(rails.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(rails.size()), [&](int32_t i) {
    const krRailPair& ends = rails[i];
    const Point place = ends.upper + (ends.lower - ends.upper) * kBelowTop;
    const krSwarfFlank::Nearest nearest = flank.FindNearest(place + ways[i].upper * radius);
    widths[i] = nearest.wayOut.Dot(ends.lower - nearest.point);
  });
  const auto middle = widths.begin() + static_cast<std::ptrdiff_t>(widths.size() / 2);
  std::ranges::nth_element(widths, middle);
  Points feet;
  for (size_t i = 0; i < rails.size(); ++i) feet.push_back(rails[i].lower - ways[i].lower * *middle);
  return PairPoints(feet, upper, radius / 10);
}

// The stretch between two t of a rail that runs up from the lower one to the higher one.
Points CutOut(const Points& rail, const krBladeRail::GetT& getT, double low, double high) {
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
    const double behind = pace * way - std::abs(getT(rail[i]) - start);
    if (behind <= farthestBehind) continue;
    farthestBehind = behind;
    end = i;
  }
  rail.erase(rail.begin(), rail.begin() + static_cast<std::ptrdiff_t>(end));
}

// Of a rail that goes round the blade, the part along one flank and that back along the other, without what
// leads round the blade's ends.
std::vector<Points> PartFlanks(krBladeRail rail, double endLength) {
  constexpr double kSame = 1e-6;
  Points& points = rail.points;
  const auto [lowest, farthest] = std::ranges::minmax_element(points, {}, rail.getT);
  // A rail that leaves out a blunt edge begins and ends beside it.
  const double gap = std::abs(rail.getT(points.front()) - rail.getT(points.back()));
  if (gap >= (rail.getT(*farthest) - rail.getT(*lowest)) / 2) return {points};
  if (cadcam::Distance(points.front(), points.back()) < kSame) points.pop_back();
  std::ranges::rotate(points, std::ranges::min_element(points, {}, rail.getT));
  points.push_back(points.front());
  const auto highest = std::ranges::max_element(points, {}, rail.getT);
  const double low = rail.getT(points.front()), high = rail.getT(*highest);
  const double end = std::min(endLength, (high - low) / 10);
  const Points there(points.begin(), highest + 1),
      back(std::make_reverse_iterator(points.end()), std::make_reverse_iterator(highest));
  std::vector<Points> flanks{CutOut(there, rail.getT, low + end, high - end),
                             CutOut(back, rail.getT, low + end, high - end)};
  std::ranges::reverse(flanks[1]);
  for (Points& flank : flanks) {
    for (int end = 0; end < 2; ++end) {
      SkipEnd(rail.getT, flank);
      std::ranges::reverse(flank);
    }
  }
  return flanks;
}

using Surface = distTool::krDistToolMeshPoint::Result;

constexpr double kHighestFoot = 0.8;  // of the way to the top: a fillet that reaches it leaves no flank

struct Foot {
  Point place, way;  // up to the top
  double rise = 0;   // so far along it the lines begin
};

// From where the flank leads straight to the top. That lies no farther up than the rail lies off the flank.
Foot FindFoot(const distTool::krDistToolMeshPoint& surfaces, const Point& onRail,
              const std::vector<Surface>& tops) {
  constexpr int kSteps = 16;
  constexpr double kSteepest = 0.3;  // sine of the angle between surface and way up
  const Surface foot = surfaces.FindClosest(onRail);
  // A thin blade's other flank may be nearer, and round an edge the lines lead to places that face as theirs
  // do.
  const auto getCost = [&](const Surface& top) {
    const double facing = top.normal.Dot(foot.normal) / (top.normal.Length() * foot.normal.Length());
    return cadcam::Distance(top.closest, foot.closest) / std::max(1e-3, facing);
  };
  const Point top = std::ranges::min_element(tops, {}, getCost)->closest, way = top - foot.closest;
  const double step = way.Length() / kSteps, highest = std::min(foot.distance, kHighestFoot * way.Length());
  for (int i = 0; i < kSteps && i * step <= highest; ++i) {
    const Surface place = surfaces.FindClosest(foot.closest + way * (static_cast<double>(i) / kSteps));
    const Point up = top - place.closest;
    if (std::abs(place.normal.Dot(up)) <= kSteepest * place.normal.Length() * up.Length())
      return {foot.closest, way, i * step};
  }
  return {foot.closest, way};
}

// Where a blade is low, a large fillet reaches over half of its height, and rests of it stay on the flank.
// Lines from their foot would lean over the blade. Returns the rail on the flanks above them.
Points LeaveRests(const distTool::krDistToolMeshPoint& surfaces, const Points& rail,
                  const std::vector<Surface>& tops) {
  constexpr double kSlope = 0.25;
  std::vector<Foot> feet(rail.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(rail.size()),
                      [&](int32_t i) { feet[i] = FindFoot(surfaces, rail[i], tops); });
  // Neighbours follow gently, also round the blade's ends: a rail that goes up and down is paired askew.
  const auto follow = [](const Foot& from, Foot& to) {
    to.rise = std::max(to.rise, from.rise - kSlope * cadcam::Distance(from.place, to.place));
  };
  const size_t count = feet.size();
  for (size_t i = 0; i < 2 * count; ++i) follow(feet[i % count], feet[(i + 1) % count]);
  for (size_t i = 2 * count; i-- > 0;) follow(feet[(i + 1) % count], feet[i % count]);
  Points raised;
  for (const auto& [place, way, rise] : feet) {
    const double share = std::min(kHighestFoot, rise / std::max(1e-6, way.Length()));
    raised.push_back(surfaces.FindClosest(place + way * share).closest);
  }
  return raised;
}

// Where fillets were cut off, rails go to and fro, and up and down. They are measured in long steps, and as
// far as they get on along the part.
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
    if (progress <= reached + kStep * std::abs(range) && &point != &rail.back()) continue;
    length += std::min(cadcam::Distance(*last, point), kLongest * std::max(1e-6, progress - reached));
    curve.Insert(length, point);
    reached = progress;
    last = &point;
  }
  return curve;
}

// The straight lines of a twisted flank needn't join its rails at the same part of their ways: others leave
// it in their middle. Returns the upper rail, stretched so that lines to the same part lie along the flank.
Curve StretchAlongFlank(const distTool::krDistToolMeshPoint& surfaces, const Curve& lower,
                        const Curve& upper) {
  constexpr int kLooks = 20, kShifts = 41, kEven = kShifts / 2;
  constexpr int kFarthest = 5;       // from one look to the next, so that the rail never runs back
  constexpr double kShift = 0.005;   // of the rail's length
  constexpr double kStretch = 0.05;  // costs as much as a gap below the line that is this part of it
  // Of the way up, where gaps are measured. Rests of fillets hold feet off the flank: lower down that counts
  // for more than the twist.
  constexpr double kPlace = 0.75;
  // A flank that is bent has no straight lines. However they are paired, most of the gap stays.
  constexpr double kStraight = 1.0 / 3;
  const double length = upper.GetElements().back().parameter;
  const auto getTop = [&](int look, int shift) {
    const double share = static_cast<double>(look) / kLooks + kShift * (shift - kEven);
    return upper.Evaluate(length * std::clamp(share, 0.0, 1.0));
  };
  struct Way {
    double cost = 1e308, squaredGap = 0;
    int before = kEven;
  };
  std::vector<std::array<Way, kShifts>> ways(kLooks + 1);
  ways[0][kEven].cost = 0;
  for (int look = 1; look <= kLooks; ++look) {
    const Point foot = lower.Evaluate(lower.GetElements().back().parameter * look / kLooks);
    for (int shift = 0; shift < kShifts; ++shift) {
      Way& way = ways[look][shift];
      const Point place = foot + (getTop(look, shift) - foot) * kPlace;
      way.squaredGap = std::pow(surfaces.GetDistance(place), 2);
      for (int before = std::max(0, shift - kFarthest); before <= std::min(kShifts - 1, shift + kFarthest);
           ++before) {
        const double cost = ways[look - 1][before].cost + way.squaredGap +
                            std::pow(kStretch * kShift * length * (shift - before), 2);
        if (cost < way.cost) {
          way.cost = cost;
          way.before = before;
        }
      }
    }
  }
  std::vector<Point> tops(kLooks + 1);
  double squaredGaps = 0, evenOnes = 0;
  for (int look = kLooks, shift = kEven; look >= 0; shift = ways[look--][shift].before) {
    tops[look] = getTop(look, shift);
    squaredGaps += ways[look][shift].squaredGap;
    evenOnes += ways[look][kEven].squaredGap;
  }
  if (squaredGaps > kStraight * kStraight * evenOnes) return upper;
  Curve stretched;
  for (int look = 0; look <= kLooks; ++look) stretched.Insert(length * look / kLooks, tops[look]);
  return stretched;
}

// Where a blade is low its fillets may meet, and leave no flank: lines there span a groove, and tell nothing
// of how the blade leans. Blades that are bent along most of their middle keep their lines.
void LeaveOutHollowEnds(const distTool::krDistToolMeshPoint& surfaces, std::vector<krRailPair>& pairs) {
  constexpr double kDeepest = 0.1;  // as a part of a line's length
  const auto isHollow = [&](const krRailPair& pair) {
    return surfaces.GetDistance((pair.lower + pair.upper) / 2) >
           kDeepest * cadcam::Distance(pair.lower, pair.upper);
  };
  const auto quarter = static_cast<std::ptrdiff_t>(pairs.size() / 4);
  if (std::count_if(pairs.begin() + quarter, pairs.end() - quarter, isHollow) > quarter) return;
  pairs.erase(std::find_if(pairs.end() - quarter, pairs.end(), isHollow), pairs.end());
  pairs.erase(pairs.begin(), std::find_if(pairs.rend() - quarter, pairs.rend(), isHollow).base());
}

double GetHeight(const krRailPair& pair) {
  return cadcam::Distance(pair.lower, pair.upper);
}

// From each pair's lower place to the nearest upper one. Lines that are paired askew are longer.
std::vector<double> MeasureWidths(const std::vector<krRailPair>& flank) {
  std::vector<double> widths;
  for (const krRailPair& pair : flank) {
    double least = 1e308;
    for (const krRailPair& other : flank) least = std::min(least, (other.upper - pair.lower).SquaredLength());
    widths.push_back(std::sqrt(least));
  }
  return widths;
}

// Below a blade that leans far over, fillets may leave but a strip of its flank. Lines across that lead
// anywhere, and it's the other flank that tells how the blade leans.
void LeaveOutStrips(std::vector<krRailPair>& a, std::vector<krRailPair>& b) {
  constexpr double kNarrowest = 0.7;  // against the other flank there
  const std::vector<double> widthsOfA = MeasureWidths(a), widthsOfB = MeasureWidths(b);
  const auto findWide = [&](const std::vector<krRailPair>& flank, const std::vector<double>& widths,
                            const std::vector<krRailPair>& other, const std::vector<double>& otherWidths) {
    std::vector<krRailPair> wide;
    for (size_t i = 0; i < flank.size(); ++i) {
      const auto opposite = std::ranges::min_element(
          other, {}, [&](const krRailPair& pair) { return (pair.upper - flank[i].upper).SquaredLength(); });
      if (opposite == other.end() ||
          widths[i] >= kNarrowest * otherWidths[static_cast<size_t>(opposite - other.begin())])
        wide.push_back(flank[i]);
    }
    return wide;
  };
  std::vector<krRailPair> wideOfA = findWide(a, widthsOfA, b, widthsOfB);
  b = findWide(b, widthsOfB, a, widthsOfA);
  a = std::move(wideOfA);
}

}  // namespace

std::vector<krRailPair> PairRails(const krSwarfFlank& flank, const Points& lower, Points upper,
                                  const krBullNoseDropper& lowest, krSwarfLean lean) {
  if (RunOppositeWays(lower, upper)) std::reverse(upper.begin(), upper.end());
  const bool followsSides = lean == krSwarfLean::AsBlade || lean == krSwarfLean::FreelyFromBlade;
  const std::vector<krRailPair> rails = followsSides ? PairAlongSides(flank, lower, upper)
                                                     : PairPoints(lower, upper, flank.GetTool().radius / 10),
                                ways = FindWaysOut(rails);
  // The axis begins in the middle of the tip's ball.
  const double start = flank.GetTool().centerHeight, lowerRadius = flank.GetRadius(start);
  std::vector<krRailPair> places = rails;
  for (size_t i = 0; i < rails.size(); ++i) {
    const double height = cadcam::Distance(rails[i].lower, rails[i].upper);
    places[i].lower += ways[i].lower * lowerRadius;
    places[i].upper += ways[i].upper * flank.GetRadius(start + height);
  }
  LeaveCorners(flank, rails, lowest, lean, places);
  for (size_t i = 0; i < rails.size(); ++i) {
    const krSwarfFlank::Nearest nearest = flank.FindNearest(places[i].lower);
    places[i].lower += nearest.wayOut * (lowerRadius - nearest.distance);
    // A large fillet has its foot far out. Square to the way up from there, the upper end would lie above the
    // blade's top instead of beside it. Where hardly any side is left, it tells no direction.
    const Point side = rails[i].upper - nearest.point;
    if (side.Length() < flank.GetTool().radius / 4) continue;
    const Point up = side.Normalized(), out = ways[i].upper - up * ways[i].upper.Dot(up);
    constexpr double kLeast = 0.5;  // beside thin ends the side may lie on the way out
    if (out.Length() < kLeast) continue;
    places[i].upper = rails[i].upper + out.Normalized() * flank.GetRadius(start + side.Length());
  }
  return places;
}

RotConfSpace::krBladeRulings FindRulings(const meshtools::krMeshes& flanks, krBladeRail lower,
                                         krBladeRail upper, double radius, bool isBelowShroud,
                                         bool leavesOutFillets) {
  if (RunOppositeWays(lower.points, upper.points)) std::ranges::reverse(upper.points);
  // Below a blade that hangs over the hub a large fillet has its foot far out, and may reach up to the top.
  const distTool::krDistToolMeshPoint surfaces(meshtools::NumberMeshes(flanks));
  const double step = radius / 10;
  // One at a shroud ends beside the blade, too.
  std::vector<Surface> tops;  // no closer than pairs: each foot looks at all of them
  for (Point& point : upper.points) {
    const Surface top = surfaces.FindClosest(point);
    if (tops.empty() || cadcam::Distance(tops.back().closest, top.closest) >= step) tops.push_back(top);
    point = top.closest;
  }
  if (leavesOutFillets) {
    lower.points = LeaveRests(surfaces, lower.points, tops);
  } else {
    for (Point& point : lower.points) point = surfaces.FindClosest(point).closest;
  }
  // Such a fillet also ends elsewhere than the blade does: each flank is paired alone.
  const std::vector<Points> feet = PartFlanks(lower, radius / 2), ends = PartFlanks(upper, radius / 2);
  std::vector<std::vector<krRailPair>> sides(std::min(feet.size(), ends.size()));
  for (size_t i = 0; i < sides.size(); ++i) {
    std::vector<krRailPair>& pairs = sides[i];
    const Curve foot = MeasureProgress(feet[i], lower.getT), top = MeasureProgress(ends[i], upper.getT);
    AddPairs(foot, StretchAlongFlank(surfaces, foot, top), step, pairs);
    if (isBelowShroud) LeaveOutHollowEnds(surfaces, pairs);
  }
  if (isBelowShroud && sides.size() == 2) LeaveOutStrips(sides[0], sides[1]);
  std::vector<krRailPair> rails;
  for (const auto& side : sides) rails.insert(rails.end(), side.begin(), side.end());
  // Where a flank has no height it tells no direction.
  double highest = 0;
  for (const krRailPair& pair : rails) highest = std::max(highest, GetHeight(pair));
  std::erase_if(rails,
                [&](const krRailPair& pair) { return GetHeight(pair) < std::min(radius, highest) / 4; });
  if (rails.size() < 3) return RotConfSpace::krBladeRulings({});
  if (sides.size() > 1) rails.push_back(rails.front());

  const std::vector<krRailPair> ways = FindWaysOut(rails);
  std::vector<RotConfSpace::krBladeRulings::Line> lines;
  for (size_t i = 0; i < rails.size(); ++i) {
    const Point foot = rails[i].lower + ways[i].lower * radius;
    lines.push_back({foot, rails[i].upper + ways[i].upper * radius - foot});
  }
  return RotConfSpace::krBladeRulings(std::move(lines));
}
