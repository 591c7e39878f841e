// The outlines of the areas where a tool collides, from the slicer's rays.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "engine/slicer/krrotaryconfigurationspace.h"

namespace RotConfSpace {

// Every outline once, clockwise, from the position that comes first in the order of the rays.
KR_EXPORT std::vector<std::vector<const krPosition*>> TraceOutlines(const std::list<krRay>& rays);

// How far u changes from a position to the next one on its outline. On a periodic layer the way may lead
// across the ends of its range; a period of 0 stands for other layers.
KR_EXPORT double GetWayToNext(const krPosition& position, double period);

// The outlines as closed polylines with x = u and y = v, for layers that aren't periodic. Equal points that
// follow each other become one; an outline of a single point is left out.
KR_EXPORT std::vector<cadcam::kr2dPolyLine<double>> RaysToPolylines(const std::list<krRay>& rays);

}  // namespace RotConfSpace
