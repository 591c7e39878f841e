// Turns between cuts that the tool links without going up.
#pragma once

#include <memory>
#include <vector>

#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"

namespace RotConfSpace {

// Cuts are tilted one by one. Where one ends and the next begins beside it or below, the tool would swing
// round on the short way between them, in full material: it turns along these cuts instead, as far as there
// is room for that.
class krTurnsOfLinks {
 public:
  krTurnsOfLinks(const kr5axParams& params, double toolDiameter);

  // The next paths of the job, in the order of machining: those of one layer. Between them there are links,
  // and none within them.
  void Spread(const krImpellerLayer& layer, const std::vector<krBlade>& paths);

 private:
  double longestInLayer_, longestBetweenLayers_;
  krBlade last_;  // path of the layer above
};

}  // namespace RotConfSpace
