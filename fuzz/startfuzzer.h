// How every fuzzer begins.
#pragma once

#include <filesystem>

#include "platform/os/debugoutput.h"
#include "platform/os/messagebox.h"

// Switches debug output and warnings off and calls writeSeeds(path) for each empty folder among the program's
// arguments: sound inputs, from which the fuzzer makes damaged ones.
template <class WriteSeeds>
int StartFuzzer(int count, char** arguments, const WriteSeeds& writeSeeds) {
  os::SetDebugOutputSink([](std::wstring_view) {});
  os::SetMessageBoxHandler([](const std::wstring&, const std::wstring&, uint32_t) { return 1; });
  for (int i = 1; i < count; ++i) {
    const std::filesystem::path path = arguments[i];
    if (std::filesystem::is_directory(path) && std::filesystem::is_empty(path)) writeSeeds(path.string());
  }
  return 0;
}
