/*
 * Gives an operation its share of the whole progress: from the nearest end listed before it up to
 * its own.
 */
#include "engine/cuts/krtpoperationsprogressdata.h"

misc::krAutoPointer<interact::krUpdateHandlerExecutant>
krTpOperationsProgressData::GetZeroProgressUpdateHandler(int operation, const misc::krstring& name,
                                                         uint64_t stepCount) const {
  // With ends {4: 0.5, 10: 0.6}, operation 10 gets 0.5 to 0.6, and 18, which isn't listed, 0.6 to
  // 0.6.
  const auto own = ends_.lower_bound(operation);
  const double start = own == ends_.begin() ? 0 : std::prev(own)->second;
  const double end = own != ends_.end() && own->first == operation ? own->second : start;
  return calculation_->CreateChild(name, stepCount, start, end);
}
