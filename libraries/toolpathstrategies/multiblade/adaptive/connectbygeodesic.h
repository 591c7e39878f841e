// Shortest ways on a layer.
#pragma once

#include <optional>

#include "toolpathstrategies/multiblade/adaptive/krimpprim.h"

namespace RotConfSpace {

// From a place into a direction, to an end of the profile, once round the part, or to the angle that is
// given. A way that leaves the profile otherwise raises a krException.
krImpPrimPtr ShootGeodesic(const krCachedContour& profile, const krImpPrim::Place& start,
                           std::optional<double> bEnd);
// To another place: the shortest way, or where none is found the one that is straight in a and b. Nothing
// when both places are one.
krImpPrimPtr ConnectByGeodesic(const krCachedContour& profile, double aStart, double bStart, double aEnd,
                               double bEnd);

}  // namespace RotConfSpace
