// The B-spline functions over a knot vector, with their derivatives.
#pragma once

#include <cstddef>
#include <span>

#include "platform/os/krexport.h"

namespace kit {

// Higher degrees are refused: their curves can't be computed in double precision.
inline constexpr int kMaxDegree = 31;
inline constexpr int kMaxOrder = 3;
inline constexpr double kBinomials[kMaxOrder + 1][kMaxOrder + 1] = {{1}, {1, 1}, {1, 2, 1}, {1, 3, 3, 1}};

// Which span a knot belongs to: the one that starts there, or the one that ends there. At the ends of the
// domain both give the span inside.
enum class Side { Right, Left };

struct Interval {
  double low = 0, high = 0;
  double GetLength() const { return high - low; }
  double Clamp(double t) const { return t < low ? low : t > high ? high : t; }
  friend bool operator==(const Interval&, const Interval&) = default;
};

// Values and derivatives of the functions that aren't zero in a span: [order][function]. The first function
// belongs to the control point span - degree.
using BasisValues = double[kMaxOrder + 1][kMaxDegree + 1];

// A view: the knots must outlive it. They don't fall, and the domain isn't empty.
class KR_EXPORT BsplineBasis {
 public:
  BsplineBasis(std::span<const double> knots, int degree) : knots_(knots), degree_(degree) {}

  Interval GetDomain() const { return {knots_[degree_], knots_[knots_.size() - 1 - degree_]}; }
  // The last knot of the span with t; t lies in the domain. The span is never empty.
  size_t FindSpan(double t, Side side = Side::Right) const;
  // The smallest knot beyond t, at most the domain's end.
  double GetSpanEnd(double t) const { return knots_[FindSpan(t) + 1]; }
  // Derivatives of an order above the degree are zero.
  void Evaluate(size_t span, double t, int order, BasisValues& values) const;

 private:
  std::span<const double> knots_;
  int degree_;
};

}  // namespace kit
