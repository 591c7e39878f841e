/*
 * Interpolates offsets linearly, along the blade within a table and then between the two tables
 * around a layer.
 */
#include "platform/tpengine/impeller/krvariableoffsetter.h"

#include <algorithm>
#include <iterator>

namespace RotConfSpace {

double krVariableOffsetter::GetOffset(double bladePosition, double v) const {
  if (tables.empty()) return 0;
  const double u = std::clamp(bladePosition, 0.0, 4.0);
  // The range may also fall: from 10 to 0, v = 8 gives 0.2. Equal ends would divide by zero.
  const double place = firstV == lastV ? 0 : (v - firstV) / (lastV - firstV);
  const auto above = tables.lower_bound(place);
  if (above == tables.begin()) return above->second.Evaluate(u);
  const auto below = std::prev(above);
  if (above == tables.end()) return below->second.Evaluate(u);
  return (below->second.Evaluate(u) * (above->first - place) +
          above->second.Evaluate(u) * (place - below->first)) /
         (above->first - below->first);
}

}  // namespace RotConfSpace
