// Through this class a host takes part in a running calculation. It derives a class, overrides what it wants
// to see or change, and hands it to the job.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/os/krexport.h"

class krImpellerFinishingTiltLines;
class krImpellerFinishingTiltPositions;
class krImpellerRoughingTiltLines;
class krImpellerRoughingTiltPositions;

// False means that the host refuses: an impeller calculation then ends without a toolpath.
class KR_EXPORT krOnTheFly5axDataHandler {
 public:
  // The lines come with a proposal. Where the host gives none, those in the job's on-the-fly data count,
  // also from an earlier calculation: krShapeDepot::SetOnTheFly5axData with new data takes them away.
  virtual bool ExchangeImpellerRoughingTiltData(const krImpellerRoughingTiltPositions& positions,
                                                krImpellerRoughingTiltLines& lines);
  virtual bool ExchangeImpellerFinishingTiltData(const krImpellerFinishingTiltPositions& positions,
                                                 krImpellerFinishingTiltLines& lines);
  // No calculation calls these two.
  virtual bool ExchangeResearchData(const std::vector<double>& input, std::vector<double>& output,
                                    const uint64_t& id);
  virtual bool ExchangeAutomaticTiltingData(unsigned int data);
  virtual ~krOnTheFly5axDataHandler();
};
