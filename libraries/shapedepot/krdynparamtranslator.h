// Reads and writes lists of parametric surfaces as JSON.
//
// The document holds the list under "surfaces". A surface has the name of its descriptor in "desc", which
// must be one of krParametricSurfaceLib, and its parameters in "values". Curves can't be written. Numbers are
// the same whatever the host's locale is.
#pragma once

#include <vector>

#include "engine/job/krdynparamstore.h"

// All failures are misc::krException with code 0.
struct KR_EXPORT krDynParamTranslator {
  // Append what they read: after a failure the surfaces before the wrong one.
  static void ReadDynParamStoreArray(const misc::krstring& path, std::vector<krDynParamStore>& stores);
  static void ReadDynParamStoreArrayFromString(const misc::krstring& text,
                                               std::vector<krDynParamStore>& stores);
  // After a failure file and text are as they were.
  static void WriteDynParamStoreArray(const misc::krstring& path, const std::vector<krDynParamStore>& stores);
  static void WriteDynParamStoreArrayToString(misc::krstring& text,
                                              const std::vector<krDynParamStore>& stores);
};
