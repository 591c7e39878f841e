/*
 * Converts between the library's wide paths and the system's bytes. The code page functions change
 * the characters; only separators are exchanged here.
 */
#include "platform/os/paths.h"

#include <algorithm>

#include "platform/os/codepage.h"

namespace os {

std::string ToNativePath(std::wstring_view path) {
  std::string native = ToAnsi(path);
  std::replace(native.begin(), native.end(), '\\', '/');
  return native;
}

std::wstring FromNativePath(std::string_view path) {
  std::wstring wide = FromAnsi(path);
  std::replace(wide.begin(), wide.end(), L'/', L'\\');
  return wide;
}

}  // namespace os
