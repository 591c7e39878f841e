/*
 * Picks the longest cut of each blade in a layer, then one of these for the whole layer, by length
 * or by nearness to a given cut. The positions of a chosen cut become polylines of ball centres or
 * contacts, and a closed polyline can be turned to start at its lowest t. The searches filter the
 * layer's blades and set their heights, so they work on the layer itself.
 */
#include "toolpathstrategies/multiblade/blend/layercurves.h"

#include <algorithm>
#include <ranges>

#include "toolpathstrategies/multiblade/blend/morphpolylines.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;
using PolyLine = cadcam::kr3dPolyLine<double>;

// The plain mean of the positions, so places where they lie close together weigh more. An empty
// cut would divide by 0.
Point GetCenter(const krCut& cut) {
  Point sum;
  for (const auto& position : cut) sum += position->GetSphereCenter();
  return sum / static_cast<double>(cut.size());
}

}  // namespace

std::vector<krLongestCut> FindLongestCuts(krImpellerLayer& layer) {
  layer.GetBlades().Filter();
  layer.GetBlades().SetHeights();
  std::vector<krLongestCut> cuts;
  for (const auto& blade : layer.GetBlades()) {
    krLongestCut longest;
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        // Only a longer cut replaces the one found, so the first of equals stays.
        if (!longest.cut || cut->GetLength() > longest.cut->GetLength()) longest = {blade, slice, cut};
      }
    }
    cuts.push_back(longest);
  }
  return cuts;
}

krLongestCut FindNearestCut(const std::vector<krLongestCut>& cuts, const krLongestCut& nearTo) {
  if (cuts.empty() || !nearTo.cut) return {};
  const Point center = GetCenter(*nearTo.cut);
  return *std::ranges::min_element(
      cuts, {}, [&](const krLongestCut& cut) { return cadcam::Distance(GetCenter(*cut.cut), center); });
}

krLongestCut FindLongestCut(krImpellerLayer& layer, const krLongestCut& nearTo) {
  const std::vector<krLongestCut> cuts = FindLongestCuts(layer);
  // Without cuts this returns an empty result, so the maximum below is not taken of an empty
  // range.
  if (cuts.empty() || nearTo.cut) return FindNearestCut(cuts, nearTo);
  const auto getLength = [](const krLongestCut& cut) { return cut.cut->GetLength(); };
  // Rounding mustn't choose between blades that are alike.
  const double enough = 0.999 * std::ranges::max(cuts | std::views::transform(getLength));
  // With lengths 99.95 and 100 the limit is 99.9, so the first one is taken though it is a little
  // shorter.
  return *std::ranges::find_if(cuts, [&](const krLongestCut& cut) { return getLength(cut) >= enough; });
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
  for (const auto& position : *longest.cut) AddNewPoint(curve, position->GetSphereCenter());
  return curve;
}

PolyLine GetBladeContactCurve(const krLongestCut& longest, const krContactAndNormalFinder& finder) {
  PolyLine curve;
  if (!longest.cut) return curve;
  for (const auto& position : *longest.cut) {
    if (position->HasSphereTriangle()) AddNewPoint(curve, finder.GetBladeContactPoint(*position));
  }
  return curve;
}

PolyLine GetHubContactCurve(const krLongestCut& longest, double ballRadius) {
  PolyLine curve;
  if (!longest.cut) return curve;
  // The hub direction must have length 1, or the point wouldn't lie on the ball.
  for (const auto& position : *longest.cut)
    AddNewPoint(curve, position->GetSphereCenter() - position->GetHubDir() * ballRadius);
  return curve;
}

void StartClosedPolylineAtLowestT(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                                  PolyLine& curve) {
  std::vector<Point> points = curve.GetPoints();
  if (points.empty()) return;
  // The closing point has to go before the rotation, or it would end up inside the curve: A B C A
  // with C lowest becomes C A B C, not C A A B C.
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
