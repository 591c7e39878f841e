// The user's settings: a tree of keys, each with named values of bytes.
//
// They live below $XDG_CONFIG_HOME, which is ~/.config by default: a folder for each key, a file for each
// value. A value is written beside its file and renamed over it, so it's never half there.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace os {

class SettingsKey {
 public:
  // The names of the key and those above it, separated by backslashes: L"KR\\tpengine\\Caching".
  explicit SettingsKey(std::wstring_view path);

  // Makes the key and those above it, where they are missing.
  std::error_code Create() const;
  bool Exists() const;

  std::error_code Read(std::wstring_view name, std::string& bytes) const;
  std::error_code Write(std::wstring_view name, std::string_view bytes) const;
  std::error_code Delete(std::wstring_view name) const;
  // Deletes a key below this one with its values; one that has keys of its own fails.
  std::error_code DeleteSubkey(std::wstring_view name) const;

  // In alphabetical order; empty for a key that doesn't exist.
  std::vector<std::wstring> GetNames() const;
  std::vector<std::wstring> GetSubkeyNames() const;

 private:
  friend void InheritSettings(std::wstring_view path, const std::vector<std::wstring>& olderPaths);
  std::vector<std::wstring> ListEntries(bool folders) const;

  std::filesystem::path folder_;
};

// Unless the key exists, fills it with all that older keys hold, so that a user keeps settings that were made
// before it had its present name. Of values with one name the last key's counts. The older keys stay.
void InheritSettings(std::wstring_view path, const std::vector<std::wstring>& olderPaths);

}  // namespace os
