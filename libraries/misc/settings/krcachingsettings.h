// Whether and where results of calculations are cached in files.
#pragma once

#include "misc/krstring.h"

namespace misc {

// The answers are read from the configuration (company "KR", product "tpengine", section "Caching") at each
// question, which also stores the defaults of values that are missing there.
class KR_EXPORT krCachingSettings {
 public:
  krCachingSettings() = delete;

  // Ends with a backslash, unless the configuration says otherwise.
  static krstring GetCachePath();
  // False as well while the cache lies in the default folder and that can't be created.
  static bool IsEnabled();
  static bool IsDebugCache();

  // Deletes the oldest files with this extension until they keep to the size that the configuration allows.
  // Looks only as often as the configuration asks for.
  static void LimitSize(const krstring& extension);
};

}  // namespace misc
