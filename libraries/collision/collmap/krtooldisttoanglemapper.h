// How far a tool reaches off its axis, seen from a pivot on the axis.
#pragma once

#include <algorithm>
#include <bit>
#include <vector>

#include "collision/checking/krcolltool.h"

namespace collMap {

using krToolContour = std::vector<cadcam::krTPoint2d<double>>;

// The largest radius over the height above the tip, from the axis to the axis. Lenses and barrels are left
// out, and meshes raise a krException. Arcs become chords within the tolerance, or 180 of them where that
// isn't enough.
KR_EXPORT krToolContour GetToolContour(const cc::krCollTool& tool, double tolerance = 0);

// A point touches a tool that turns about the pivot if the angle between the axis and the way from the pivot
// to the point is no larger than the one given here for the point's distance from the pivot.
class KR_EXPORT krToolDistToAngleMapper {
 public:
  // The pivot is the centre of a ball at this height above the tip. Points of the tool within the radius and
  // the margin don't count.
  krToolDistToAngleMapper(const cc::krCollTool& tool, double ballRadius, double pivotHeight, double margin);

  // In radians; 0 beyond the reach.
  double GetAngle(double distance) const;
  double GetLargestAngle(double fromDistance, double toDistance) const;
  // Sooner told: no less than that, and hardly more.
  double GetAngleBound(double fromDistance, double toDistance) const {
    const size_t first = GetCell(fromDistance), count = GetCell(toDistance) + 1 - first;
    const auto level = static_cast<size_t>(std::bit_width(count)) - 1;
    const float* bounds = &bounds_[level * kCells + first];
    return std::max(bounds[0], bounds[count - (size_t{1} << level)]);
  }
  // The largest distance of a point of the tool; 0 for an empty one.
  double GetReach() const { return table_.empty() ? 0 : table_.back().x; }
  // The distances within a range at which a plane may touch the tool that is this far from the pivot: at a
  // corner of its profile, or where that bends away.
  std::vector<double> GetTouchingDistances(double planeDistance, double from, double to) const;
  // The distances at which the angle is larger than on both sides.
  const std::vector<double>& GetPeaks() const { return peaks_; }

 private:
  struct Corner {
    double distance, slopeBefore, slopeAfter;  // of the angle
  };

  static constexpr size_t kCells = 4096;
  size_t GetCell(double distance) const {
    return static_cast<size_t>(
        static_cast<int>(std::clamp((distance - start_) * cellsPerLength_, 0.0, kCells - 1.0)));
  }
  size_t FindKey(double distance) const;
  double GetAngle(double distance, size_t key) const;
  void FindBounds();
  void FindCorners();

  std::vector<cadcam::krTPoint2d<double>> table_;  // distance and angle
  std::vector<size_t> cells_;                      // where in the table to begin, by even parts of its range
  double start_ = 0, cellsPerLength_ = 0;
  std::vector<float> bounds_;                 // level after level, of 2^level cells from each one on
  std::vector<std::vector<double>> largest_;  // of 2^level entries from each one on
  std::vector<Corner> corners_;               // where the angle bends down
  std::vector<double> peaks_;
};

}  // namespace collMap
