// Paths inside the library are wide text with backslashes or slashes; the system gets bytes with slashes.
#pragma once

#include <string>
#include <string_view>

namespace os {

std::string ToNativePath(std::wstring_view path);
// Backslash form of what the system gave.
std::wstring FromNativePath(std::string_view path);

}  // namespace os
