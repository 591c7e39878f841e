// Many points, each of which leaves once a mill has reached it.
#pragma once

#include "trials/millshape.h"

namespace trials {

// Points in space, found by the boxes that they lie in.
class Cloud {
 public:
  void Add(const Point& p) { points.push_back(p); }
  // Call it once, after the last Add: points added later are in no cell, and the cells aren't
  // emptied before they are filled.
  void Sort() {
    Box all;
    for (const Point& p : points) all.Extend(p);
    low_ = all.min;
    // One more than the quotient: a cloud 8 wide has its farthest point in cell 8 / 4 = 2, which
    // is the third.
    for (int k = 0; k < 3; ++k) count_[k] = 1 + static_cast<int>((all.max[k] - all.min[k]) / kSize);
    cells_.resize(static_cast<size_t>(count_[0]) * count_[1] * count_[2]);
    for (uint32_t i = 0; i < points.size(); ++i) {
      std::array<int, 3> cell{};
      for (int k = 0; k < 3; ++k) cell[k] = static_cast<int>((points[i][k] - low_[k]) / kSize);
      cells_[GetIndex(cell)].push_back(i);
    }
  }
  // Those within a distance of the body; visit(index) returns whether the point stays.
  template <class Visit>
  void VisitNear(const Pose& pose, const Body& body, double distance, const Visit& visit) {
    if (points.empty()) return;
    const double reach = std::max(body.lowRadius, body.highRadius) + body.round + distance;
    std::array<int, 3> first{}, last{};
    for (int k = 0; k < 3; ++k) {
      const double a = pose.tip[k] + pose.axis[k] * body.low, b = pose.tip[k] + pose.axis[k] * body.high;
      first[k] = std::max(0, static_cast<int>(std::floor((std::min(a, b) - reach - low_[k]) / kSize)));
      last[k] =
          std::min(count_[k] - 1, static_cast<int>(std::floor((std::max(a, b) + reach - low_[k]) / kSize)));
    }
    // Half the diagonal of a cell is 0.866 of its edge, about 3.46, so no point within the
    // distance lies in a cell whose middle is farther off than this.
    const double slack = distance + kSize * 0.8661;
    for (int x = first[0]; x <= last[0]; ++x) {
      for (int y = first[1]; y <= last[1]; ++y) {
        for (int z = first[2]; z <= last[2]; ++z) {
          auto& cell = cells_[GetIndex({x, y, z})];
          if (cell.empty()) continue;
          const Point middle = low_ + Point(x + 0.5, y + 0.5, z + 0.5) * kSize;
          if (body.GetDistance(pose, middle) > slack) continue;
          // Whole cells are handed over, so visit may be given points beyond the distance. An
          // index it turns down is gone for good, but the point keeps its place in the list, so
          // the other indices stay valid.
          std::erase_if(cell, [&](uint32_t i) { return !visit(i); });
        }
      }
    }
  }
  template <class Visit>
  void VisitAll(const Visit& visit) const {
    for (const auto& cell : cells_) {
      for (const uint32_t i : cell) visit(i);
    }
  }

  std::vector<Point> points;

 private:
  using Box = cadcam::kr3dBoundingBox<double>;
  static constexpr double kSize = 4;
  // z runs fastest: with counts of 2, 3 and 4 the cell {1, 2, 3} gets (1 * 3 + 2) * 4 + 3 = 23,
  // the last of 24.
  size_t GetIndex(const std::array<int, 3>& cell) const {
    return (static_cast<size_t>(cell[0]) * count_[1] + cell[1]) * count_[2] + cell[2];
  }

  Point low_;
  std::array<int, 3> count_{};
  std::vector<std::vector<uint32_t>> cells_;
};

}  // namespace trials
