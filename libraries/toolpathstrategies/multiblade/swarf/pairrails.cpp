#include "toolpathstrategies/multiblade/swarf/pairrails.h"

#include <algorithm>

#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/swarf/railcurves.h"

namespace {

using Point = krSwarfFlank::Point;
using Points = std::vector<Point>;

// Moves the lower places up to where the tool touches the blade's side: above a fillet, and where the blade
// leans over the hub, above the corner below it.
void LeaveCorners(const krSwarfFlank& flank, const std::vector<krRailPair>& rails,
                  const krBullNoseDropper& floor, krSwarfLean lean, std::vector<krRailPair>& places) {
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
    if (!floor.Drop(tool)) return 0.0;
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
  misc::krParallelForEach({}, rails, [&](const krRailPair& ends, size_t i) {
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

}  // namespace

std::vector<krRailPair> PairRails(const krSwarfFlank& flank, const Points& lower, Points upper,
                                  const krBullNoseDropper& floor, krSwarfLean lean) {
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
  LeaveCorners(flank, rails, floor, lean, places);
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
