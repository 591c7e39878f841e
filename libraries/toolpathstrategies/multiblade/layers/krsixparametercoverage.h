// The part of each layer that is machined: round the blades, and between the first and the last layer.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krcut.h"

class kr5axParams;

namespace RotConfSpace {

// Places are given by blade position u, 0 to 4 round a blade, and by v, 0 on one outermost layer and 1 on the
// other. The range of u goes over from one limit of v to the other, and stays as it is beyond them.
class krSixParameterCoverage {
 public:
  // From research switches of the job. Limits of u that lie out of range raise a krException.
  explicit krSixParameterCoverage(const kr5axParams& params);

  bool IsInside(double u, double v) const;
  // Where the cut enters and leaves the region, in turn, beginning with an entry. Positions without u or v
  // lie outside.
  std::vector<double> GetCoveredHeights(krCut& cut) const;

 private:
  struct Range {
    double low, high;
  };
  Range GetRange(double v) const;
  void AddCoveredHeights(const krToolPosition& from, const krToolPosition& to,
                         std::vector<double>& heights) const;

  double minV_, maxV_;
  Range atMinV_, atMaxV_;  // of u, from -8 to 4
};

}  // namespace RotConfSpace
