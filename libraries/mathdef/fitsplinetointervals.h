// A smooth curve that keeps within bounds.
#pragma once

#include <span>

#include "mathdef/krexactspline.h"

namespace mathdef {

struct krValueInterval {
  double low = 0, high = 0;
};

// With this flag FitSplineToIntervals starts with one sample, in the middle of the narrowest interval.
inline constexpr uint32_t kBuildFromNarrowest = 4;

// Adds samples until the spline passes through the interval at each parameter. The parameters ascend, within
// the period of a periodic spline. Of krSplineBuildMode, kBuildFromFirst, kBuildFromLast, kBuildKeepSpline
// and kBuildThinOut have an effect. Where intervals at one parameter have nothing in common, the spline
// passes between them. Different counts of parameters and intervals change nothing.
KR_EXPORT void FitSplineToIntervals(krExactSpline<double, double>& spline, std::span<const double> parameters,
                                    std::span<const krValueInterval> intervals, uint32_t mode);

}  // namespace mathdef
