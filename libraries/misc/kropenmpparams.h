// How many threads the library's parallel loops use.
#pragma once

#include <cstdint>

#include "misc/krexport.h"

class KR_EXPORT krOpenMPParams {
 public:
  // At least 1; fixed for the life of the process.
  static uint32_t GetThreadCount();
  // The processors that this process may use, at least 1.
  static uint32_t GetProcessorCount();
};
