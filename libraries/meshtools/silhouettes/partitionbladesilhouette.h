// A blade as it looks from its wheel's axis: the outline that it sweeps, cut into its sides.
#pragma once

#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

struct krBladeSilhouette {
  using PolyLine = cadcam::kr2dPolyLine<double>;

  PolyLine outline;  // closed, in radius and height
  // Both edges run from the hub to the tip, the top from the trailing to the leading edge. The trailing edge
  // is the one nearer to the start of the hub's profile.
  PolyLine trailingEdge, leadingEdge, top;
  misc::krAutoPointer<krContour> topContour;
  double rootLength = 0;  // along the hub, from edge to edge
};

// The tolerance is that of the outline's gaps. Meshes without extent raise, and so does an empty hub. The
// blade stands on the side of the hub's profile on which more of it lies: one whose root is longer needs to
// be known to stand on the right.
KR_EXPORT krBladeSilhouette PartitionBladeSilhouette(const cadcam::krTPoint3d<double>& origin,
                                                     const cadcam::krTPoint3d<double>& axis,
                                                     const meshtools::krMeshes& meshes, const krContour& hub,
                                                     double tolerance, bool isBladeToTheRight = false);

}  // namespace RotConfSpace
