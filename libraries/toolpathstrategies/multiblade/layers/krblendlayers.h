// The layers that finish the corner between blades and hub.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/blend/krnewblendfinishcreator.h"
#include "toolpathstrategies/multiblade/blend/layercurves.h"
#include "toolpathstrategies/multiblade/blend/planblendfinish.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayerdescriber.h"
#include "toolpathstrategies/multiblade/layers/krlayermaker.h"

namespace RotConfSpace {

class krBladeFinder;

class krBlendLayers {
 public:
  using Layer = krLayerMaker::Layer;
  using Layers = krLayerMaker::Layers;

  // All must outlive the object.
  krBlendLayers(const krImpellerTask& task, const krPreparedWheel& wheel,
                const krImpellerLayerDescriber& describer, krLayerMaker& maker)
      : task_(task), wheel_(wheel), describer_(describer), maker_(maker) {}

  double MeasureFilletRadius() { return GetFilletRadius(*CreateCornerLayer()); }  // 0 without fillets

  // Both once for each object.
  void CreateBlendFinishLayers(Layers& layers);
  void CreateNewBlendFinishLayers(Layers& layers);

 private:
  // Also finds the corner's cut and the fillet, by which all others are described.
  krBlendFinishInput MeasureBlendFinish();
  krBlendFinishInput::Curves GetCurves(const Layer& layer, double ballRadius) const;
  krBlendFinishInput::Curves GetReferenceCurves();
  krImpellerLayerInfo DescribeCut(double offset) const;
  Layer ProbeCut(double offset, bool isCoarse);
  std::vector<krImpellerLayerInfo> DescribeCuts(const std::vector<krBlendCut>& cuts);
  // On which a helix comes to each of them.
  std::vector<krImpellerLayerInfo> DescribeTransitions(const std::vector<krBlendCut>& cuts) const;

  // Round one blade, for each layer.
  using Rounds = std::vector<std::shared_ptr<krBlade>>;
  std::vector<Rounds> CreateAllNewBlendFinishRounds();
  Rounds CreateNewBlendFinishRounds();  // the measured blade
  // Round blades with equally many rounds.
  Layers CreateNewBlendFinishLayers(const std::vector<Rounds>& blades);
  krNewBlendFinishCreator::Input MeasureNewBlendFinish();

  // Of the blade that is measured. It is coarse unless it is that of the reference tool.
  Layer MeasureLayer(krImpellerLayerInfo info);
  double GetFilletRadius(const krImpellerLayer& inCorner) const;
  // Where the tool that cut before runs round the blade, so much higher than on the hub.
  Layer CreateReferenceLayer(double rise = 0);
  // Whether it left no more in the fillet than stays between the cuts of this job.
  bool HasReferenceCutFillet(krImpellerLayer& inCorner);
  // How much higher it has to go to pass between the measured blade and its neighbours.
  double FindReferenceRise(const krLongestCut& nearTo);
  // Where the ball touches hub and blades.
  Layer CreateCornerLayer();
  // Many layers are measured, but only the cuts at one blade: from then on they have no other.
  void MeasureBlade(const krBladeFinder& finder, size_t blade);
  // The blade that this cut runs round. If it runs round several ones, but not round the whole part, all are
  // measured.
  void MeasureBladeAt(const krLongestCut& longest);
  meshtools::krMeshPointer MakeHub(const krImpellerLayer& onHub, double offset) const;

  const krImpellerTask& task_;
  const krPreparedWheel& wheel_;
  const krImpellerLayerDescriber& describer_;
  krLayerMaker& maker_;
  misc::krAutoPointer<krWheel> measuredBlade_;  // empty: all blades
  krLongestCut cutInCorner_;
  double filletRadius_ = 0;
  bool isReferenceHeldUp_ = false;  // by neighbours, anywhere round a blade that was measured
};

}  // namespace RotConfSpace
