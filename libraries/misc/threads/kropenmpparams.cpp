/*
 * Reads the configured thread count once per process and limits what loops use by the number of
 * processors.
 */
#include "misc/threads/kropenmpparams.h"

#include <algorithm>
#include <thread>

#include "misc/settings/krlibrarysettings.h"

namespace {

constexpr uint32_t kUnset = 0xFFFFFFFF;

uint32_t ReadThreadCount() {
  misc::krLibrarySettings settings(L"tpengine", L"OpenmpParams");
  const uint32_t count = settings.GetOrStore(L"ThreadCount", kUnset, krOpenMPParams::GetProcessorCount());
  settings.GetOrStore(L"DebugThreadCount", kUnset, 1u);
  return std::max(1u, count);
}

}  // namespace

uint32_t krOpenMPParams::GetThreadCount() {
  static const uint32_t count = ReadThreadCount();
  return count;
}

uint32_t krOpenMPParams::GetWorkerCount() {
  // With 4 processors, a configured 100 becomes 32 and 2 stays 2.
  return std::min(GetThreadCount(), 8 * GetProcessorCount());
}

uint32_t krOpenMPParams::GetProcessorCount() {
  // The standard lets hardware_concurrency return 0 when the number is unknown.
  static const uint32_t count = std::max(1u, std::thread::hardware_concurrency());
  return count;
}
