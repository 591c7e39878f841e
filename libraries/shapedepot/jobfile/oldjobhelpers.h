// What the conversions of old jobs share.
#pragma once

#include <typeinfo>

#include "shapedepot/jobfile/oldjobs.h"

template <class... Tools>
bool IsOneOf(const cadcam::krTool& tool) {
  return ((typeid(tool) == typeid(Tools)) || ...);
}

inline void AddLostData(krLostData& lostData, int32_t code) {
  lostData.push_back({L"BinLostData", code});
}
