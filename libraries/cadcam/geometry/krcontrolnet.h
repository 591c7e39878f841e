// Rectangular nets of control points, weights and points, as NURBS surfaces have them.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

// Homogeneous: the coordinates are multiplied by the weight.
struct krControlPoint {
  double x = 0, y = 0, z = 0, weight = 0;
  friend bool operator==(const krControlPoint&, const krControlPoint&) = default;
};

// In the parameter plane of a surface.
struct krUVControlPoint {
  double u = 0, v = 0, weight = 0;
  friend bool operator==(const krUVControlPoint&, const krUVControlPoint&) = default;
};

// New elements are zero. A net has at least one row and one column: a count of 0 raises 2350.
template <class Element>
class krControlNet {
 public:
  krControlNet(size_t rows, size_t columns) { Resize(rows, columns); }
  // Elements that fit keep their values.
  void Resize(size_t rows, size_t columns) {
    if (rows == 0 || columns == 0) throw krcadcamException(2350);
    rows_.resize(rows);
    for (auto& row : rows_) row.resize(columns);
  }
  size_t GetRowCount() const { return rows_.size(); }
  size_t GetColumnCount() const { return rows_.front().size(); }
  std::vector<Element>& operator[](size_t row) { return rows_[row]; }
  const std::vector<Element>& operator[](size_t row) const { return rows_[row]; }
  friend bool operator==(const krControlNet&, const krControlNet&) = default;

 private:
  std::vector<std::vector<Element>> rows_;
};

using kr2dControlMatrix = krControlNet<krControlPoint>;
using kr2dWeightMatrix = krControlNet<double>;
using kr2dPoint3dMatrix = krControlNet<krTPoint3d<double>>;

}  // namespace cadcam
