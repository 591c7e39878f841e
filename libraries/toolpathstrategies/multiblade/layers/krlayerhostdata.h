// What the layers of an impeller job take from the host, and offer it: how tools lean along the blades, and
// how far they keep off.
#pragma once

#include <vector>

#include "engine/job/krimpellertiltdata.h"
#include "toolpathstrategies/multiblade/layers/krlayermaker.h"

class krOnTheFly5axDataHandler;

namespace RotConfSpace {

class krLayerHostData {
 public:
  // All must outlive the object.
  krLayerHostData(const krImpellerTask& task, const krWheel& wheel, krLayerMaker& maker,
                  krOnTheFly5axDataHandler& handler, krOnTheFly5axData& data)
      : task_(task), wheel_(wheel), maker_(maker), onTheFlyDataHandler_(handler), onTheFlyData_(data) {}

  // Both return false when the job ends without a toolpath: because the host refuses how tools lean along the
  // blades, or because it only asked for rails to give offsets along.
  bool ExchangeTiltDataWithHost();
  bool SetupVariableOffsets(krMultiLayerRotConfSpace& space);

 private:
  using Layer = krLayerMaker::Layer;

  Layer CreateTiltRailLayer(bool isAtShroud, bool isCoarse);
  // The place is 0 at the hub and 1 at the blades' tips, or at the ends of the stripe that is machined.
  void CreateVariableOffsetRail(double place, std::vector<krImpellerOffsetRail>& rails,
                                std::vector<krImpellerOffsetValues>& values);
  misc::krAutoPointer<krVariableOffsetter> MakeVariableOffsetter() const;

  const krImpellerTask& task_;
  const krWheel& wheel_;
  krLayerMaker& maker_;
  krOnTheFly5axDataHandler& onTheFlyDataHandler_;
  krOnTheFly5axData& onTheFlyData_;
};

}  // namespace RotConfSpace
