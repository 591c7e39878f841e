// A function through samples, made of quadratic pieces.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "platform/os/krexport.h"

namespace RotConfSpace {

class KR_EXPORT krPiecewiseQuadraticMap {
 public:
  // The curvature is the coefficient of x^2 on the piece that starts here. It bends the piece between its two
  // samples, 0 leaves it straight.
  struct krSample {
    double x, y, curvature;
    friend bool operator==(const krSample&, const krSample&) = default;
  };

  krPiecewiseQuadraticMap() = default;
  // The samples ascend in x.
  explicit krPiecewiseQuadraticMap(std::vector<krSample> samples) : samples_(std::move(samples)) {}

  // A sample goes in front of others with the same x.
  void Insert(double x, double y, double curvature = 0);
  // Beyond the samples, the first and the last piece go on. 0 without samples.
  double Evaluate(double x) const;
  // The factor of x is positive.
  void Scale(double xFactor, double yFactor);

  const std::vector<krSample>& GetSamples() const { return samples_; }

 private:
  std::vector<krSample> samples_;
};

// Straight, then bending to level, then level, without a kink. Starts at (x, y); reversed it ends there, and
// still runs towards larger x.
struct krRamp {
  double x = 0, y = 0;
  double straightLength = 0, bendLength = 0, levelLength = 0;
  double slope = 0;  // of the straight part
  bool isReversed = false;
};
KR_EXPORT krPiecewiseQuadraticMap BuildRampMap(const krRamp& ramp);

struct KR_EXPORT krQuadraticFit {
  double a, b, c;  // y = a x^2 + b x + c

  // The x differ.
  static krQuadraticFit ThroughThreePoints(double x1, double y1, double x2, double y2, double x3, double y3);
};

}  // namespace RotConfSpace
