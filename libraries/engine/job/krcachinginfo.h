// Which operations of a calculation have their result in a cache file.
#pragma once

#include <cstdint>
#include <vector>

#include "misc/krstring.h"

// Setters raise kr5axParamsEx for a value that is out of range and keep the old one.
class KR_EXPORT krCachedOperationInfo {
 public:
  enum class Type : uint32_t { Count = 15 };            // operations are numbered 0 to 14
  enum class CacheFileAction : uint32_t { Count = 6 };  // 0 to 5

  const Type& GetType() const { return type_; }
  void SetType(const Type& type);
  const int& GetRunIndex() const { return runIndex_; }  // from 1
  void SetRunIndex(const int& index);
  const misc::krstring& GetCacheFileName() const { return cacheFileName_; }
  void SetCacheFileName(const misc::krstring& name) { cacheFileName_ = name; }
  const uint32_t& GetCacheFileSize() const { return cacheFileSize_; }
  void SetCacheFileSize(const uint32_t& size) { cacheFileSize_ = size; }
  const CacheFileAction& GetCacheFileAction() const { return cacheFileAction_; }
  void SetCacheFileAction(const CacheFileAction& action);

 private:
  Type type_{};
  int runIndex_ = 1;
  misc::krstring cacheFileName_;
  uint32_t cacheFileSize_ = 0;
  CacheFileAction cacheFileAction_{};
};

class KR_EXPORT krCachingInfo : public std::vector<krCachedOperationInfo> {
 public:
  using std::vector<krCachedOperationInfo>::vector;
  bool HasOperationsWithCacheFileAction(const krCachedOperationInfo::CacheFileAction& action) const;
};

// What a calculation is told about caches that exist, and what it tells of those that it used or made.
struct krCachingIOData {
  const krCachingInfo& inputInfo;
  krCachingInfo outputInfo = {};
};
