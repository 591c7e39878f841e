// Merges points that nearly coincide, so that curves that meet there get exactly the same end points.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

// Coordinates are merged along each axis for itself, also those of points far apart: each becomes the lowest
// one of its group, which reaches up from there by the tolerance.
//
// Each point comes with an id, such as the number of the curve that it lies on. First all points are
// inserted, then the set is finalized and answers.
class KR_EXPORT krUniquePointsSet {
 public:
  using Point = krTPoint2d<double>;

  explicit krUniquePointsSet(double tolerance) : tolerance_(tolerance) {}

  void Insert(const Point& p, size_t id);
  void Finalize();

  // The merged points, by ascending y, then x. The operations below give indices into this list.
  const std::vector<Point>& GetUniquePoints() const { return uniquePoints_; }
  // What the point was merged into. One that lies near no inserted point raises.
  size_t Find(const Point& p) const;
  // The merged points of an id, ascending; the id is no larger than the largest inserted one.
  std::span<const uint32_t> GetPoints(size_t id) const;

 private:
  struct Entry {
    size_t id;
    uint32_t point;  // in points_
  };

  void ValidateFinalization() const;
  size_t UnifyValue(double value, const std::vector<double>& sortedValues) const;
  std::vector<uint32_t> MergePoints();
  void CollectPointsById(const std::vector<uint32_t>& merged);

  const double tolerance_;
  bool isFinalized_ = false;
  std::vector<Point> points_;  // inserted ones; a point that follows itself is held once
  std::vector<Entry> entries_;
  std::vector<double> xs_, ys_;
  std::vector<Point> uniquePoints_;
  std::vector<uint32_t> pointsById_, firstById_;  // the points of id k start at the position firstById_[k]
};

}  // namespace cadcam
