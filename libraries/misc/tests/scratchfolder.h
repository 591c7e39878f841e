// An empty folder for one test, removed at its end. Tests run side by side, so none may share a file.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "misc/krstring.h"

class ScratchFolder {
 public:
  ScratchFolder() {
    std::filesystem::remove_all(root_);
    std::filesystem::create_directories(root_);
  }
  ScratchFolder(const ScratchFolder&) = delete;
  ScratchFolder& operator=(const ScratchFolder&) = delete;
  ~ScratchFolder() { std::filesystem::remove_all(root_); }

  std::filesystem::path At(const std::string& name) const { return root_ / name; }
  misc::krstring Path(const std::string& name) const { return At(name).string(); }

  // Folders in the name are created.
  void Store(const std::string& name, const std::string& bytes) const {
    std::filesystem::create_directories(At(name).parent_path());
    std::ofstream(At(name), std::ios_base::binary) << bytes;
  }
  std::string Stored(const std::string& name) const {
    std::ifstream file(At(name), std::ios_base::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  size_t CountEntries() const {
    return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(root_), {}));
  }

 private:
  const std::filesystem::path root_ = testing::TempDir() + "kr_test_" + std::to_string(getpid());
};
