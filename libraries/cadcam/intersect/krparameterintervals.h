// Sets of intervals of the real line, such as the parts of a curve that survive a cut.
//
// A set of k intervals is the list [start 0, end 0, start 1, end 1, ...], ascending and disjoint, each start
// below its end.
#pragma once

#include <vector>

#include "platform/os/krexport.h"

namespace cadcam::krContourArcFitterInternal {

// Stands for infinity where an interval has no end.
inline constexpr double kIntervalLimit = 5e307;

// Adds [low, high] to the set; intervals no farther apart than the tolerance become one.
KR_EXPORT void AddInterval(std::vector<double>& set, double low, double high, double tolerance = 0);
// Keeps what the set has in common with the other one, in pieces longer than the tolerance.
KR_EXPORT void IntersectIntervals(std::vector<double>& set, const std::vector<double>& other,
                                  double tolerance = 0);
// Removes [low, high] from the set; of an interval that it cuts, parts no longer than the tolerance go too.
KR_EXPORT void SubtractInterval(std::vector<double>& set, double low, double high, double tolerance = 0);

// Where a t + b >= 0.
KR_EXPORT std::vector<double> SolveLinearInequality(double a, double b);
// Where a t^2 + b t + c >= 0.
KR_EXPORT std::vector<double> SolveSquareInequality(double a, double b, double c);

}  // namespace cadcam::krContourArcFitterInternal
