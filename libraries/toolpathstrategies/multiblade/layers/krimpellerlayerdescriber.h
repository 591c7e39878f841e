// What the layers of an impeller job are to be, by their numbers.
//
// Layers that are counted from the hub have the lowest number at the hub, the others at the shroud.
#pragma once

#include "params/krimpellerparamshelper.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayerinfo.h"

class krImpellerMachLayerDefParams;
class krImpellerOffsetAndClearanceParams;

namespace RotConfSpace {

class krImpellerLayerDescriber {
 public:
  explicit krImpellerLayerDescriber(const kr5axParams& params);

  // From now on layers keep so much farther off the hub.
  void RaiseHub(double height) { hubOffset_ += height; }

  // Of count layers. Those of a helical path know that they are the lowest or the highest one; the highest is
  // machined first. Extra moves a layer up, in mm or in layers.
  krImpellerLayerInfo DescribeHubOffsetLayer(int layer, int count, double extra = 0) const;
  krImpellerLayerInfo DescribeBlendBetweenLayer(int layer, int count, double extra = 0) const;
  krImpellerLayerInfo DescribeShroudOffsetLayer(int layer, int count) const;

  // Midway between a layer and the one before.
  krImpellerLayerInfo DescribeHubOffsetTransition(int layer, int count) const;
  krImpellerLayerInfo DescribeBlendBetweenTransition(int layer, int count) const;
  krImpellerLayerInfo DescribeShroudOffsetTransition(int layer) const;

  // Of blend finishing: positive offsets lead up from the hub, negative ones away from the blade.
  krImpellerLayerInfo DescribeBlendLayer(double offset) const;
  krImpellerLayerInfo DescribeReferenceToolLayer(krReferenceTool tool) const;

 private:
  krImpellerLayerInfo Describe(double hubOffset, double shroudOffset, double blendValue) const;
  double GetLayerDistance() const;

  const kr5axParams& params_;
  const krImpellerMachLayerDefParams& layers_;
  double hubOffset_, shroudOffset_;
  // From the lowest layer between hub and shroud to the highest.
  double blendStart_, blendRange_;
};

}  // namespace RotConfSpace
