// Turns an impeller job into its machining layers.
//
// PrepareWheel finds the wheel, CountLayers the number of layers, and krLayerMaker makes the layers. What
// only some jobs need has an object of its own: blends, swarf passes, and what the host is asked for.
#pragma once

#include "toolpathstrategies/multiblade/layers/krimpellerlayerdescriber.h"
#include "toolpathstrategies/multiblade/layers/krlayermaker.h"

class krOnTheFly5axDataHandler;

namespace RotConfSpace {

class krBlendLayers;

class krImpellerMultiLayerCreator {
 public:
  // What is referred to must outlive the creator. Raises for tools that are no mills with a round or flat
  // end.
  krImpellerMultiLayerCreator(const kr5axParams& params, const kr5axGeoSet& geoSet, const C5AxisTool& tool,
                              const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress,
                              krOnTheFly5axDataHandler& onTheFlyDataHandler, krOnTheFly5axData& onTheFlyData,
                              const misc::krAutoPointer<krTiltCache>& tiltCache = {});

  // Once for each creator. Empty when there is nothing to machine.
  misc::krAutoPointer<krMultiLayerRotConfSpace> Create();

  // Ready for collision checks. Empty before Create.
  const krWheel& GetWheel() const { return wheel_; }

 private:
  using Layer = krLayerMaker::Layer;
  using Layers = krLayerMaker::Layers;

  void CreateLayers(Layers& layers);
  void ClearFeetOfFillets(krBlendLayers& blends);
  void CreateHubLayers(Layers& layers);
  void CreateBlendBetweenLayers(Layers& layers);
  void CreateShroudLayers(Layers& layers);
  int GetFinalCutLevels() const;
  void AddFinalCutLevels(int count, krLayerMaker::Series& series, Layers& layers) const;
  void TiltLayers(Layers& layers) const;
  void WarnOfRests(const Layers& layers) const;

  const krImpellerTask task_;
  krOnTheFly5axDataHandler& onTheFlyDataHandler_;
  krOnTheFly5axData& onTheFlyData_;
  krLayerProgress progress_;
  krImpellerLayerDescriber describer_;
  krWheel wheel_;
  krImpellerLayerProgression progression_;
  krLayerMaker maker_;
};

}  // namespace RotConfSpace
