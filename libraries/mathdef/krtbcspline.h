// A smooth map from (u, v) that passes through the nodes of a grid: bicubic patches that meet without kinks.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <vector>

#include "misc/krexception.h"

namespace mathdef {

template <class Value>
class krTBCSpline {
 public:
  struct Grid {
    std::vector<double> uParams, vParams;  // at least two each, ascending
    std::vector<Value> values;             // row by row: all u of the first v, then those of the next
    // The first and the last u are the same place, where the map goes on without a kink.
    bool isClosed = false;
  };

  krTBCSpline() = default;
  explicit krTBCSpline(Grid grid);

  const std::vector<double>& GetUParams() const { return grid_.uParams; }
  const std::vector<double>& GetVParams() const { return grid_.vParams; }
  const Value& GetValue(size_t u, size_t v) const { return grid_.values[v * grid_.uParams.size() + u]; }
  bool IsClosed() const { return grid_.isClosed; }
  const Grid& GetGrid() const { return grid_; }

  // The value, or its derivative of these orders. Outside of the grid the patches at its border go on.
  Value Evaluate(double u, double v, int uOrder = 0, int vOrder = 0) const;

 private:
  using Coefficients = std::array<std::array<Value, 4>, 4>;  // of s^k * t^l, from the patch's first corner
  struct Node {
    Value value, du, dv, duv;
  };

  Node GetNode(size_t u, size_t v) const;
  Coefficients GetPatch(size_t u, size_t v) const;
  static size_t FindInterval(const std::vector<double>& params, double value);
  // Of order 0 to 2.
  static Value EvaluateCubic(const std::array<Value, 4>& c, double x, int order);

  Grid grid_;
  std::vector<Coefficients> patches_;
};

template <class Value>
krTBCSpline<Value>::krTBCSpline(Grid grid) : grid_(std::move(grid)) {
  const size_t columns = grid_.uParams.size(), rows = grid_.vParams.size();
  KR_ASSERT(columns > 1 && rows > 1 && grid_.values.size() == columns * rows);
  patches_.reserve((columns - 1) * (rows - 1));
  for (size_t v = 0; v + 1 < rows; ++v) {
    for (size_t u = 0; u + 1 < columns; ++u) patches_.push_back(GetPatch(u, v));
  }
}

// Differences between the neighbours on both sides; at a border between the node and its one neighbour.
template <class Value>
typename krTBCSpline<Value>::Node krTBCSpline<Value>::GetNode(size_t u, size_t v) const {
  const std::vector<double>&us = grid_.uParams, &vs = grid_.vParams;
  const size_t last = us.size() - 1;
  const size_t before = v == 0 ? 0 : v - 1, after = std::min(v + 1, vs.size() - 1);
  const double height = vs[after] - vs[before];
  const bool isSeam = grid_.isClosed && (u == 0 || u == last);
  const size_t left = isSeam ? last - 1 : u == 0 ? 0 : u - 1;
  const size_t right = isSeam ? 1 : std::min(u + 1, last);
  const double width = isSeam ? us[last] - us[left] + us[right] - us[0] : us[right] - us[left];
  // What the two ends of a closed row differ by is no slope.
  const auto across = [&](size_t row) {
    const Value way = GetValue(right, row) - GetValue(left, row);
    return isSeam ? way + (GetValue(last, row) - GetValue(0, row)) : way;
  };
  return {GetValue(u, v), across(v) / width, (GetValue(u, after) - GetValue(u, before)) / height,
          (across(after) - across(before)) / (width * height)};
}

template <class Value>
typename krTBCSpline<Value>::Coefficients krTBCSpline<Value>::GetPatch(size_t u, size_t v) const {
  const double width = grid_.uParams[u + 1] - grid_.uParams[u],
               height = grid_.vParams[v + 1] - grid_.vParams[v];
  // The cubic with these values and slopes at 0 and at the length.
  const auto getCubic = [](const Value& start, const Value& startSlope, const Value& end,
                           const Value& endSlope, double length) {
    const Value mean = (end - start) / length;
    return std::array<Value, 4>{start, startSlope, (mean * 3 - startSlope * 2 - endSlope) / length,
                                (startSlope + endSlope - mean * 2) / (length * length)};
  };
  const Node corners[2][2] = {{GetNode(u, v), GetNode(u + 1, v)}, {GetNode(u, v + 1), GetNode(u + 1, v + 1)}};
  std::array<Value, 4> values[2], slopes[2];
  for (int i = 0; i < 2; ++i) {
    const auto& [start, end] = corners[i];
    values[i] = getCubic(start.value, start.du, end.value, end.du, width);
    slopes[i] = getCubic(start.dv, start.duv, end.dv, end.duv, width);
  }
  Coefficients patch;
  for (int k = 0; k < 4; ++k)
    patch[k] = getCubic(values[0][k], slopes[0][k], values[1][k], slopes[1][k], height);
  return patch;
}

template <class Value>
size_t krTBCSpline<Value>::FindInterval(const std::vector<double>& params, double value) {
  const auto end = std::lower_bound(params.begin() + 1, params.end() - 1, value);
  return static_cast<size_t>(end - params.begin()) - 1;
}

template <class Value>
Value krTBCSpline<Value>::EvaluateCubic(const std::array<Value, 4>& c, double x, int order) {
  if (order == 0) return ((c[3] * x + c[2]) * x + c[1]) * x + c[0];
  if (order == 1) return (c[3] * (3 * x) + c[2] * 2) * x + c[1];
  return c[3] * (6 * x) + c[2] * 2;
}

template <class Value>
Value krTBCSpline<Value>::Evaluate(double u, double v, int uOrder, int vOrder) const {
  const size_t column = FindInterval(grid_.uParams, u), row = FindInterval(grid_.vParams, v);
  const Coefficients& patch = patches_[row * (grid_.uParams.size() - 1) + column];
  const double s = u - grid_.uParams[column], t = v - grid_.vParams[row];
  std::array<Value, 4> alongU;
  for (int k = uOrder; k < 4; ++k) alongU[k] = EvaluateCubic(patch[k], t, vOrder);
  return EvaluateCubic(alongU, s, uOrder);
}

}  // namespace mathdef
