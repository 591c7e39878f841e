// How many threads the library's parallel loops use.
#pragma once

#include <cstdint>

#include "platform/os/krexport.h"

class KR_EXPORT krOpenMPParams {
 public:
  // The configured number, at least 1; read once. The first process stores its number of processors.
  static uint32_t GetThreadCount();
  // How many of them loops really use: at most eight for each processor.
  static uint32_t GetWorkerCount();
  // The processors that this process may use, at least 1; counted once.
  static uint32_t GetProcessorCount();
};
