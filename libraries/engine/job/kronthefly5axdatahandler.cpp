/*
 * Default answers for hosts that override only some exchanges: each method returns true, so a
 * calculation isn't refused, and leaves its output arguments untouched, so proposed lines stay as
 * they came.
 */
#include "engine/job/kronthefly5axdatahandler.h"

bool krOnTheFly5axDataHandler::ExchangeImpellerRoughingTiltData(const krImpellerRoughingTiltPositions&,
                                                                krImpellerRoughingTiltLines&) {
  return true;
}

bool krOnTheFly5axDataHandler::ExchangeImpellerFinishingTiltData(const krImpellerFinishingTiltPositions&,
                                                                 krImpellerFinishingTiltLines&) {
  return true;
}

bool krOnTheFly5axDataHandler::ExchangeResearchData(const std::vector<double>&, std::vector<double>&,
                                                    const uint64_t&) {
  return true;
}

bool krOnTheFly5axDataHandler::ExchangeAutomaticTiltingData(unsigned int) {
  return true;
}

// Virtual in the class, so a derived handler can be deleted through a base pointer.
krOnTheFly5axDataHandler::~krOnTheFly5axDataHandler() = default;
