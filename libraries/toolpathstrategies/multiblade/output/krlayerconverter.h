// Turns the finished layers of an impeller job into passes, slices and contours of the engine.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "misc/krupdatehandlerexecutant.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krleftovers.h"
#include "toolpathstrategies/multiblade/output/krchannelcutconverter.h"
#include "toolpathstrategies/multiblade/output/krcutconverter.h"
#include "toolpathstrategies/multiblade/tool/freestretches.h"
#include "toolpathstrategies/multiblade/tool/krbarrelrests.h"

namespace RotConfSpace {

class krLayerConverter {
 public:
  // All must outlive the converter.
  krLayerConverter(const kr5axParams& params, const krVariableOffsetter& offsetter,
                   krTPContactInfoStash& contacts);
  krLayerConverter(const krLayerConverter&) = delete;
  krLayerConverter& operator=(const krLayerConverter&) = delete;

  // One pass for all, and one slice for each path.
  void AddSwarfPaths(const krMultiLayerRotConfSpace::SwarfPaths& paths, TPCuts& cuts);
  // Mostly one pass for each layer, whose channels lose their cuts. Adds what the tool leaves that doesn't
  // touch all that its ball would.
  void AddLayers(const krMultiLayerRotConfSpace::Layers& layers, interact::krUpdateHandlerExecutant& progress,
                 TPCuts& cuts, krLeftovers& leftovers);

 private:
  void AddChannels(krImpellerLayer& layer, int layerIndex, interact::krUpdateHandlerExecutant& progress,
                   pass& layerPass);
  void AddBlades(krImpellerLayer& layer, int layerIndex, interact::krUpdateHandlerExecutant& progress,
                 pass& layerPass, TPCuts& cuts);
  krFreeStretches LeaveOutNarrowPlaces(const std::vector<krToolStop>& stops, const krImpellerLayer& layer);
  // The contour that a cut continues; empty without one.
  misc::krAutoPointer<CContour> FindHelix(const krCut& cut, const krStaticPosCreator& creator,
                                          TPCuts& cuts) const;

  const kr5axParams& params_;
  krCutConverter converter_;
  krChannelCutConverter channelCutConverter_;
  krCutConverter::Options options_;
  std::optional<krBarrelRests> barrelRests_;
  double maxAngleChange_;
  bool isHelical_;
  // Where the tip would stand at the end of a helix if the tool didn't go up to the blade, which it does in
  // its own way on each layer.
  std::map<const CContour*, CIntersectionPoint::Point> cutEnds_;
};

// Marks contours on which the tool anywhere leans against its motion by less than the angle, in radians.
void MarkSteepContours(TPCuts& cuts, double minLeadAngle);

}  // namespace RotConfSpace
