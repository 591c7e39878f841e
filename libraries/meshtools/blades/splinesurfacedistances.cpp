/*
 * Measures a spline surface at its own entries: the length along v for every u entry, and for
 * every v entry the two u values that lie far apart on the section. The tables feed the maps that
 * even out u and v.
 */
#include "meshtools/blades/splinesurfacedistances.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace meshtools {
namespace {

// Looks at the entries first, then more closely between the neighbours of the best one.
double FindFarthestU(const krAbstractSpline& spline, double from, double v) {
  const krAbstractSpline::Point start = spline.EvaluatePoint(from, v);
  const std::vector<double> entries = spline.GetUEntries();
  double farthest = 0, result = entries.front();
  // Only a greater distance wins, so ties keep the earlier u, and a section shrunk to a point
  // gives the first entry.
  const auto tryU = [&](double u) {
    const double distance = SquaredDistance(spline.EvaluatePoint(u, v), start);
    if (distance <= farthest) return false;
    farthest = distance;
    result = u;
    return true;
  };
  size_t best = 0;
  for (size_t i = 0; i < entries.size(); ++i) {
    if (tryU(entries[i])) best = i;
  }
  // The last entry of a closed surface repeats the first.
  const size_t count = entries.size() - (spline.IsUPeriodic() ? 1 : 0);
  const double center = entries[best];
  // Neighbours are taken across the seam: for entries 0, 0.25, 0.5, 0.75, 1 on a closed surface
  // and the best at 0, the search runs from -0.25 to 0.25, and u is brought back into the unit
  // range below.
  const double low = mathdef::WrapToNearest(center, entries[(best % count + count - 1) % count], 1);
  const double high = mathdef::WrapToNearest(center, entries[(best + 1) % count], 1);
  constexpr int kSteps = 1000;
  for (int i = 0; i <= kSteps && low <= high; ++i) {
    const double u = low + (high - low) * i / kSteps;
    tryU(u - std::floor(u));
  }
  return result;
}

}  // namespace

krSplineSurfaceDistanceMap DetermineSplineSurfaceDistances(const krAbstractSpline& spline) {
  krSplineSurfaceDistanceMap map{spline.GetUEntries(), spline.GetVEntries(), {}};
  for (const double u : map.uValues) {
    std::vector<double>& row = map.distances.emplace_back();
    krAbstractSpline::Point previous = spline.EvaluatePoint(u, 0);
    double length = 0;
    for (const double v : map.vValues) {
      const krAbstractSpline::Point point = spline.EvaluatePoint(u, v);
      // Straight distances are summed up, so the last value of a row is the length of the whole
      // line.
      length += Distance(previous, point);
      row.push_back(length);
      previous = point;
    }
  }
  return map;
}

krStartHalfTable DetermineStartAndHalfU(const krAbstractSpline& spline) {
  krStartHalfTable table;
  for (const double v : spline.GetVEntries()) {
    const double half = FindFarthestU(spline, 0, v);
    table.vValues.push_back(v);
    table.halfValues.push_back(half);
    // The second search starts from the point just found, which gives the end opposite to it. An
    // open surface keeps its start at 0.
    table.startValues.push_back(spline.IsUPeriodic() ? FindFarthestU(spline, half, v) : 0);
  }
  return table;
}

}  // namespace meshtools
