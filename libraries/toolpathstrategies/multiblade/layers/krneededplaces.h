// Leaves out of a layer's cuts what a larger ball or another layer has cut.
#pragma once

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krlayertask.h"

namespace RotConfSpace {

class krNeededPlaces {
 public:
  explicit krNeededPlaces(const krLayerTask& task) : task_(task) {}

  void DoLeaveOutCutPlaces(krImpellerLayer& layer) const;

 private:
  bool HasReferenceCut(const krContactAndNormalFinder& finder, const krToolPosition& position) const;
  krBallWays MarkNeededPlaces(const krContactAndNormalFinder& finder,
                              const cadcam::kr3dDistCalcPolyLineOpt& spareWays, krCut& cut) const;
  void ShortenCut(krCut& cut) const;

  const krLayerTask& task_;
};

}  // namespace RotConfSpace
