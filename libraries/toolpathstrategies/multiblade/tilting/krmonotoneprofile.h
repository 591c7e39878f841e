// A smooth curve of two angles over the length of a cut. Between samples that rise or fall it does so too;
// beside a peak it may go a little higher.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"

class krMonotoneProfile {
 public:
  using Value = cadcam::krTPoint2d<double>;
  struct krSample {
    double t;
    Value value;
  };

  // The samples ascend, at least one. With a period the curve goes on round it: x, an azimuth, by the shorter
  // way.
  explicit krMonotoneProfile(const std::vector<krSample>& samples, double period = 0);

  // Straight on before the first sample, along the last piece behind the last one.
  Value GetValue(double t) const;

 private:
  std::vector<krSample> samples_;
  std::vector<Value> slopes_;
};
