// Lays out the cuts of channels so that one pattern repeats round the hub.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

class kr5axParams;

namespace RotConfSpace {

// Its settings are research switches of the job.
class krHubShiftPatternCreator {
 public:
  krHubShiftPatternCreator(const misc::krAutoPointer<krToolPositionCreator>& creator,
                           const kr5axParams& params);

  // Gives the areas what changes their slices later: these keep a part of the channel only, and stay between
  // its walls. Near the walls the tool may have to stand higher.
  void Prepare(krImpellerLayer& layer) const;
  // Makes both walls of each area copies of one slice between them, turned apart. Comes after Prepare.
  void RotatePatterns(krImpellerLayer& layer) const;

 private:
  // The part of a channel that is covered: across it from v to v, and along it as fractions of its length.
  struct Cover {
    double minV, maxV;
    double minUAtMinV, maxUAtMinV, minUAtMaxV, maxUAtMaxV;
  };
  struct Flare {
    double distance, offset;  // from the walls; how much higher the tool stands there
  };
  static std::shared_ptr<krSlice> TrimSlice(const krSlice& slice, double v, const Cover& cover,
                                            const krSlice& first, const krSlice& last);

  misc::krAutoPointer<krToolPositionCreator> creator_;
  double guideV_;
  Cover cover_;
  Flare flare_;
};

}  // namespace RotConfSpace
