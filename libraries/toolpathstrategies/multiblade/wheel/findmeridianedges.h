// The edges of blades as they look from the axis, for adaptive roughing.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

struct krMeridianEdge {
  cadcam::kr2dPolyLine<double> line;  // in radius and height, from the hub to the tip
  // Of the line between its ends in space, in radians: by how much it turns about the axis, and its angle to
  // the axis.
  double lean = 0, inclination = 0;
};

// The trailing edge, one for all blades, then the leading edges by their places along the hub. Edges closer
// to each other than a hundredth of the root's length are one, and so are those with the same place. Nothing
// if a blade ends in a corner, as a single triangle does.
std::vector<krMeridianEdge> FindMeridianEdges(const std::vector<meshtools::krMeshes>& blades,
                                              const cadcam::krTCylCoordSpace<double>& space,
                                              const krContour& hub, double rootLength);

}  // namespace RotConfSpace
