// How far a tip goes while its ball goes along a cut. Where a flat tip goes up to a blade, it stays behind
// while the tool turns, and catches up afterwards.
#pragma once

#include "mathdef/krlinearspline.h"

namespace RotConfSpace {

class krTipWay {
 public:
  // The next place: the part of its way that the ball has gone, from 0 to 1, and the tip's way up to there.
  void Add(double part, double way);

  // Half way between two ways of the same cut.
  static krTipWay GetMean(const krTipWay& a, const krTipWay& b);

  double GetLength() const { return length_; }
  double GetWay(double part) const { return ways_.Evaluate(part); }
  double GetPart(double way) const { return parts_.Evaluate(way); }

 private:
  mathdef::krLinearSpline<double, double> ways_, parts_;
  double length_ = 0;
};

}  // namespace RotConfSpace
