// A smooth function through samples that rises and falls with them.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"

namespace mathdef {

// Between samples the function rises or falls as they do. In the first interval, and beside samples at which
// they turn, it may swing out.
class KR_EXPORT krMonotoneCubicSpline {
 public:
  krMonotoneCubicSpline() = default;
  // The samples (x, value) ascend by x; there are at least two.
  explicit krMonotoneCubicSpline(const std::vector<cadcam::krTPoint2d<double>>& samples);

  // Goes on straight below the first sample, and with the last piece beyond the last. 0 without samples.
  double Evaluate(double x) const;

  // On the piece that ends at a record the function is ((cubic s + quadratic) s + slope) s + value, with
  // s = x - the record's x.
  struct Record {
    double x, value, slope, cubic, quadratic;
  };
  const std::vector<Record>& GetRecords() const { return records_; }

 private:
  std::vector<Record> records_;
};

}  // namespace mathdef
