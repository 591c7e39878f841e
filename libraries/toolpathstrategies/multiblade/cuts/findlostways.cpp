/*
 * Samples the planned ways in steps of at most a tenth of the reach and adds up the pieces whose
 * middle stays at least the reach away from the made ways.
 */
#include "toolpathstrategies/multiblade/cuts/findlostways.h"

#include <cmath>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/longestrun.h"

namespace RotConfSpace {

krLostWays FindLostWays(const krBallWays& planned, const krBallWays& made, double reach) {
  cadcam::kr3dDistCalcPolyLineOpt toMade;
  for (const auto& way : made) toMade.AddPolyLine(way);
  toMade.Init();
  krLostWays lost;
  std::vector<krToolPosition::Point> places;
  std::vector<char> areLost;
  for (const auto& way : planned) {
    const auto& points = way.GetPoints();
    for (size_t i = 1; i < points.size(); ++i) {
      // The reach must be positive. A length of 2.5 at a reach of 10 gives three pieces, sampled
      // at their middles; points that coincide give none.
      const double length = Distance(points[i - 1], points[i]), count = std::ceil(length / (0.1 * reach));
      for (double k = 0.5; k < count; ++k) {
        double distance = reach;
        places.push_back(points[i - 1] + (points[i] - points[i - 1]) * (k / count));
        toMade.UpdateMinDistance(places.back(), distance);
        areLost.push_back(distance >= reach);
        if (areLost.back()) lost.length += length / count;
      }
    }
  }
  if (const auto middle = mathdef::FindMiddleOfLongestRun(areLost)) lost.middle = places[*middle];
  return lost;
}

}  // namespace RotConfSpace
