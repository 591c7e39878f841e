/*
 * Reads and sets environment variables through the C library, with one lock around both.
 */
#include "platform/os/environment.h"

#include <cstdlib>
#include <mutex>

namespace os {

namespace {

std::mutex environmentLock;

}  // namespace

std::optional<std::string> GetEnvironmentVariable(const std::string& name) {
  const std::lock_guard guard(environmentLock);
  const char* value = std::getenv(name.c_str());
  // Copied while the lock is held, since a later setenv may invalidate the pointer from getenv.
  return value ? std::optional<std::string>(value) : std::nullopt;
}

bool SetEnvironmentVariable(const std::string& name, const std::string& value) {
  const std::lock_guard guard(environmentLock);
  const char* old = std::getenv(name.c_str());
  return (old && old == value) || ::setenv(name.c_str(), value.c_str(), 1) == 0;
}

}  // namespace os
