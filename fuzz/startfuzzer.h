// How every fuzzer begins.
#pragma once

#include <filesystem>

#include "platform/os/debugoutput.h"

// Switches the debug output off and calls writeSeeds(path) for each empty folder among the program's
// arguments: sound inputs, from which the fuzzer makes damaged ones.
template <class WriteSeeds>
int StartFuzzer(int count, char** arguments, const WriteSeeds& writeSeeds) {
  os::SetDebugOutputSink([](std::wstring_view) {});
  for (int i = 1; i < count; ++i) {
    const std::filesystem::path path = arguments[i];
    if (std::filesystem::is_directory(path) && std::filesystem::is_empty(path)) writeSeeds(path.string());
  }
  return 0;
}
