/*
 * Replaces normals that turn sharply against their neighbours by a blend of the nearest good ones.
 * Peaks are found first, on the unchanged normals, and close ones are then joined into runs that
 * are bridged as a whole. The first and last normals are never changed, as each run needs a point
 * on both sides.
 */
#include "meshtools/blades/fixcutnormals.h"

#include <algorithm>
#include <cmath>

namespace meshtools {
namespace {

std::vector<size_t> FindPeaks(const std::vector<CutPoint>& points, const std::vector<double>& u,
                              double threshold) {
  constexpr double kShortest = 1e-6;
  // How sharply the normal turns on the way to the next point.
  const auto getTurn = [&](size_t i) {
    // A turn of 60 degrees over a step of 0.001 gives 0.5 / 0.001 = 500; kShortest keeps equal u
    // from dividing by zero.
    return (1 - points[i].normal.Dot(points[i + 1].normal)) / std::max(u[i + 1] - u[i], kShortest);
  };
  std::vector<size_t> peaks;
  for (size_t i = 1; i + 1 < points.size(); ++i) {
    if (getTurn(i - 1) + getTurn(i) > threshold) peaks.push_back(i);
  }
  return peaks;
}

}  // namespace

void FixCutNormals(std::vector<CutPoint>& points, const std::vector<double>& u,
                   const krNormalPeakLimits& limits) {
  KR_ASSERT(u.size() >= points.size());
  const std::vector<size_t> peaks = FindPeaks(points, u, limits.threshold);
  for (size_t i = 0; i < peaks.size(); ++i) {
    const size_t before = peaks[i] - 1;
    // Moves i to the last peak of the run, while before stays ahead of the first: peaks 4, 5 and 6
    // are bridged from 3 to 7.
    while (i + 1 < peaks.size() &&
           (peaks[i + 1] == peaks[i] + 1 || u[peaks[i + 1]] - u[peaks[i]] < limits.gap))
      ++i;
    const size_t behind = peaks[i] + 1;
    const double width = u[behind] - u[before];
    if (width <= 0) continue;
    for (size_t j = before + 1; j < behind; ++j) {
      const double part = (u[j] - u[before]) / width;
      points[j].normal = (points[before].normal * (1 - part) + points[behind].normal * part).Normalized();
    }
  }
}

}  // namespace meshtools
