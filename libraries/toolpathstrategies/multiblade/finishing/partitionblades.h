// Splits the cuts round the blades of a layer as the job's finishing mode wants them.
#pragma once

#include <functional>

#include "toolpathstrategies/multiblade/cuts/krblade.h"

namespace RotConfSpace {

struct krBladePartition {
  bool opensLeadingEdge = false, opensTrailingEdge = false;
  double toolRadius = 0;
  // Finds the edges of closed cuts by the way that the channels take, which turns away from the meridian by
  // the angle at t. Else they are where t turns back.
  bool usesTwistAngle = false;
  std::function<double(double)> twistAngle = {};

  // What is finished. In a pocket the blades are its walls: their outer sides and very small blades are left
  // out.
  bool isPocket = false;
  bool keepsLeft = true, keepsRight = true;
  // The longest slice that runs this way comes first.
  enum class First { AsTheyAre, LeadingToTrailing, TrailingToLeading };
  First first = First::AsTheyAre;
  bool reversesBlades = false;
};
void DoPartitionBlades(krBlades& blades, const krBladePartition& partition);

}  // namespace RotConfSpace
