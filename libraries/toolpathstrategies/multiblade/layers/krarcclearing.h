// Clears the channels of a layer in arcs of steady engagement.
#pragma once

#include <memory>

#include "toolpathstrategies/multiblade/adaptive/kradaptivetilter.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krlayertilting.h"

namespace RotConfSpace {

// Both makers are private helpers of the one public call, which is const: the layer passed to it
// is what it may change.
class krArcClearing {
 public:
  krArcClearing(const krLayerTask& task, const krLayerTool& tool, const krLayerTilting& tilting)
      : task_(task), tool_(tool), tilting_(tilting) {}

  void DoCreateAdaptiveRoughCuts(krImpellerLayer& layer) const;

 private:
  std::shared_ptr<const cc::krCollOpMeshSet> MakeHolderChecker() const;
  krAdaptiveTilter MakeAdaptiveTilter(const krImpellerLayer& layer) const;

  // Held by reference, so task, tool and tilting must outlive the object.
  const krLayerTask& task_;
  const krLayerTool& tool_;
  const krLayerTilting& tilting_;
};

}  // namespace RotConfSpace
