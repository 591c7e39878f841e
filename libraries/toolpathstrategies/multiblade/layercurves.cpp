/*
 * Picks the longest cut of each blade of a layer, makes curves of its ball centres or of its
 * contacts with blade or hub, and measures how far a cut lies from a given line. The searches
 * filter the layer's blades and set their heights first, because they compare lengths. A result
 * without a cut is allowed as input to the curves, which are then empty, and to the clearance,
 * which is then 1e308.
 */
#include "toolpathstrategies/multiblade/layercurves.h"

#include <algorithm>
#include <cmath>

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;
using PolyLine = cadcam::kr3dPolyLine<double>;

// Skips a point that repeats the last one, so the curve gets no segments without length.
void AddPoint(PolyLine& curve, const Point& point) {
  if (curve.GetPoints().empty() || cadcam::Distance(curve.GetPoints().back(), point) > 1e-12)
    curve.AddPoint(point);
}

// The mean over the positions, not over the length, so densely set stretches weigh more. The cut
// mustn't be empty, as its size is the divisor.
Point GetCenter(const krCut& cut) {
  Point sum;
  for (const auto& position : cut) sum += position->GetSphereCenter();
  return sum / static_cast<double>(cut.size());
}

}  // namespace

// Gives one entry for each blade left after filtering, in their order. Of equally long cuts the
// first one stays.
std::vector<krLongestCut> FindLongestCuts(krImpellerLayer& layer) {
  layer.GetBlades().Filter();
  layer.GetBlades().SetHeights();
  std::vector<krLongestCut> cuts;
  for (const auto& blade : layer.GetBlades()) {
    krLongestCut longest;
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        if (!longest.cut || cut->GetLength() > longest.cut->GetLength()) longest = {blade, slice, cut};
      }
    }
    cuts.push_back(longest);
  }
  return cuts;
}

// Compares the mean centres of the cuts. Each entry must hold a cut, since it is used without a
// check.
krLongestCut FindNearestCut(const std::vector<krLongestCut>& cuts, const krLongestCut& nearTo) {
  if (cuts.empty() || !nearTo.cut) return {};
  const Point center = GetCenter(*nearTo.cut);
  return *std::ranges::min_element(
      cuts, {}, [&](const krLongestCut& cut) { return cadcam::Distance(GetCenter(*cut.cut), center); });
}

krLongestCut FindLongestCut(krImpellerLayer& layer, const krLongestCut& nearTo) {
  const std::vector<krLongestCut> cuts = FindLongestCuts(layer);
  // Once a cut to be near to is given, length only decides within each blade; between blades the
  // nearest wins.
  if (cuts.empty() || nearTo.cut) return FindNearestCut(cuts, nearTo);
  return *std::ranges::max_element(cuts, {}, [](const krLongestCut& cut) { return cut.cut->GetLength(); });
}

std::shared_ptr<krBlade> FindLongestBlade(krImpellerLayer& layer) {
  krBlades& blades = layer.GetBlades();
  blades.Filter();
  blades.SetHeights();
  const auto longest =
      std::ranges::max_element(blades, {}, [](const auto& blade) { return blade->GetLength(); });
  return longest == blades.end() ? nullptr : *longest;
}

PolyLine GetLongestCutCurve(const krLongestCut& longest) {
  PolyLine curve;
  if (!longest.cut) return curve;
  for (const auto& position : *longest.cut) AddPoint(curve, position->GetSphereCenter());
  return curve;
}

PolyLine GetBladeContactCurve(const krLongestCut& longest, const krContactAndNormalFinder& finder) {
  PolyLine curve;
  if (!longest.cut) return curve;
  for (const auto& position : *longest.cut) {
    // Positions without a sphere triangle are left out, and the curve goes straight from the one
    // before to the one after.
    if (position->HasSphereTriangle()) AddPoint(curve, finder.GetBladeContactPoint(*position));
  }
  return curve;
}

PolyLine GetHubContactCurve(const krLongestCut& longest, double ballRadius) {
  PolyLine curve;
  if (!longest.cut) return curve;
  for (const auto& position : *longest.cut)
    AddPoint(curve, position->GetSphereCenter() - position->GetHubDir() * ballRadius);
  return curve;
}

// The smallest signed distance over the positions, positive beyond the line and negative short of
// it. Distances of 0.3 and -0.1 give -0.1. It stays 1e308 if no position could be measured.
double GetLongestCutClearance(const krLongestCut& longest, const krContactAndNormalFinder& finder,
                              double ballRadius, const cadcam::kr3dDistCalcPolyLineOpt& line,
                              bool isOnBlade) {
  double smallest = 1e308;
  if (!longest.cut) return smallest;
  for (const auto& position : *longest.cut) {
    if (!position->HasSphereTriangle()) continue;
    const Point center = position->GetSphereCenter();
    const Point onHub = center - position->GetHubDir() * ballRadius;
    const Point onBlade = finder.GetBladeContactPoint(*position);
    const auto nearest = line.Calculate(isOnBlade ? onBlade : onHub);
    // Beyond the line means up the blade, or away from it. Near the foot of a fillet the ball stands on it.
    const Point up = position->GetHubDir(), away = center - onBlade;
    // On the hub only the part of away that is square to the hub direction counts, so height
    // doesn't affect the sign.
    const Point beyond = isOnBlade ? up : away - up * up.Dot(away);
    const Point way = (isOnBlade ? onBlade : onHub) - nearest.closest;
    // The lower bound keeps a contact that lies exactly on the line from dividing by zero; its
    // cosine is 0.
    const double cosine = beyond.Dot(way) / std::max(beyond.Length() * way.Length(), 1e-300);
    // Near the ends of a blade the line may lie beside the cut. Where a blade is low both balls touch its top.
    const bool isSame = nearest.distance < 1e-6 * ballRadius;
    // On the blade the way to the line must be within 45 degrees of straight up or down. When both
    // nearly coincide its direction means nothing.
    if (isOnBlade && (isSame || std::abs(cosine) < std::sqrt(0.5))) continue;
    smallest = std::min(smallest, cosine > 0 ? nearest.distance : -nearest.distance);
  }
  return smallest;
}

void StartClosedPolylineAtLowestT(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                                  PolyLine& curve) {
  std::vector<Point> points = curve.GetPoints();
  if (points.empty()) return;
  // The repeated end has to go before rotating, or it would stay as a double point inside. A, B,
  // C, A with C lowest becomes C, A, B, C. An open curve is closed as well.
  if (points.size() > 1 && points.front() == points.back()) points.pop_back();
  const auto lowest = std::ranges::min_element(points, {}, [&](const Point& point) {
    const auto p = space.ToCylindrical(point);
    return contour.GetTAtPoint(p.radius, p.height);
  });
  std::ranges::rotate(points, lowest);
  points.push_back(points.front());
  curve = PolyLine(points);
}

}  // namespace RotConfSpace
