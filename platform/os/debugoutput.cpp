#include "platform/os/debugoutput.h"

#include <cstdio>
#include <mutex>
#include <set>
#include <string>

#include "platform/os/codepage.h"

namespace os {

namespace {

struct Output {
  std::recursive_mutex lock;  // a sink may write notes of its own
  DebugOutputSink sink;
  std::set<std::wstring, std::less<>> writtenOnce;
};

// Never destroyed, so that destructors of the host's static objects may still write.
Output& GetOutput() {
  static Output& output = *new Output;
  return output;
}

}  // namespace

void WriteDebugOutput(std::wstring_view text) {
  Output& output = GetOutput();
  const std::lock_guard guard(output.lock);
  if (output.sink) {
    const DebugOutputSink sink = output.sink;  // it may replace itself
    sink(text);
    return;
  }
  const std::string bytes = ToAnsi(text);
  std::fwrite(bytes.data(), 1, bytes.size(), stderr);
}

void WriteDebugOutputOnce(std::wstring_view text) {
  Output& output = GetOutput();
  const std::lock_guard guard(output.lock);
  if (output.writtenOnce.emplace(text).second) WriteDebugOutput(text);
}

void SetDebugOutputSink(DebugOutputSink sink) {
  Output& output = GetOutput();
  const std::lock_guard guard(output.lock);
  output.sink = std::move(sink);
}

}  // namespace os
