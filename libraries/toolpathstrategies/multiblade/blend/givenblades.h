// Blades that are made from curves instead of slices, for layers between others.
#pragma once

#include "toolpathstrategies/multiblade/blend/layercurves.h"

namespace RotConfSpace {

// With one cut whose balls stand on the curve.
std::shared_ptr<krBlade> MakeBladeAlongCurve(const cadcam::kr3dPolyLine<double>& curve, krSliceType type);

// Between the longest cuts of two layers: the share runs from 0 for a to 1 for b. Positions know where on the
// blade they are. Layers without cuts raise.
std::shared_ptr<krBlade> MorphLongestCuts(const krLongestCut& a, const krLongestCut& b, double share);

}  // namespace RotConfSpace
