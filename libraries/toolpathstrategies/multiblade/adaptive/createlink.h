// Joins two paths on a layer without corners.
#pragma once

#include "toolpathstrategies/multiblade/adaptive/krimpprim.h"

namespace RotConfSpace {

// A circle that begins at a place and into its direction; it turns towards larger angles of the circle, or
// smaller.
krImpPrimPtr CreateTangentArc(const misc::krAutoPointer<krCachedContour>& profile,
                              const krImpPrim::Place& start, double radius, bool isPositive, double length);

struct krLinkOptions {
  double radius = 1;
  bool isTowardsLargerAngles = true;  // of the part: where the way across leads
  bool isShortest = true;             // the way between them; else it's straight in a and b
};
// From the end of one path to the start of another: along a circle, across, and along a second circle.
// Circles that never run into the wanted direction raise a krException.
krImpPrimPtr CreateLink(const misc::krAutoPointer<krCachedContour>& profile, const krImpPrim& from,
                        const krImpPrim& to, const krLinkOptions& options);

}  // namespace RotConfSpace
