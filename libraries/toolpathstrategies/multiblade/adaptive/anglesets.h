// Sets of angles, in radians, from which the tilts of neighbouring cuts are chosen.
//
// A set is a list of intervals (krparameterintervals.h). Azimuths lie in [-pi, pi]; an interval that crosses
// pi is stored as two.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "collision/collmap/krsweeppolyset.h"

namespace RotConfSpace {

using krAngleSet = std::vector<double>;

struct krAngleRange {
  double low = 1e308, high = -1e308;  // azimuths may go on beyond pi

  bool IsEmpty() const { return low > high; }
  double GetMiddle() const { return (low + high) / 2; }
  void Extend(double angle) {
    low = std::min(low, angle);
    high = std::max(high, angle);
  }
  krAngleRange Shifted(double angle) const { return {low + angle, high + angle}; }
  krAngleRange Grown(double margin) const { return {low - margin, high + margin}; }
};
krAngleRange Intersect(const krAngleRange& a, const krAngleRange& b);

// The angle of the set closest to this one.
std::optional<double> FindNearestAngle(const krAngleSet& set, double angle);
std::optional<double> FindNearestAzimuth(const krAngleSet& set, double azimuth);

// What the set and the range have in common: its longest interval, or of azimuths the one closest to the
// reference.
krAngleRange FindLongestPiece(const krAngleSet& set, const krAngleRange& range);
krAngleRange FindNearestAzimuthPiece(const krAngleSet& set, const krAngleRange& range, double reference);

// The polar angles at which the region has any width worth speaking of.
krAngleSet GetWidePolarAngles(const collMap::krSweepPolySet& region);

}  // namespace RotConfSpace
