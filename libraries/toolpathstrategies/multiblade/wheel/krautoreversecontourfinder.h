// The profile of a hub, in the direction that has the blades to its right.
#pragma once

#include "meshtools/revolved/profilecontour.h"

namespace RotConfSpace {

struct krAutoReverseContourFinder {
  struct Found {
    krProfile profile;
    bool isReversed = false;  // it runs from the upper end of the hub to the lower one
  };

  // Without blades the profile runs upwards.
  static Found FindContourAutoReverse(const meshtools::krMeshes& hub, const meshtools::krMeshes& blades,
                                      const cadcam::krTPoint3d<double>& origin,
                                      const cadcam::krTPoint3d<double>& axis, bool seenFromLeft);
};

}  // namespace RotConfSpace
