// Which build of the library runs.
#pragma once

#include <string>

namespace os {

// Bytes that the linker made from the code that this function is part of; empty if it was told not to.
std::string GetBuildId();

}  // namespace os
