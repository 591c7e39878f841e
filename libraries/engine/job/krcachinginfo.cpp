/*
 * Checks the values of a cache record before they are stored, and searches the records for an
 * action.
 */
#include "engine/job/krcachinginfo.h"

#include <algorithm>

#include "params/krtpengineex.h"

void krCachedOperationInfo::SetType(const Type& type) {
  // Count is the first invalid value: 14 passes, 15 raises. The enum is unsigned, so a negative
  // number cast to it is refused too.
  if (type >= Type::Count) throw kr5axParamsEx(30200, L"Invalid cached operation type");
  type_ = type;
}

void krCachedOperationInfo::SetRunIndex(const int& index) {
  if (index < 1) throw kr5axParamsEx(30202, L"Invalid cached operation run index");
  runIndex_ = index;
}

void krCachedOperationInfo::SetCacheFileAction(const CacheFileAction& action) {
  if (action >= CacheFileAction::Count) throw kr5axParamsEx(30204, L"Invalid cache file action");
  cacheFileAction_ = action;
}

bool krCachingInfo::HasOperationsWithCacheFileAction(
    const krCachedOperationInfo::CacheFileAction& action) const {
  return std::any_of(begin(), end(), [&](const krCachedOperationInfo& operation) {
    return operation.GetCacheFileAction() == action;
  });
}
