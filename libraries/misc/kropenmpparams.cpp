#include "misc/kropenmpparams.h"

#include <algorithm>
#include <thread>

uint32_t krOpenMPParams::GetThreadCount() {
  static const uint32_t count = GetProcessorCount();
  return count;
}

uint32_t krOpenMPParams::GetProcessorCount() {
  return std::max(1u, std::thread::hardware_concurrency());
}
