// Keeps tilted slices in files, so that a job that runs again need not tilt them once more.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>

#include "engine/job/krcachinginfo.h"
#include "misc/krautopointer.h"
#include "misc/settings/krsha1.h"
#include "toolpathstrategies/multiblade/cuts/krslice.h"

class C5AxisTool;
class kr5axParams;
struct kr5axGeoSet;

namespace RotConfSpace {

// Several threads may use it at once.
class krTiltCache {
 public:
  // For one calculation. Empty when the user has switched caching off. The data tell of files that must be
  // used, of which none may be missing, and learn which ones were; they must outlive the cache.
  static misc::krAutoPointer<krTiltCache> Create(const kr5axParams& params, const C5AxisTool& tool,
                                                 const kr5axGeoSet& geoSet, krCachingIOData& data);

  // Does the work on the slice, or gives it what the same work made of an equal slice before. The settings
  // tell apart what else the work depends on. Returns what the work did.
  bool Run(const misc::krSha1& settings, krSlice& slice, const std::function<bool(krSlice&)>& work);

 private:
  using Digest = misc::krSha1::Digest;
  using Action = krCachedOperationInfo::CacheFileAction;

  krTiltCache(const misc::krSha1& job, krCachingIOData& data);
  void Report(const misc::krstring& file, Action action);

  misc::krSha1 job_;  // tool, geometry, parameters and this build
  misc::krstring folder_;
  std::map<Digest, misc::krstring> givenFiles_;  // by the work that they are the result of
  krCachingIOData& data_;
  std::mutex mutex_;                  // of the data
  std::atomic<bool> canWrite_{true};  // after a failure no other file is tried
};

}  // namespace RotConfSpace
