#include "nurbs/kit/bsplinebasis.h"

#include <algorithm>

namespace kit {
namespace {

// From the functions of one degree less to the derivatives of the functions of this degree.
void Differentiate(const double* knots, size_t span, int degree, double* values) {
  double previous = 0;
  for (int r = 0; r < degree; ++r) {
    const double slope = degree * values[r] / (knots[span + r + 1] - knots[span + r + 1 - degree]);
    values[r] = previous - slope;
    previous = slope;
  }
  values[degree] = previous;
}

}  // namespace

size_t BsplineBasis::FindSpan(double t, Side side) const {
  const auto first = knots_.begin() + degree_, last = knots_.end() - 1 - degree_;
  // The first knot that ends the span, among those behind the domain's start.
  auto end = side == Side::Right ? std::upper_bound(first, last, t) : std::lower_bound(first, last, t);
  if (side == Side::Left && *end == *first) end = std::upper_bound(end, last, *first);
  if (end == last) end = std::lower_bound(first, last, *last);
  return static_cast<size_t>(end - knots_.begin()) - 1;
}

void BsplineBasis::Evaluate(size_t span, double t, int order, BasisValues& values) const {
  const double* knots = knots_.data();
  double current[kMaxDegree + 1] = {1};
  for (int degree = 0;; ++degree) {
    // The functions of a lower degree are where the derivatives start from.
    if (degree_ - degree <= order) std::copy_n(current, degree + 1, values[degree_ - degree]);
    if (degree == degree_) break;
    double carried = 0;
    for (int r = 0; r <= degree; ++r) {
      const double right = knots[span + r + 1], left = knots[span + r - degree];
      // Exact at both ends, so that curves pass their end points to the last bit.
      const double share = (t - left) / (right - left) * current[r];
      current[r] = carried + (current[r] - share);
      carried = share;
    }
    current[degree + 1] = carried;
  }
  for (int k = 1; k <= order; ++k) {
    if (k > degree_) std::fill_n(values[k], degree_ + 1, 0.0);
    for (int degree = degree_ - k + 1; k <= degree_ && degree <= degree_; ++degree) {
      Differentiate(knots, span, degree, values[k]);
    }
  }
}

}  // namespace kit
