// Turns the cuts that clear a layer's channels into slices of the engine.
#pragma once

#include <vector>

#include "misc/krupdatehandlerexecutant.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/output/krcutconverter.h"

namespace RotConfSpace {

class krChannelCutConverter {
 public:
  // All must outlive the converter.
  krChannelCutConverter(const kr5axParams& params, const krVariableOffsetter& offsetter,
                        krTPContactInfoStash& contacts)
      : params_(params), offsetter_(offsetter), contacts_(contacts) {}

  // One slice for each cut.
  void AddCuts(const krImpellerLayer& layer, int layerIndex, interact::krUpdateHandlerExecutant& progress,
               pass& layerPass);

 private:
  // The ways of the tool, one for each part of the cut, are found where they aren't known.
  slice BuildSlice(const krImpellerLayer& layer, const krChannelCut& cut,
                   const cadcam::krTPGenericAttributes& attributes,
                   std::vector<std::vector<krToolStop>>& ways, krTPContactInfoStash& contacts) const;
  double GetFeedRatePercent(const krPlannedCut& cut) const;

  const kr5axParams& params_;
  const krVariableOffsetter& offsetter_;
  krTPContactInfoStash& contacts_;
};

}  // namespace RotConfSpace
