// Lays cuts that were made from curves onto the surfaces of the wheel.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/layers/krlayertool.h"

namespace RotConfSpace {

class krCutPlacer {
 public:
  krCutPlacer(const krLayerTask& task, const krLayerTool& tool) : task_(task), tool_(tool) {}

  void DoProjectCuts(krBlades& blades) const;
  // The same for a way that leads from one layer to the next.
  void DoPlaceTransition(krBlade& blade) const;

 private:
  void DoProjectCuts(krBlade& blade) const;
  double GetHeight(const krToolPosition::Point& center) const;  // of a ball above the layer

  const krLayerTask& task_;
  const krLayerTool& tool_;
};

}  // namespace RotConfSpace
