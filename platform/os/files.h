// Opening files by wide paths, and the questions about them that the standard library can't answer.
#pragma once

#include <cstdint>
#include <fstream>
#include <optional>
#include <string>
#include <string_view>

namespace os {

// Opens a file for reading bytes. False when that fails, also for folders; errno tells why.
bool OpenInput(std::filebuf& file, std::wstring_view path);

// All bytes of a file, or nothing when it can't be read.
std::optional<std::string> ReadFile(std::wstring_view path);

// The system's text for an error number.
std::wstring ErrorText(int number);

}  // namespace os
