/*
 * Collects a channel's wall ends from the blades beside its free areas, where the first part of a
 * split area borders the left wall and the last part the right one.
 */
#include "toolpathstrategies/multiblade/roughing/setwallends.h"

namespace RotConfSpace {

void SetWallEnds(const krImpellerLayer& layer, krRoughingArea& area) {
  // Left wall in 0 and 1, right wall in 2 and 3, in opposite order; ends this far out leave a wall
  // open.
  std::vector<double> ts = {-1e308, 1e308, 1e308, -1e308};
  bool isFound = false;
  const auto copy = [&](uint64_t id, bool isLeftWall) {
    for (const auto& blade : layer.GetBlades()) {
      const std::vector<double>& own = blade->GetSysPtTVals();
      if (own.size() < 4 || !blade->areas.count({id, isLeftWall})) continue;
      const int first = isLeftWall ? 0 : 2;
      ts[first] = own[first];
      ts[first + 1] = own[first + 1];
      isFound = true;
    }
  };
  for (const auto& [t, free] : area.freeAreas) {
    if (free.splitIndex == 0) copy(free.id, true);
    if (free.splitIndex + 1 == free.splitCount) copy(free.id, false);
  }
  if (isFound) area.SetSysPtTVals(ts);
}

}  // namespace RotConfSpace
