// The tilt rails of a layer: what a host gives along the blades, and the ways of tools that cut with their
// side.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krlayertool.h"

namespace RotConfSpace {

class krCutShaper;
class krLayerTilting;

class krLayerRails {
 public:
  krLayerRails(const krLayerTask& task, const krLayerTool& tool) : task_(task), tool_(tool) {}

  void DoCreateRails(krImpellerLayer& layer) const;
  void CreateRailsOfGivenBlades(krImpellerLayer& layer) const;
  // For a cut that only leads from one layer to the next.
  void CreateRailsOfTransition(krBlades& blades) const;
  void DoEraseCutsBehindMaterial(krImpellerLayer& layer) const;
  void DoAssignRulings(krImpellerLayer& layer) const;
  void DoCreateTiltRailsByPreTilting(const krCutShaper& shaper, const krLayerTilting& tilting,
                                     krImpellerLayer& layer) const;
  void DoApplyTiltLines(krImpellerLayer& layer) const;
  void DoFindContacts(krImpellerLayer& layer) const;

 private:
  const krLayerTask& task_;
  const krLayerTool& tool_;
};

}  // namespace RotConfSpace
