// Where the cuts of a layer begin and end, and which positions they keep.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krlayertool.h"

namespace RotConfSpace {

class krCutShaper {
 public:
  krCutShaper(const krLayerTask& task, const krLayerTool& tool) : task_(task), tool_(tool) {}

  // A pattern of cuts that repeats round the hub, for trials: tools aren't tilted then.
  void DoPrepareHubShiftPattern(krImpellerLayer& layer) const;
  void DoRotatePatterns(krImpellerLayer& layer) const;
  void DoFindMaxSectionWidth(krImpellerLayer& layer, bool withOffset) const;

  void DoSmoothOffsettedTool(krImpellerLayer& layer) const;
  void OpenClosedCuts(krImpellerLayer& layer) const;
  void DoTrimSlices(krImpellerLayer& layer) const;
  void DoFindFilletRadius(krImpellerLayer& layer) const;
  void DoExtendSlices(krImpellerLayer& layer) const;
  void DoEndBesideCollars(krImpellerLayer& layer) const;
  void DoDistributePoints(krImpellerLayer& layer, bool createsPositions) const;
  void DoCheckHubCutsOnly(krImpellerLayer& layer) const;

 private:
  const krLayerTask& task_;
  const krLayerTool& tool_;
};

}  // namespace RotConfSpace
