#include "toolpathstrategies/multiblade/swarf/findrulings.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/numbermeshes.h"
#include "misc/threads/krparallelfor.h"

namespace {

using Point = krSwarfFlank::Point;
using Points = std::vector<Point>;
using Curve = krRailCurve;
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
  misc::krParallelForEach({}, rail,
                          [&](const auto& place, size_t i) { feet[i] = FindFoot(surfaces, place, tops); });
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

  constexpr double kReach = 1.5;  // of the radius
  const std::vector<krRailPair> ways = FindWaysOut(rails);
  std::vector<RotConfSpace::krBladeRulings::Line> lines;
  for (size_t i = 0; i < rails.size(); ++i) {
    const Point foot = rails[i].lower + ways[i].lower * radius;
    lines.push_back({foot, rails[i].upper + ways[i].upper * radius - foot});
  }
  return RotConfSpace::krBladeRulings(std::move(lines), kReach * radius);
}
