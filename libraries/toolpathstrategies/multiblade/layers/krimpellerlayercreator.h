// Turns one layer of an impeller job into cuts.
//
// The layer is sliced, and the walls that the slicer finds become slices round the blades and along the
// channels.
#pragma once

#include <string>

#include "toolpathstrategies/multiblade/layers/krarcclearing.h"
#include "toolpathstrategies/multiblade/layers/krcutplacer.h"
#include "toolpathstrategies/multiblade/layers/krcutshaper.h"
#include "toolpathstrategies/multiblade/layers/krlayerrails.h"
#include "toolpathstrategies/multiblade/layers/krlayerslicer.h"
#include "toolpathstrategies/multiblade/layers/krlayertilting.h"
#include "toolpathstrategies/multiblade/layers/krneededplaces.h"

namespace RotConfSpace {

class krImpellerLayerCreator {
 public:
  krImpellerLayerCreator(krLayerTask::Shared& shared, const krImpellerLayerInfo& info)
      : task_(shared, info) {}

  // Once for each creator. The layer is never empty, but has no cuts where nothing is left at its offsets.
  misc::krAutoPointer<krImpellerLayer> Create();

  // See krLayerTool.
  cc::krCollOpPartsParams MakeToolPartsBlock(double angle, double extraClearance) const {
    return tool_.MakeToolPartsBlock(angle, extraClearance);
  }

 private:
  // The steps, in their order
  void TakeGivenBlades(krImpellerLayer& layer) const;  // instead of slicing
  void ArrangeCuts(krImpellerLayer& layer);
  void PrepareTilting(krImpellerLayer& layer) const;
  void FinishCuts(krImpellerLayer& layer);          // the steps from here on
  void PlanContacts(krImpellerLayer& layer) const;  // of barrels

  bool NeedsRails() const;
  void ShowContour() const;
  void Show(const krImpellerLayer& layer, const std::string& step) const;

  const krLayerTask task_;
  const krLayerTool tool_{task_};
  const krLayerSlicer slicer_{task_, tool_};
  const krCutPlacer placer_{task_, tool_};
  const krCutShaper shaper_{task_, tool_};
  const krNeededPlaces neededPlaces_{task_};
  const krLayerRails rails_{task_, tool_};
  krLayerTilting tilting_{task_, tool_};
  const krArcClearing clearing_{task_, tool_, tilting_};
  // The way back along channels is made from the finished cuts.
  bool reversesFinishedCuts_ = false;
};

}  // namespace RotConfSpace
