// Clears the channels of a layer: makes the cuts that are planned for them.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "misc/krupdatehandlerexecutant.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/output/krchannelcuts.h"
#include "toolpathstrategies/multiblade/output/krcutconverter.h"

namespace RotConfSpace {

class krRoughingCutCreator {
 public:
  // All must outlive the creator.
  krRoughingCutCreator(const kr5axParams& params, const krVariableOffsetter& offsetter,
                       krTPContactInfoStash& contacts, double toolRadius)
      : params_(params), offsetter_(offsetter), contacts_(contacts), toolRadius_(toolRadius) {}

  struct Left {
    bool isTorn = false;          // something was cut that can't be reached as a whole
    bool hasGaps = false;         // torn and lost cuts leave more than lies between cuts anyway
    bool hasWideGaps = false;     // and more than a strip as wide as a cut
    bool isOtherEndOpen = false;  // from which cuts would reach some of that
  };
  // Makes the cuts of a layer, which may be changed until they are created.
  const krChannelCuts& Plan(krImpellerLayer& layer);
  // One slice for each cut, and another one for what lies behind a break.
  Left CreateRoughingCuts(krImpellerLayer& layer, int layerIndex,
                          interact::krUpdateHandlerExecutant& progress, pass& layerPass);
  // Whether a channel of any layer so far had nothing that can be reached.
  bool HasEmptiedAreas() const { return hasEmptiedAreas_; }

 private:
  // The ways of the tool, one for each part of the cut, are found where they aren't known.
  slice BuildSlice(const krImpellerLayer& layer, const krChannelCut& cut,
                   const cadcam::krTPGenericAttributes& attributes,
                   std::vector<std::vector<krToolStop>>& ways, krTPContactInfoStash& contacts) const;
  double GetFeedRatePercent(const krRoughingCut& cut) const;

  const kr5axParams& params_;
  const krVariableOffsetter& offsetter_;
  krTPContactInfoStash& contacts_;
  double toolRadius_;
  std::map<const krImpellerLayer*, std::unique_ptr<krChannelCuts>> planned_;
  bool hasEmptiedAreas_ = false;
};

}  // namespace RotConfSpace
