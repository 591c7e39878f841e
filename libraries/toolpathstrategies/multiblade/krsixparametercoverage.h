// Restricts the cuts of an impeller job to a part of the blades.
#pragma once

#include <vector>

#include "platform/tpengine/impeller/krslice.h"

class kr5axParams;

namespace RotConfSpace {

// Places are given by u, the blade position from 0 to 4, and by v, which runs from the first layer to the
// last one. The part is a range of u at one v, another range at another v, and changes evenly between the
// two; beyond them it stays as it is.
class krSixParameterCoverage {
 public:
  // Reads the job's research switches. Raises for a range of u beyond 0 to 4.
  explicit krSixParameterCoverage(const kr5axParams& params);

  bool IsInside(double u, double v) const;
  // How much of the straight way from the first place to the second, the shorter one round the blade, lies
  // before the part: 0 to 1.
  double GetEntryFraction(double u1, double v1, double u2, double v2) const;

  // Where the cut enters the part, where it leaves it, and so on. Places that have no u or v lie outside.
  // Gives the cut its heights.
  std::vector<double> GetCoveredHeights(krCut& cut) const;
  // Appends what lies inside to the slice, one cut for each stretch. The cut itself is used up.
  void SplitCut(const std::shared_ptr<krCut>& cut, krSlice& pieces) const;

 private:
  struct Range {
    double min, max;
  };
  bool IsInside(const krToolPosition& position) const;
  double GetCrossing(const krToolPosition& from, const krToolPosition& to) const;
  // How far v lies on the way between the two limits: 0 to 1.
  double GetBlend(double v) const;
  Range GetRange(double blend) const;

  double minV_, maxV_;
  Range atMinV_, atMaxV_;  // of u; may lie one or two turns below 0
};

}  // namespace RotConfSpace
