/*
 * Opens and reads files in binary by their native path, and reports failure by return value.
 */
#include "platform/os/files.h"

#include <sys/stat.h>

#include <cerrno>
#include <system_error>

#include "platform/os/codepage.h"
#include "platform/os/paths.h"

namespace os {

bool OpenInput(std::filebuf& file, std::wstring_view path) {
  const std::string native = ToNativePath(path);
  struct stat status;
  if (stat(native.c_str(), &status) != 0) return false;
  // Linux lets a folder be opened for reading and fails only at the first read, so it is turned
  // away here.
  if (S_ISDIR(status.st_mode)) {
    errno = EISDIR;
    return false;
  }
  return file.open(native, std::ios_base::in | std::ios_base::binary) != nullptr;
}

std::optional<std::string> ReadFile(std::wstring_view path) try {
  std::filebuf file;
  if (!OpenInput(file, path)) return {};
  // An empty file gives an empty string, not nothing.
  return std::string(std::istreambuf_iterator<char>(&file), {});
} catch (const std::ios_base::failure&) {  // of the disk
  return {};
}

std::wstring ErrorText(int number) {
  return FromAnsi(std::system_category().message(number));
}

}  // namespace os
