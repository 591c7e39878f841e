/*
 * Follows the links between rays from position to position until an outline closes, and turns
 * outlines into polylines; the rays have to be linked before, and must outlive the traced
 * outlines, which point to their positions.
 */
#include "engine/slicer/raystopolylines.h"

#include <cmath>
#include <unordered_set>

#include "mathdef/krangles.h"

namespace RotConfSpace {

std::vector<std::vector<const krPosition*>> TraceOutlines(const std::list<krRay>& rays) {
  std::vector<std::vector<const krPosition*>> outlines;
  std::unordered_set<const krPosition*> visited;
  for (const krRay& ray : rays) {
    for (const krPosition& start : ray.GetPositions()) {
      if (visited.contains(&start)) continue;
      std::vector<const krPosition*>& outline = outlines.emplace_back();
      for (const krPosition* position = &start; visited.insert(position).second;
           position = &position->GetNext()) {
        outline.push_back(position);
      }
    }
  }
  return outlines;
}

double GetWayToNext(const krPosition& position, double period) {
  const krPosition& next = position.GetNext();
  const double way = next.u - position.u;
  if (period == 0) return way;
  const auto goUpwards = [&](double to) { return mathdef::PositiveModulo(to - position.u, period); };
  const double upwards = goUpwards(next.u);
  bool goesUpwards;
  // An opening position has the colliding stretch on its right and the gap on its left, a closing
  // one the reverse. So from an opening end the way across the stretch goes up, and across the gap
  // it goes down.
  if (next.ray == position.ray) {
    const bool turnsAcrossGap = position.opens ? position.turnsAcrossGapAbove : position.turnsAcrossGapBelow;
    goesUpwards = position.opens != turnsAcrossGap;
  } else {
    // The outline may go more than half way round between two rays, but never past another end.
    goesUpwards = upwards <= goUpwards(position.GetChainedPosition(true).u);
  }
  return goesUpwards ? upwards : upwards - period;
}

std::vector<cadcam::kr2dPolyLine<double>> RaysToPolylines(const std::list<krRay>& rays) {
  std::vector<cadcam::kr2dPolyLine<double>> result;
  for (const std::vector<const krPosition*>& outline : TraceOutlines(rays)) {
    cadcam::kr2dPolyLine<double> polyline;
    for (const krPosition* position : outline) polyline.AddPoint(position->u, position->GetV());
    if (polyline.GetPoints().size() < 2) continue;
    polyline.Close();
    result.push_back(std::move(polyline));
  }
  return result;
}

}  // namespace RotConfSpace
