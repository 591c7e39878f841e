/*
 * Answers where the cache lies, whether it is on and whether its debug setting is on. Each
 * question goes through Ask, which builds a new Configuration; the constructor first stores
 * defaults for what is missing, and then the question reads the settings. A
 * krParamStorageException on the way becomes an empty answer, which the public methods replace
 * with the default folder or with false.
 */
#include "misc/krcachingsettings.h"

#include <cmath>
#include <filesystem>
#include <optional>

#include "misc/krexception.h"
#include "misc/krfilename.h"
#include "misc/krfileutils.h"
#include "misc/krwinregorcustomparamstorage.h"
#include "platform/os/debugoutput.h"
#include "platform/os/paths.h"

namespace misc {

namespace {

namespace fs = std::filesystem;

krstring GetProgramFolder() {
  std::error_code ignored;
  const fs::path program = fs::read_symlink("/proc/self/exe", ignored);
  // The slash at the end is needed because GetDefaultFolder appends the subfolder's name directly.
  return os::FromNativePath(program.parent_path().native() + "/");
}

krstring GetBaseFolder() {
  try {
    return krFileUtils::GetTempFolder();
  } catch (const krException&) {
    return GetProgramFolder();
  }
}

krstring GetDefaultFolder() {
  return krFileName::NormalizeFolder(GetBaseFolder() + L"caching");
}

// 5 % of the free space in MB, rounded up; 0 for a folder that isn't there.
double GetDefaultSize(const krstring& folder) {
  std::error_code error;
  const fs::space_info space = fs::space(os::ToNativePath(folder.Wide()), error);
  if (error) return 0;
  // 20 MB free gives 1 and 21 MB gives 1.05, so 2. The tiny subtraction keeps a rounding error
  // just above a whole number from adding another MB.
  const double size = std::ceil(0.05 * (static_cast<double>(space.available) / 1048576) - 1e-12);
  // With no free space ceil returns negative zero, which this turns into plain 0.
  return size > 0 ? size : 0;
}

// The configuration, with the defaults in place of what was missing. A host's own storage gets a cache that
// is off and has no folder.
class Configuration : public krWinRegOrCustomParamStorage {
 public:
  Configuration() : krWinRegOrCustomParamStorage(L"KR", L"tpengine", L"Caching") {
    const bool isCustom = HasCustomParamStorage();
    // Has to come before Path and MaxSizeInMb are filled in: both use defaultFolder_, and the free
    // space can only be measured on a folder that exists. For a host's own storage defaultFolder_
    // stays empty.
    if (!isCustom) PrepareDefaultFolder();
    RequireInt(L"Enabled", -1, isCustom ? 0 : 1);
    if (ReadString(L"Path", L"").IsEmpty()) WriteString(L"Path", defaultFolder_);
    if (ReadDouble(L"MaxSizeInMb", 0) == 0)
      WriteDouble(L"MaxSizeInMb", isCustom ? 0 : GetDefaultSize(defaultFolder_));
    // Here 0 means unset, so a stored 0 becomes 300. The switches use -1 instead, so that a stored
    // 0, which is off, survives.
    RequireInt(L"CacheCleanerRunIntervalInSeconds", 0, 300);
    RequireInt(L"!InternalParam!_IgnoreExistingCache", -1, 0);
    RequireInt(L"!InternalParam!_DebugCache", -1, 0);
    RequireInt(L"!InternalParam!_UseCacheCleaner", -1, 1);
  }

  krstring GetFolder() { return ReadString(L"Path", defaultFolder_); }
  bool IsSet(const krstring& name) { return ReadInt(name, -1) == 1; }
  bool LacksFolder() {
    // True only if the default folder is in use and could be neither found nor created. A folder
    // that the user chose isn't checked here.
    return !defaultFolder_.IsEmpty() && !hasDefaultFolder_ && GetFolder() == defaultFolder_;
  }

 private:
  void PrepareDefaultFolder() {
    defaultFolder_ = GetDefaultFolder();
    hasDefaultFolder_ =
        krFileUtils::FolderExists(defaultFolder_) || krFileUtils::CreateFolders(defaultFolder_);
  }

  void RequireInt(const krstring& name, int32_t unset, int32_t defaultValue) {
    if (ReadInt(name, unset) == unset) WriteInt(name, defaultValue);
  }

  krstring defaultFolder_;
  bool hasDefaultFolder_ = false;
};

// Calculations go on without a configuration, and without a cache.
template <class Question>
auto Ask(Question question) -> std::optional<std::invoke_result_t<Question, Configuration&>> {
  try {
    Configuration configuration;
    // The answer must not refer to the configuration, which is destroyed on return.
    return question(configuration);
  } catch (const krParamStorageException& exception) {
    os::WriteDebugOutput(L"krCachingSettings: " + exception.GetMessage().Wide() + L"\n");
    return std::nullopt;
  }
}

}  // namespace

krstring krCachingSettings::GetCachePath() {
  const auto folder = Ask([](Configuration& configuration) { return configuration.GetFolder(); });
  return folder ? *folder : GetDefaultFolder();
}

bool krCachingSettings::IsEnabled() {
  return Ask([](Configuration& configuration) {
           return configuration.IsSet(L"Enabled") && !configuration.LacksFolder();
         })
      .value_or(false);
}

bool krCachingSettings::IsDebugCache() {
  return Ask([](Configuration& configuration) { return configuration.IsSet(L"!InternalParam!_DebugCache"); })
      .value_or(false);
}

}  // namespace misc
