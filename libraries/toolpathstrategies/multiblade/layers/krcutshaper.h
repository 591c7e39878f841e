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

  // A tool that keeps nearly the same distance from hub and blades may follow the waves where these meet.
  // Only beside the hub.
  void DoSmoothOffsettedTool(krImpellerLayer& layer) const;
  // Where blades are finished all round their cuts begin at an edge, otherwise they are split there.
  void OpenClosedCuts(krImpellerLayer& layer) const;
  // Back from the edges of the blades, as far as the job asks.
  void DoTrimSlices(krImpellerLayer& layer) const;
  // Only beside the hub: a ball that touches hub and blades at once tells.
  void DoFindFilletRadius(krImpellerLayer& layer) const;
  // Beyond the edges of the blades.
  void DoExtendSlices(krImpellerLayer& layer) const;
  // In front of what stands out of the hub beside the blades: beyond it nothing is missing, as that is the
  // part itself.
  void DoEndBesideCollars(krImpellerLayer& layer) const;
  // Keeps as many positions as the tolerance needs.
  void DoDistributePoints(krImpellerLayer& layer, bool createsPositions) const;
  // Whether all of the layer lies on the hub.
  void DoCheckHubCutsOnly(krImpellerLayer& layer) const;

 private:
  const krLayerTask& task_;
  const krLayerTool& tool_;
};

}  // namespace RotConfSpace
