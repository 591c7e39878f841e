// Other programs, and the library's own place.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "platform/os/krexport.h"

namespace os {

// Runs a program, which comes first in the list, and waits for its end. No shell sees the arguments; they are
// bytes as the program gets them. Returns 0 when it has ended, whatever its result, ETIMEDOUT when it still
// runs, or the error that kept it from starting.
KR_EXPORT int RunProgram(const std::vector<std::string>& arguments, std::chrono::milliseconds limit);

// The folder of this library, or of the program that it is linked into, with a backslash at the end.
KR_EXPORT std::wstring GetLibraryFolder();

}  // namespace os
