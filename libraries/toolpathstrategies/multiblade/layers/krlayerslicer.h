// Finds the walls of a layer, and makes slices of them: round the blades and along the channels.
#pragma once

#include "engine/slicer/krrotaryconfigurationspace.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krlayertool.h"

namespace RotConfSpace {

class krCollCheck2Manifold;

class krLayerSlicer {
 public:
  krLayerSlicer(const krLayerTask& task, const krLayerTool& tool) : task_(task), tool_(tool) {}

  void DoCreateConfigurationSpace(krRotaryConfigurationSpace& space) const;
  // Adaptive paths keep farther off the walls. False where the job asks for no more.
  bool DoCreateOffsetConfigurationSpace(const krRotaryConfigurationSpace& space,
                                        krRotaryConfigurationSpace& offsetSpace) const;
  // Channels on both sides of a splitter share the room in front of it: one clears all of it, the others end
  // there.
  void DivideSharedAreas(krRotaryConfigurationSpace& space) const;
  void DoConvertRoughingFlows(const krRotaryConfigurationSpace& space, krImpellerLayer& layer) const;
  void DoConvertBladeFlows(const krRotaryConfigurationSpace& space, krImpellerLayer& layer) const;
  // Points along the first cut of each blade, so close that straight lines between them keep the tolerance.
  void DoCreateTiltRailsFromCuts(krImpellerLayer& layer) const;

 private:
  void Slice(const misc::krAutoPointer<krCollCheck2Manifold>& manifold,
             krRotaryConfigurationSpace& space) const;
  bool IsWithinBlade(const krToolPosition& position) const;
  bool IsWithinBlade(const krRotaryConfigurationSpace& space, const krFlow& flow) const;
  void EraseHiddenBlades(krBlades& blades) const;

  const krLayerTask& task_;
  const krLayerTool& tool_;
};

}  // namespace RotConfSpace
