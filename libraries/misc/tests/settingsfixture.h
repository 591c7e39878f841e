// Tests with settings in a folder of their own.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

namespace misc {

// Sets an environment variable, and puts it back at the end of the scope.
class VariableScope {
 public:
  VariableScope(const char* name, const std::string& value) : name_(name) {
    if (const char* old = std::getenv(name)) old_ = old;
    setenv(name, value.c_str(), 1);
  }
  VariableScope(const VariableScope&) = delete;
  ~VariableScope() { old_.empty() ? unsetenv(name_) : setenv(name_, old_.c_str(), 1); }

 private:
  const char* name_;
  std::string old_;
};

struct Settings : testing::Test {
  ~Settings() { std::filesystem::remove_all(folder); }

  std::filesystem::path folder = testing::TempDir() + "krsettings" + std::to_string(getpid());
  VariableScope variable{"XDG_CONFIG_HOME", folder};
};

}  // namespace misc
