#include "misc/threads/kropenmpparams.h"

#include <algorithm>
#include <thread>

#include "misc/settings/krwinregorcustomparamstorage.h"
#include "platform/os/debugoutput.h"

namespace {

constexpr uint32_t kUnset = 0xFFFFFFFF;

uint32_t ReadOrStore(misc::krParamStorage& storage, const misc::krstring& name, uint32_t defaultValue) {
  const uint32_t value = storage.ReadULong(name, kUnset);
  if (value != kUnset) return value;
  storage.WriteULong(name, defaultValue);
  return defaultValue;
}

// Calculations go on without settings: then there is a thread for each processor.
uint32_t ReadThreadCount() {
  const uint32_t processors = krOpenMPParams::GetProcessorCount();
  try {
    misc::krWinRegOrCustomParamStorage storage(L"KR", L"tpengine", L"OpenmpParams");
    const uint32_t count = ReadOrStore(storage, L"ThreadCount", processors);
    ReadOrStore(storage, L"DebugThreadCount", 1);
    return std::max(1u, count);
  } catch (const misc::krException& exception) {
    os::WriteDebugOutput(L"krOpenMPParams: " + exception.GetMessage().Wide() + L"\n");
  } catch (const std::exception& exception) {
    os::WriteDebugOutput(L"krOpenMPParams: " + misc::krstring(exception.what()).Wide() + L"\n");
  }
  return processors;
}

}  // namespace

uint32_t krOpenMPParams::GetThreadCount() {
  static const uint32_t count = ReadThreadCount();
  return count;
}

uint32_t krOpenMPParams::GetWorkerCount() {
  return std::min(GetThreadCount(), 8 * GetProcessorCount());
}

uint32_t krOpenMPParams::GetProcessorCount() {
  static const uint32_t count = std::max(1u, std::thread::hardware_concurrency());
  return count;
}
