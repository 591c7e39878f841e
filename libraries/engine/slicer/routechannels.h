// The ways through the free areas of a configuration space, one for each channel.
#pragma once

#include <vector>

#include "engine/slicer/findareas.h"

namespace RotConfSpace {

// An area that a way passes, and the number of this way among all that pass there, from left to right.
struct krRouteStop {
  size_t area;
  int index;
};
using krRoute = std::vector<krRouteStop>;  // upwards

// The fewest ways that pass every area, but for those that no channel needs: areas shorter than a tenth of
// the tool's radius, and blind ends shorter than the radius. Ways go from areas that nothing leads into to
// areas that lead nowhere, and never cross.
std::vector<krRoute> RouteChannels(const std::vector<const krArea*>& areas,
                                   const std::vector<krAreaPassage>& passages, double toolRadius);

// For each area the borders between the ways that share it, from left to right: places across the area, 0 to
// 1, by t.
std::vector<std::vector<krSelectedArea::Border>> SplitSharedAreas(const std::vector<const krArea*>& areas,
                                                                  const std::vector<krRoute>& routes,
                                                                  bool splitsAtFraction);

}  // namespace RotConfSpace
