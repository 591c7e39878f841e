#include "toolpathstrategies/multiblade/swarf/layflank.h"

#include <algorithm>
#include <cmath>

namespace {

using Point = krSwarfFlank::Point;

// How far out the axis has to lie at a share of its way up, and how much it counts that it lies no farther.
struct Need {
  double share = 0, distance = 0, weight = 0;

  double GetRoom(const krSwarfShift& shift) const {
    return std::lerp(shift.lower, shift.upper, share) - distance;
  }
};

// The least sum of squares, with room at all needs. Touches at most two of them.
krSwarfShift FindLeast(const std::vector<Need>& needs) {
  constexpr double kKeep = 1e-3;  // where nothing else decides, the ends stay
  krSwarfShift best;
  double least = 1e308;
  const auto tryShift = [&](const krSwarfShift& shift) {
    double sum = kKeep * (shift.lower * shift.lower + shift.upper * shift.upper);
    for (const Need& need : needs) {
      const double room = need.GetRoom(shift);
      if (room < -1e-9) return;
      sum += need.weight * room * room;
    }
    if (sum < least) least = sum, best = shift;
  };
  // The normal equations of all.
  double aa = kKeep, ab = 0, bb = kKeep, ad = 0, bd = 0;
  for (const Need& need : needs) {
    const double a = 1 - need.share, b = need.share, w = need.weight;
    aa += w * a * a, ab += w * a * b, bb += w * b * b;
    ad += w * a * need.distance, bd += w * b * need.distance;
  }
  const double determinant = aa * bb - ab * ab;
  tryShift({(ad * bb - bd * ab) / determinant, (bd * aa - ad * ab) / determinant});
  for (size_t i = 0; i < needs.size(); ++i) {
    // Turned about what is touched.
    const double a = 1 - needs[i].share, b = needs[i].share, norm = a * a + b * b;
    const double lower = needs[i].distance * a / norm, upper = needs[i].distance * b / norm;
    const double slope = ad * b - bd * a - (aa * b - ab * a) * lower - (ab * b - bb * a) * upper;
    const double bend = aa * b * b - 2 * ab * a * b + bb * a * a;
    tryShift({lower + b * slope / bend, upper - a * slope / bend});
    for (size_t j = 0; j < i; ++j) {
      const double rise = (needs[i].distance - needs[j].distance) / (needs[i].share - needs[j].share);
      const double first = needs[i].distance - rise * needs[i].share;
      tryShift({first, first + rise});
    }
  }
  return best;
}

}  // namespace

krSwarfShift LayFlank(const krSwarfFlank& flank, const cc::krStaticPos& tool, const krRailPair& ends) {
  constexpr int kWithFlutes = 6, kAbove = 4;
  const double radius = flank.GetTool().radius;
  const double bottom = (ends.lower - tool.point).Dot(tool.axis),
               top = (ends.upper - tool.point).Dot(tool.axis);
  const double edge = std::min(top, std::max(flank.GetTool().fluteLength, bottom + radius / 4));
  const double length = std::max(top - bottom, radius / 10);
  std::vector<Need> needs;
  const auto add = [&](double height, double weight) {
    const double share = (height - bottom) / length;
    const Point out = ends.GetWayOut(share, tool.axis);
    const Point place = tool.point + tool.axis * height;
    const auto surface = flank.FindFromOutside(place, out, radius + length / 8, 0);
    const double distance =
        flank.GetRadius(height) + (surface ? *surface : -flank.FindNearest(place).distance);
    // Past the blade's ends there is nothing to lie against.
    const double away = 5 * distance / length;
    needs.push_back({share, distance, weight / (1 + 16 * away * away * away * away)});
  };
  for (int i = 0; i <= kWithFlutes; ++i) add(std::lerp(bottom, edge, i / double(kWithFlutes)), 1);
  if (edge < top) add(edge + radius / 1000, 0);
  for (int i = 1; i <= kAbove && edge < top; ++i) add(std::lerp(edge, top, i / double(kAbove)), 0);
  if (!ends.keepsDirection && length > radius / 10) return FindLeast(needs);
  const double most = std::ranges::max_element(needs, {}, &Need::distance)->distance;
  return {most, most};
}
