// Notes for developers: warnings that no user needs to see.
#pragma once

#include <functional>
#include <string_view>

#include "platform/os/krexport.h"

namespace os {

// Writes the text as it is; a line brings its own line end. The default sink is standard error.
KR_EXPORT void WriteDebugOutput(std::wstring_view text);

// Does so only once in a process for each text: for what every job would say again.
KR_EXPORT void WriteDebugOutputOnce(std::wstring_view text);

// Replaces the sink; an empty one brings the default back. The sink is called by one thread at a time.
using DebugOutputSink = std::function<void(std::wstring_view)>;
KR_EXPORT void SetDebugOutputSink(DebugOutputSink sink);

}  // namespace os
