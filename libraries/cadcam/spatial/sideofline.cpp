#include "cadcam/spatial/sideofline.h"

#include <cmath>

namespace cadcam {
namespace {

// A sum of numbers that is never rounded. Its terms don't overlap and grow, so that the last one that isn't 0
// has the sum's sign (J. R. Shewchuk, Adaptive Precision Floating-Point Arithmetic, 1997).
class ExactSum {
 public:
  void AddProduct(double a, double b) {
    const double product = a * b;
    Add(std::fma(a, b, -product));
    Add(product);
  }
  int GetSign() const {
    for (int i = count_; i-- > 0;) {
      if (terms_[i] != 0) return terms_[i] > 0 ? 1 : -1;
    }
    return 0;
  }

 private:
  void Add(double value) {
    for (int i = 0; i < count_; ++i) {
      const double sum = value + terms_[i], part = sum - value;
      terms_[i] = (value - (sum - part)) + (terms_[i] - part);
      value = sum;
    }
    terms_[count_++] = value;
  }

  double terms_[12];
  int count_ = 0;
};

}  // namespace

int GetSideOfLine(const krTPoint2d<double>& a, const krTPoint2d<double>& b, const krTPoint2d<double>& p) {
  const double left = (a.x - p.x) * (b.y - p.y), right = (a.y - p.y) * (b.x - p.x);
  const double area = left - right;
  // Beyond this, or where one product is 0, rounding can't change the sign.
  if (std::abs(area) > 4e-16 * (std::abs(left) + std::abs(right)) || left == 0 || right == 0) {
    return (area > 0) - (area < 0);
  }
  ExactSum sum;
  sum.AddProduct(a.x, b.y);
  sum.AddProduct(-a.y, b.x);
  sum.AddProduct(b.x, p.y);
  sum.AddProduct(-b.y, p.x);
  sum.AddProduct(p.x, a.y);
  sum.AddProduct(-p.y, a.x);
  return sum.GetSign();
}

}  // namespace cadcam
